#pragma once

// The time by which recordings end. A clock that was set wrong, or comes back wrong from a restart, must not
// cost any before somebody has noticed, so this one believes a jump ahead only after the unit has run on with
// it for a day; also one that puts right a clock that was behind, or it would end what was protected by that.

#include <cstdint>

void steady_time_start(); // once the clock runs
void steady_time_check(); // every second

int32_t steady_time(); // seconds since 1970 UTC, never ahead of the unit's clock
