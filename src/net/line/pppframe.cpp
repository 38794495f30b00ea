#include "net/line/pppframe.h"

#include "base/bytes.h"

#include <array>
#include <utility>

namespace {

constexpr uint8_t FLAG = 0x7E;
constexpr uint8_t ESCAPE = 0x7D;
constexpr uint8_t ESCAPED_BIT = 0x20;
constexpr uint8_t ALL_STATIONS = 0xFF;
constexpr uint8_t UNNUMBERED = 0x03;
constexpr uint16_t GOOD_SUM = 0xF0B8; // over a frame with its check sum
constexpr size_t LONGEST_FRAME = PPP_PACKET + 100;

constexpr std::array<uint16_t, 256> sums = [] {
    std::array<uint16_t, 256> table = {};
    for (uint16_t byte = 0; byte < 256; ++byte) {
        uint16_t sum = byte;
        for (int bit = 0; bit < 8; ++bit) {
            sum = uint16_t(sum & 1 ? sum >> 1 ^ 0x8408 : sum >> 1);
        }
        table[byte] = sum;
    }
    return table;
}();

uint16_t sum_of(std::span<const uint8_t> bytes) {
    uint16_t sum = 0xFFFF;
    for (const uint8_t byte : bytes) {
        sum = uint16_t(sum >> 8 ^ sums[(sum ^ byte) & 0xFF]);
    }
    return sum;
}

bool is_in(uint8_t byte, uint32_t controls) {
    return byte < 0x20 && controls >> byte & 1;
}

} // namespace

std::vector<uint8_t> ppp_frame(uint16_t protocol, std::span<const uint8_t> packet, uint32_t escaped) {
    std::vector<uint8_t> plain = {ALL_STATIONS, UNNUMBERED, uint8_t(protocol >> 8), uint8_t(protocol)};
    plain.insert(plain.end(), packet.begin(), packet.end());
    const uint16_t sum = uint16_t(~sum_of(plain));
    plain.push_back(uint8_t(sum));
    plain.push_back(uint8_t(sum >> 8));

    std::vector<uint8_t> frame = {FLAG};
    frame.reserve(plain.size() + plain.size() / 8);
    for (const uint8_t byte : plain) {
        if (byte == FLAG || byte == ESCAPE || is_in(byte, escaped)) {
            frame.push_back(ESCAPE);
            frame.push_back(byte ^ ESCAPED_BIT);
        } else {
            frame.push_back(byte);
        }
    }
    frame.push_back(FLAG);
    return frame;
}

void ppp_frame_reader::take(std::span<const uint8_t> bytes, const taker& packet) {
    for (const uint8_t byte : bytes) {
        if (byte == FLAG) {
            finish(packet);
        } else if (is_in(byte, ignored)) {
            continue;
        } else if (byte == ESCAPE) {
            escaping = true;
        } else if (frame.size() == LONGEST_FRAME) {
            too_long = true;
        } else {
            frame.push_back(std::exchange(escaping, false) ? byte ^ ESCAPED_BIT : byte);
        }
    }
}

void ppp_frame_reader::finish(const taker& packet) {
    const std::vector<uint8_t> whole = std::exchange(frame, {});
    const bool given_up = std::exchange(escaping, false);
    if (std::exchange(too_long, false) || given_up || whole.size() < 4 || sum_of(whole) != GOOD_SUM) {
        return;
    }
    std::span<const uint8_t> rest(whole.data(), whole.size() - 2);
    if (rest[0] == ALL_STATIONS && rest[1] == UNNUMBERED) { // a peer may leave them out
        rest = rest.subspan(2);
    }
    if (!rest.empty() && rest[0] & 1) { // a protocol of one byte
        packet(rest[0], rest.subspan(1));
    } else if (rest.size() >= 2) {
        packet(load_be<uint16_t>(rest.data()), rest.subspan(2));
    }
}
