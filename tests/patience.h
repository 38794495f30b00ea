#pragma once

// Waiting for what will happen: other work may keep the machine busy.

#include <chrono>
#include <thread>

inline constexpr std::chrono::seconds PATIENCE(150);
inline constexpr int PATIENCE_TICKS = PATIENCE / std::chrono::milliseconds(10); // of OS_* calls

bool becomes_true(const auto& condition) {
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}
