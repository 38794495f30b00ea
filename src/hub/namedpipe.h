#pragma once

// Byte streams between tasks by name, used with the ordinary file calls: "/tool/pipe/NAME" and
// "/tool/spipe/NAME" are the same pipe. Reading waits for data on "spipe", and on "pipe" only after
// PIPE_READ_WAITS was switched on. What is written in one call is stored whole or not at all; a write that
// finds no room stores nothing and returns 0, or waits after PIPE_WRITE_WAITS was switched on.

#include <cstddef>
#include <cstdint>

inline constexpr size_t PIPE_SIZE = 32768;

enum pipe_command : uint32_t { PIPE_READ_WAITS = 1, PIPE_WRITE_WAITS = 2 }; // with an int*: 0 or 1

void named_pipes_init(); // the two devices and the command PIPES
bool pipe_exists(const char* name);
