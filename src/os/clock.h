#pragma once

// Waiting for a moment. Everything in the unit that waits or has a time limit does it in this time, so that a
// test can let a day pass in a moment (time_pass() in board/chips/clock.h).

#include "board/kernel.h"

#include <condition_variable>
#include <mutex>

using os_clock = kernel::clock;

// False when the time has come first.
template <class Condition>
bool os_wait_until(std::condition_variable& changed, std::unique_lock<std::mutex>& guard,
                   os_clock::time_point end, Condition condition) {
    while (!condition()) {
        if (os_clock::now() >= end) {
            return false;
        }
        changed.wait_until(guard, kernel::next_look(end));
    }
    return true;
}

template <class Condition>
bool os_wait_for(std::condition_variable& changed, std::unique_lock<std::mutex>& guard,
                 os_clock::duration longest, Condition condition) {
    return os_wait_until(changed, guard, os_clock::now() + longest, condition);
}

void os_sleep_until(os_clock::time_point end);
void os_sleep_for(os_clock::duration time);
