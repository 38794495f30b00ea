#include "os/regionheap.h"

#include "board/memory.h"

#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t FREE = 0;
constexpr uint32_t ALLOCATED = 0x0A110CED;

} // namespace

// Sizes count units of ALIGNMENT bytes, with the header itself.
struct alignas(region_heap::ALIGNMENT) region_heap::block {
    uint32_t state;
    uint32_t units;
    region_heap* heap;
    block* previous; // in the order of addresses
    block* next_free;
    block* previous_free;

    block* next() { return this + units; }
};

region_heap::region_heap(void* memory, size_t size) {
    static_assert(sizeof(block) == ALIGNMENT);
    const uintptr_t start = (reinterpret_cast<uintptr_t>(memory) + ALIGNMENT - 1) & ~(ALIGNMENT - 1);
    const uintptr_t end = (reinterpret_cast<uintptr_t>(memory) + size) & ~(ALIGNMENT - 1);
    const uint32_t units = uint32_t((end - start) / ALIGNMENT) - 1;
    first = new (reinterpret_cast<void*>(start)) block{FREE, units, this, nullptr, nullptr, nullptr};
    new (first->next()) block{ALLOCATED, 0, this, first, nullptr, nullptr}; // stops merging and walking
    counts.total = counts.smallest_free = units * ALIGNMENT;
    insert(first);
}

// Sixteen classes for every power of two
region_heap::size_class region_heap::class_of(size_t units) {
    if (units < COLUMNS) {
        return {0, unsigned(units)};
    }
    const unsigned power = std::bit_width(units) - 1;
    return {power - 3, unsigned(units >> (power - 4)) & (COLUMNS - 1)};
}

region_heap::block* region_heap::first_from(size_class from) const {
    if (from.row >= ROWS) {
        return nullptr;
    }
    if (const uint32_t columns = used_columns[from.row] >> from.column << from.column) {
        return lists[from.row][std::countr_zero(columns)];
    }
    const uint32_t rows = from.row + 1 < ROWS ? used_rows >> (from.row + 1) << (from.row + 1) : 0;
    if (rows == 0) {
        return nullptr;
    }
    const unsigned row = std::countr_zero(rows);
    return lists[row][std::countr_zero(used_columns[row])];
}

region_heap::block* region_heap::find(size_t units) {
    // Every block of the next class is large enough, those of the own class have to be looked at.
    const size_t step = units < COLUMNS ? 1 : size_t(1) << (std::bit_width(units) - 5);
    if (block* found = first_from(class_of(units + step - 1))) {
        return found;
    }
    const size_class own = class_of(units);
    block* found = lists[own.row][own.column];
    while (found && found->units < units) {
        found = found->next_free;
    }
    return found;
}

void region_heap::insert(block* free_block) {
    const auto [row, column] = class_of(free_block->units);
    block*& head = lists[row][column];
    free_block->previous_free = nullptr;
    free_block->next_free = head;
    if (head) {
        head->previous_free = free_block;
    }
    head = free_block;
    used_rows |= 1u << row;
    used_columns[row] |= 1u << column;
    counts.free += free_block->units * ALIGNMENT;
    ++counts.free_blocks;
}

void region_heap::remove(block* free_block) {
    const auto [row, column] = class_of(free_block->units);
    if (free_block->next_free) {
        free_block->next_free->previous_free = free_block->previous_free;
    }
    if (free_block->previous_free) {
        free_block->previous_free->next_free = free_block->next_free;
    } else if (!(lists[row][column] = free_block->next_free)) {
        used_columns[row] &= ~(1u << column);
        used_rows &= used_columns[row] ? ~0u : ~(1u << row);
    }
    counts.free -= free_block->units * ALIGNMENT;
    --counts.free_blocks;
}

void* region_heap::allocate(size_t size) {
    if (size > counts.total) {
        return nullptr;
    }
    const uint32_t units = uint32_t(1 + std::max<size_t>(1, (size + ALIGNMENT - 1) / ALIGNMENT));
    std::lock_guard guard(lock);
    block* found = find(units);
    if (!found) {
        return nullptr;
    }
    remove(found);
    if (found->units > units + 1) {
        block* rest = new (found + units) block{FREE, found->units - units, this, found, nullptr, nullptr};
        rest->next()->previous = rest;
        found->units = units;
        insert(rest);
    }
    found->state = ALLOCATED;
    counts.smallest_free = std::min(counts.smallest_free, counts.free);
    return found + 1;
}

void region_heap::release(void* data) {
    std::lock_guard guard(lock);
    block* freed = static_cast<block*>(data) - 1;
    freed->state = FREE;
    if (block* next = freed->next(); next->state == FREE) {
        remove(next);
        freed->units += next->units;
    }
    if (block* previous = freed->previous; previous && previous->state == FREE) {
        remove(previous);
        previous->units += freed->units;
        freed = previous;
    }
    freed->next()->previous = freed;
    insert(freed);
}

void region_heap::give_back() {
    constexpr uintptr_t PAGE = 4096;
    std::lock_guard guard(lock);
    for (block* at = first; at->units != 0; at = at->next()) {
        const uintptr_t begin = (reinterpret_cast<uintptr_t>(at + 1) + PAGE - 1) & ~(PAGE - 1);
        const uintptr_t end = reinterpret_cast<uintptr_t>(at->next()) & ~(PAGE - 1);
        if (at->state == FREE && begin < end) {
            memory_empty(reinterpret_cast<void*>(begin), end - begin);
        }
    }
}

region_heap* region_heap::owner(const void* data) {
    if (reinterpret_cast<uintptr_t>(data) % ALIGNMENT != 0) {
        return nullptr;
    }
    const block* header = static_cast<const block*>(data) - 1;
    return header->state == ALLOCATED ? header->heap : nullptr;
}

region_heap::statistics region_heap::usage() {
    std::lock_guard guard(lock);
    statistics result = counts;
    if (used_rows) {
        const unsigned row = std::bit_width(used_rows) - 1;
        const unsigned column = std::bit_width(used_columns[row]) - 1;
        for (const block* candidate = lists[row][column]; candidate; candidate = candidate->next_free) {
            result.largest_free = std::max(result.largest_free, (candidate->units - 1) * ALIGNMENT);
        }
    }
    return result;
}

region_heap::listing region_heap::blocks() {
    std::lock_guard guard(lock);
    listing result = {first, used_rows ? first_from({0, 0}) : nullptr, {}};
    for (block* at = first; at->units != 0; at = at->next()) {
        const bool in_use = at->state == ALLOCATED;
        result.blocks.push_back({at, at->next(), in_use ? nullptr : at->next_free, in_use});
    }
    return result;
}
