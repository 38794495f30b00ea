#pragma once

// The way to the other side of a connection profile: the network that is always there, or a line.

#include "net/line/dialup.h"

// Keeps the line of a profile up while it lives: dials when nobody else uses it, and hangs up after the last
// one. For "ETHER" it only tells whether the network is ready.
class profile_line {
  public:
    explicit profile_line(const std::string& profile);
    ~profile_line();
    profile_line(const profile_line&) = delete;
    profile_line& operator=(const profile_line&) = delete;

    bool is_up() const { return up; }

  private:
    std::string dialled; // empty: nothing to hang up
    bool up = false;
};
