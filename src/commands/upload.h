#pragma once

// A file that arrives through a console connection: everything until nothing has come for three seconds. The
// last byte only ends the transfer and is not part of the file.

#include <chrono>
#include <cstdint>
#include <string>

class console_upload {
  public:
    explicit console_upload(std::string target) : path(std::move(target)) {}
    ~console_upload();

    void take(uint8_t byte);
    size_t size() const { return count; } // of what has come
    void finish();                        // reports on the console

  private:
    using clock = std::chrono::steady_clock;

    void open();
    void flush();
    bool close_file(bool whole);

    std::string path;
    std::string written_path;
    std::string buffer;
    int file = -1;
    size_t count = 0;
    uint32_t sum = 0;
    uint8_t last = 0;
    clock::time_point start;
    clock::time_point last_byte;
    clock::time_point last_report;
};
