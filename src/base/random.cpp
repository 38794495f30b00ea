#include "base/random.h"

#include <atomic>

namespace {

// The registers leave out 0, so it takes the place of one state and is followed by that one.
constexpr uint32_t AFTER_ZERO16 = 0xFED;
constexpr uint32_t AFTER_ZERO32 = 0xFEDAAA8;

std::atomic<uint32_t> state16 = 0x0CB6;
std::atomic<uint32_t> state32 = 0x0107DFC6;

uint32_t next16(uint32_t state) {
    if (state == 0) {
        return AFTER_ZERO16;
    }
    const uint32_t next = (state << 1 | ((state ^ state >> 14) & 1)) & 0x7FFF;
    return next == AFTER_ZERO16 ? 0 : next;
}

uint32_t next32(uint32_t state) {
    if (state == 0) {
        return AFTER_ZERO32;
    }
    const uint32_t next = state << 1 | ((state >> 31 ^ state >> 6 ^ state >> 5 ^ state >> 1) & 1);
    return next == AFTER_ZERO32 ? 0 : next;
}

uint32_t advance(std::atomic<uint32_t>& state, uint32_t (*next)(uint32_t)) {
    uint32_t old = state;
    uint32_t drawn = next(old);
    while (!state.compare_exchange_weak(old, drawn)) {
        drawn = next(old);
    }
    return drawn;
}

} // namespace

uint16_t lfsr_rand16() {
    return uint16_t(advance(state16, next16));
}

void lfsr_seed16(uint32_t value) {
    state16 = value & 0x7FFF;
}

uint32_t lfsr_rand32() {
    return advance(state32, next32);
}

void lfsr_seed32(uint32_t value) {
    state32 = value;
}
