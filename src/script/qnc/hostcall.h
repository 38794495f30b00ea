#pragma once

// The functions that scripts call without having written them.

#include "script/qnc/types.h"

#include <cstdint>
#include <string>

class script_run;

struct host_value {
    type_kind kind = type_kind::integer; // integer, real or pointer
    int32_t number = 0;                  // of a pointer the address
    double real = 0;
};

struct host_function {
    const char* name;
    // i int, d double, p pointer, f stream, each for one argument; "." for any others behind them
    const char* takes;
    // i int, l long, d double, p void*, s char*, n int*, t struct tm*, - nothing
    char gives;
    host_value (*call)(script_run& run, const host_value* arguments, int count);
};

const host_function* find_host_function(const std::string& name); // null when there is none
