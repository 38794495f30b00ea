#include "script/qnc/memory.h"

#include "board/memory.h"

#include <algorithm>
#include <atomic>
#include <bitset>
#include <cstring>
#include <mutex>

namespace {

constexpr size_t WINDOWS = (SCRIPT_MEMORY_END - SCRIPT_MEMORY) / script_memory::WINDOW;

std::mutex lock;
std::bitset<WINDOWS> used{1}; // the first one is what all scripts share
std::atomic<uint32_t> shared_end = SCRIPT_MEMORY;

} // namespace

script_memory::script_memory() {
    std::lock_guard guard(lock);
    for (size_t window = 1; window < WINDOWS; window++) {
        if (!used[window]) {
            used.set(window);
            first = SCRIPT_MEMORY + uint32_t(window) * WINDOW;
            bytes = static_cast<uint8_t*>(memory_pointer(first));
            return;
        }
    }
    throw script_fault{OUT_OF_MEMORY, {}};
}

script_memory::~script_memory() {
    memory_empty(bytes, WINDOW);
    std::lock_guard guard(lock);
    used.reset((first - SCRIPT_MEMORY) / WINDOW);
}

void script_memory::begin(const std::vector<uint8_t>& data) {
    std::ranges::copy(data, bytes);
    const uint32_t end = (uint32_t(data.size()) + 15) & ~15U;
    free[first + end] = WINDOW - FRAMES - end;
}

uint8_t* script_memory::shared(uint32_t place, uint32_t size) const {
    if (place < SCRIPT_MEMORY || uint64_t(place) + size > shared_end) {
        throw script_fault{NOT_AN_ADDRESS, {}};
    }
    return static_cast<uint8_t*>(memory_pointer(place));
}

std::string script_memory::text(uint32_t place) const {
    std::string found;
    while (const char c = char(*at(place, 1))) {
        found += c;
        place++;
    }
    return found;
}

void script_memory::put_text(uint32_t place, const std::string& text) const {
    memcpy(at(place, uint32_t(text.size()) + 1), text.c_str(), text.size() + 1);
}

uint32_t script_memory::allocate(uint32_t size) {
    if (size > WINDOW) {
        return 0;
    }
    const uint32_t whole = std::max(16U, (size + 15) & ~15U);
    const auto found = std::ranges::find_if(free, [&](const auto& hole) { return hole.second >= whole; });
    if (found == free.end()) {
        return 0;
    }
    const auto [place, room] = *found;
    free.erase(found);
    if (room > whole) {
        free[place + whole] = room - whole;
    }
    taken[place] = whole;
    return place;
}

bool script_memory::release(uint32_t place) {
    const auto found = taken.find(place);
    if (found == taken.end()) {
        return false;
    }
    uint32_t size = found->second;
    taken.erase(found);
    auto next = free.lower_bound(place);
    if (next != free.end() && next->first == place + size) {
        size += next->second;
        next = free.erase(next);
    }
    if (next != free.begin() && std::prev(next)->first + std::prev(next)->second == place) {
        std::prev(next)->second += size;
    } else {
        free[place] = size;
    }
    return true;
}

uint32_t script_memory::keep_text(const std::string& text) {
    const uint32_t place = allocate(uint32_t(text.size()) + 1);
    if (place) {
        put_text(place, text);
    }
    return place;
}

void* script_memory::take_shared(size_t size) {
    std::lock_guard guard(lock);
    const uint32_t whole = uint32_t((size + 7) & ~size_t(7));
    const uint32_t place = shared_end;
    if (size > WINDOW || place + whole > SCRIPT_MEMORY + WINDOW) {
        return nullptr;
    }
    shared_end = place + whole;
    return memory_pointer(place);
}

uint32_t script_memory::address_of_shared(const void* storage) {
    return memory_address(storage);
}
