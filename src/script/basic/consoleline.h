#pragma once

// A line of the console that a program runs. It has a thread of its own, so that only the process that asked
// waits for one that lasts.

#include "os/clock.h"

#include <memory>
#include <string>

class console_line {
  public:
    // A program in C that it runs ends with this record when it belongs to a process, and not to whoever
    // types.
    console_line(const std::string& text, bool of_process);
    ~console_line();
    console_line(const console_line&) = delete;
    console_line& operator=(const console_line&) = delete;

    bool has_ended(os_clock::duration patience); // fails when the line did

  private:
    struct running;
    std::shared_ptr<running> line;
};
