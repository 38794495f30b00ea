#pragma once

// A data folder of a test's own, with the machine's small memories opened in it.

#include "board/clock.h"
#include "board/flash.h"
#include "board/options.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

inline void make_data_folder() {
    std::string name = testing::TempDir() + "unit.XXXXXX";
    options.data = mkdtemp(name.data());
    options.new_folder = true;
}

inline void remove_data_folder() {
    std::filesystem::remove_all(options.data);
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
