#pragma once

// A network for one test alone, in which it may do everything and which ends with its process.

#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

inline bool enter_test_network() {
    const std::string user = std::to_string(getuid());
    if (unshare(CLONE_NEWNET) != 0) {
        if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) {
            return false;
        }
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
    }
    return std::system("ip link set lo up") == 0;
}
