#include "disks/guid.h"

#include "base/bytes.h"
#include "base/format.h"
#include "unit/records.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <mutex>
#include <thread>

namespace {

using node_address = std::array<uint8_t, 6>;

constexpr uint64_t UNITS_PER_SECOND = 10'000'000; // of 100 ns
constexpr uint64_t UNITS_PER_MS = 10'000;
constexpr uint64_t UNTIL_1970 = 0x01B21DD213814000; // since 15 October 1582
constexpr uint32_t MOST_IN_ONE_MS = 9999;

uint64_t read_clock() {
    int32_t seconds, milliseconds;
    time_secs_ms(&seconds, &milliseconds);
    return uint64_t(uint32_t(seconds)) * UNITS_PER_SECOND + uint64_t(milliseconds) * UNITS_PER_MS +
           UNTIL_1970;
}

class generator {
  public:
    uuid create();

  private:
    uint64_t next_time();
    void choose_node();
    uint16_t random16();

    uint32_t multiplier = 971;
    uint32_t a = 11113;
    uint32_t b = 104322;
    uint32_t state = 0;
    uint64_t last_time = 0;
    uint32_t in_this_ms = 0;
    uint16_t clock_sequence = 0;
    node_address known_address{}; // of the unit, when the node was chosen
    node_address node{};
};

uint16_t generator::random16() {
    auto step = [](uint32_t& value, uint32_t add, uint32_t most, uint32_t wrap) {
        value += add;
        if (value > most)
            value -= wrap;
    };
    step(multiplier, 7, 9972, 9871);
    step(a, 1907, 99990, 89989);
    step(b, 73939, 224728, 96233);
    state = state * multiplier + a + b;
    return uint16_t(state ^ state >> 16);
}

uint64_t generator::next_time() {
    for (;;) {
        uint64_t time = read_clock();
        if (time == last_time) {
            if (in_this_ms < MOST_IN_ONE_MS)
                return time + ++in_this_ms;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            continue;
        }
        if (time < last_time)
            ++clock_sequence;
        last_time = time;
        in_this_ms = 0;
        return time;
    }
}

void generator::choose_node() {
    node_address address;
    cal_data calibration = cal_data_in_force();
    std::copy_n(calibration.eth0_mac, address.size(), address.begin());
    if (address == known_address && node != node_address{})
        return;
    clock_sequence = random16();
    known_address = node = address;
    bool is_unset = std::all_of(address.begin(), address.end(), [](uint8_t byte) { return byte == 0; }) ||
                    std::all_of(address.begin(), address.end(), [](uint8_t byte) { return byte == 0xFF; });
    if (!is_unset)
        return;
    for (uint8_t& byte : node)
        byte = uint8_t(random16());
    node[0] |= 0x80;
}

uuid generator::create() {
    if (state == 0) {
        uint64_t seed = read_clock();
        state = 4181 + uint32_t(uint16_t(seed ^ seed >> 16 ^ seed >> 32 ^ seed >> 48));
    }
    choose_node();
    uint64_t time = next_time();
    uuid id;
    id.time_low = uint32_t(time);
    id.time_mid = uint16_t(time >> 32);
    id.time_hi_and_version = uint16_t((time >> 48 & 0x0FFF) | 0x1000);
    id.clock_seq_hi_and_reserved = uint8_t((clock_sequence >> 8 & 0x3F) | 0x80);
    id.clock_seq_low = uint8_t(clock_sequence);
    id.node = node;
    return id;
}

} // namespace

void uuid_create(uuid& id) {
    static std::mutex lock;
    static generator source;
    std::lock_guard guard(lock);
    id = source.create();
}

std::string uuid_to_text(const uuid& id) {
    return strprintf("%8.8x-%4.4x-%4.4x-%2.2x%2.2x-%2.2x%2.2x%2.2x%2.2x%2.2x%2.2x", id.time_low, id.time_mid,
                     id.time_hi_and_version, id.clock_seq_hi_and_reserved, id.clock_seq_low, id.node[0],
                     id.node[1], id.node[2], id.node[3], id.node[4], id.node[5]);
}

void uuid_to_disk(const uuid& id, std::span<uint8_t, 16> bytes) {
    store_be(&bytes[0], id.time_low);
    store_be(&bytes[4], id.time_mid);
    store_be(&bytes[6], id.time_hi_and_version);
    bytes[8] = id.clock_seq_hi_and_reserved;
    bytes[9] = id.clock_seq_low;
    std::copy(id.node.begin(), id.node.end(), bytes.begin() + 10);
}

uuid uuid_from_disk(std::span<const uint8_t, 16> bytes) {
    uuid id;
    id.time_low = load_be<uint32_t>(&bytes[0]);
    id.time_mid = load_be<uint16_t>(&bytes[4]);
    id.time_hi_and_version = load_be<uint16_t>(&bytes[6]);
    id.clock_seq_hi_and_reserved = bytes[8];
    id.clock_seq_low = bytes[9];
    std::copy(bytes.begin() + 10, bytes.end(), id.node.begin());
    return id;
}
