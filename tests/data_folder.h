#pragma once

// A data folder of a test's own, with the machine's small memories opened in it.

#include "board/chips/clock.h"
#include "board/chips/flash.h"
#include "board/options.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

// A death test's process uses the folder of the one that started it, which then removes it.
inline void make_data_folder() {
    std::string name = testing::TempDir() + "unit.XXXXXX";
    const char* given = getenv("DATA_FOLDER");
    options.data = given ? given : mkdtemp(name.data());
    options.new_folder = true;
    setenv("DATA_FOLDER", options.data.c_str(), 1);
}

inline void remove_data_folder() {
    std::error_code error;
    do { // a task that still runs may make a file in it meanwhile
        std::filesystem::remove_all(options.data, error);
    } while (error == std::errc::directory_not_empty);
    unsetenv("DATA_FOLDER");
}

class DataFolder : public testing::Test {
  protected:
    DataFolder() { make_data_folder(); }
    ~DataFolder() override { remove_data_folder(); }

    void open_memories() {
        std::string problem;
        ASSERT_TRUE(flash_open(problem)) << problem;
        ASSERT_TRUE(clock_chip_open(problem)) << problem;
    }
};
