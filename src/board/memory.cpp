#include "board/memory.h"

#include <cstdio>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>

#ifndef MAP_FIXED_NOREPLACE
#define MAP_FIXED_NOREPLACE 0x100000
#endif

namespace {

bool in_areas(uintptr_t address) {
    return address >= CODEC_MEMORY && address < SCRIPT_MEMORY_END;
}

void check(uintptr_t address) {
    if (!in_areas(address)) {
        fprintf(stderr, "The address %lx is outside the memory at fixed places.\n", address);
        abort();
    }
}

} // namespace

static_assert(SYSTEM_HEAP_END == SCRIPT_MEMORY, "one piece from the codec's memory to the scripts'");

size_t memory_in_use() {
    const struct mallinfo2 usage = mallinfo2();
    return usage.uordblks + usage.hblkhd;
}

void memory_give_back() {
    malloc_trim(0);
}

void memory_empty(void* begin, size_t size) {
    madvise(begin, size, MADV_DONTNEED);
}

bool memory_map_fixed() {
    static const bool mapped = [] {
        void* place = reinterpret_cast<void*>(uintptr_t(CODEC_MEMORY));
        return mmap(place, SCRIPT_MEMORY_END - CODEC_MEMORY, PROT_READ | PROT_WRITE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0) == place;
    }();
    return mapped;
}

uint32_t memory_address(const void* pointer) {
    const uintptr_t address = reinterpret_cast<uintptr_t>(pointer);
    if (address != 0) {
        check(address);
    }
    return uint32_t(address);
}

void* memory_pointer(uint32_t address) {
    if (address != 0) {
        check(address);
    }
    return reinterpret_cast<void*>(uintptr_t(address));
}
