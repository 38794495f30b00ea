#pragma once

// Memory at fixed places below 4 GiB, for what is reached by 32-bit addresses.

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t CODEC_MEMORY = 0x14000000; // 64 MiB: the codec processor's own
inline constexpr uint32_t SYSTEM_HEAP = 0x18000000;  // pictures and all that the codec processor reaches
inline constexpr uint32_t SYSTEM_HEAP_END = 0x60000000;
inline constexpr uint32_t SCRIPT_MEMORY = 0x60000000;
inline constexpr uint32_t SCRIPT_MEMORY_END = 0x70000000;

bool memory_map_fixed(); // first thing in the process

size_t memory_in_use();                      // of the program's ordinary memory
void memory_give_back();                     // what the program has freed goes back to the host
void memory_empty(void* begin, size_t size); // whole pages at fixed places: all zero again, and the host's

// Between pointer and address; null and 0 stand for each other, anything outside the areas is a fatal error.
uint32_t memory_address(const void* pointer);
void* memory_pointer(uint32_t address);
