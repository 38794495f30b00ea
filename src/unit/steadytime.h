#pragma once

// The time by which recordings end. A clock that was set wrong, or comes back wrong from a restart, must not
// cost any before somebody has noticed, so this one believes a jump ahead only after the unit has run on for
// a day.

#include <cstdint>

void steady_time_start(); // once the clock runs
void steady_time_check(); // every second

int32_t steady_time(); // seconds since 1970 UTC, never ahead of the unit's clock
