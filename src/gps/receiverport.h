#pragma once

// The way of the receiver's sentences: from its serial port into the pipe, and out of it line by line.

#include <string>

void receiver_port_start();

class gps_line_reader {
  public:
    gps_line_reader();

    // Without its end. A line that nobody ends is one when nothing more has come for a moment.
    std::string next();

  private:
    std::string take(size_t length, size_t end_length);

    int waiting; // the pipe, opened twice: this one waits for data
    int passing;
    std::string text;
};
