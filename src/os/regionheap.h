#pragma once

// A heap over a given piece of memory. Any thread may allocate and free at any time, both in constant time:
// free blocks hang in lists by size class, and neighbours that are free become one.

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

class region_heap {
  public:
    static constexpr size_t ALIGNMENT = 64; // a cache line; also the size of the header before each block

    region_heap(void* memory, size_t size);
    void* allocate(size_t size); // null when nothing fits
    void release(void* block);
    void give_back(); // the pages of free blocks, to the host

    static region_heap* owner(const void* block); // null for a block that is free or was never allocated

    struct statistics {
        size_t total = 0;
        size_t free = 0;
        size_t smallest_free = 0; // since the start
        size_t free_blocks = 0;
        size_t largest_free = 0;
    };
    statistics usage();

    struct block_row {
        const void* start;
        const void* next;
        const void* next_free; // null in a block in use
        bool in_use;
    };
    struct listing {
        const void* start;
        const void* free_head;
        std::vector<block_row> blocks; // in the order of their addresses
    };
    listing blocks();

  private:
    struct block;
    struct size_class {
        unsigned row;
        unsigned column;
    };
    static constexpr unsigned ROWS = 32;
    static constexpr unsigned COLUMNS = 16;

    static size_class class_of(size_t units);
    block* find(size_t units);
    block* first_from(size_class from) const;
    void insert(block* free_block);
    void remove(block* free_block);

    std::mutex lock;
    block* first;
    block* lists[ROWS][COLUMNS] = {};
    uint32_t used_rows = 0;
    uint32_t used_columns[ROWS] = {};
    statistics counts;
};
