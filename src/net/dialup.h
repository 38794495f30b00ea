#pragma once

// Lines that connection profiles describe. The profile "ETHER" is the network that is always there.

#include <string>

bool net_is_ether(const std::string& profile); // its name begins so, whatever the case

int net_ppp_dial(const std::string& profile); // 0 once connected, -1 when that failed
int net_ppp_hangup_profile(const std::string& profile);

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
