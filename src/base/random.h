#pragma once

// Shift-register generators, shared by threads and handlers. Not for secrets.

#include <cstdint>

uint16_t lfsr_rand16(); // 15 bits; repeats after 32768 calls
void lfsr_seed16(uint32_t value);
uint32_t lfsr_rand32();
void lfsr_seed32(uint32_t value);
