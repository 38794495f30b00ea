#pragma once

// Up to 30 days to come on which the site is extra secure, each for the window of one of ten profiles.

#include <cstdint>

// Seconds of a day. A window that ends before it starts goes on over midnight.
struct day_window {
    uint32_t start = 0;
    uint32_t end = 0;

    bool has(uint32_t second) const {
        return start <= end ? second >= start && second < end : second >= start || second < end;
    }
};

void holidays_init();
day_window holiday_window(int64_t day); // of this day since 1970; an empty one when it is no holiday
