#pragma once

// The battery-backed words as the owner's programs know them: by number, from 0 to 255. Those that the unit
// needs for itself they can only read: one line could bring safe mode.

#include <cstdint>

uint32_t memory_word(int number);                // 0 when there is none
int set_memory_word(int number, uint32_t value); // 0, or -1 when it is refused
