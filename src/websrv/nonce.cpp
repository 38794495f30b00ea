#include "websrv/nonce.h"

#include "base/encode.h"
#include "base/format.h"
#include "os/clock.h"
#include "os/timerfn.h"

#include <array>
#include <chrono>
#include <cstdio>
#include <list>
#include <mutex>
#include <random>

namespace {

constexpr uint32_t SLOTS = 4096;
constexpr auto UNUSED_LIFE = std::chrono::seconds(120);
constexpr auto USED_LIFE = std::chrono::seconds(1800);

struct nonce_slot {
    uint32_t value = 0; // a random number times the slots, plus the slot's own; 0: free
    uint32_t peer = 0;
    bool used = false;
    os_clock::time_point time;
    std::list<uint32_t>::iterator place; // in one of the two lists
};

std::mutex lock;
std::array<nonce_slot, SLOTS> slots;
std::list<uint32_t> unused; // slots without an answer so far, the oldest first
std::list<uint32_t> used;   // the longest without use first
uint32_t taken = 0;

// Each kind keeps half of the slots: strangers can't log anybody out, and programs that log in for every
// request leave others the time to answer.
uint32_t take_slot() {
    std::list<uint32_t>& from = unused.size() > SLOTS / 2 ? unused : used;
    if (taken < SLOTS) {
        unused.push_back(taken++);
    } else {
        unused.splice(unused.end(), from, from.begin());
    }
    slots[unused.back()].place = std::prev(unused.end());
    return unused.back();
}

} // namespace

std::string nonce_issue(uint32_t peer) {
    static std::random_device source;
    std::lock_guard guard(lock);
    const uint32_t index = take_slot();
    nonce_slot& slot = slots[index];
    slot.value = (source() % 0x7FFFF + 1) * SLOTS + index;
    slot.peer = peer;
    slot.used = false;
    slot.time = os_clock::now();
    return base64_encode(strprintf("%010u:%03u:%03u.%03u.%03u.%03u", slot.value, timerfn_now() % 1000,
                                   peer >> 24, peer >> 16 & 255, peer >> 8 & 255, peer & 255));
}

nonce_state nonce_check(std::string_view nonce, uint32_t peer) {
    std::string text;
    unsigned value;
    unsigned address[4];
    if (!base64_decode(nonce, text) || std::sscanf(text.c_str(), "%u:%*u:%u.%u.%u.%u", &value, &address[0],
                                                   &address[1], &address[2], &address[3]) != 5) {
        return nonce_state::wrong;
    }
    std::lock_guard guard(lock);
    nonce_slot& slot = slots[value % SLOTS];
    if ((address[0] << 24 | address[1] << 16 | address[2] << 8 | address[3]) != peer) {
        return nonce_state::wrong;
    }
    const auto now = os_clock::now();
    if (slot.value != value || slot.peer != peer || now - slot.time > (slot.used ? USED_LIFE : UNUSED_LIFE)) {
        return nonce_state::stale;
    }
    used.splice(used.end(), slot.used ? used : unused, slot.place);
    slot.used = true;
    slot.time = now;
    return nonce_state::good;
}
