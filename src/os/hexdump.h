#pragma once

// Data as lines of 16 bytes: address, hexadecimal columns, text.

#include <cstddef>
#include <cstdint>
#include <cstdio>

enum hex_kind : int {
    HEX_BYTES = 0,
    HEX_HOST16 = 1,
    HEX_HOST32 = 2,
    HEX_REVERSED16 = 3, // the byte at the higher address first
    HEX_REVERSED32 = 4,
    HEX_PAIRS = 5, // in address order
    HEX_FOURS = 6,
};

void hex_dump(int log_level, const void* data, size_t length, uint32_t address, int kind);
void hex_dump_stream(FILE* stream, const void* data, size_t length, uint32_t address, int kind);
