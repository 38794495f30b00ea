#include "bus/busframe.h"

#include <numeric>

namespace {

constexpr uint8_t ESCAPE = 0xFF;
constexpr uint8_t END = ':';
constexpr size_t HEAD = 5;
constexpr size_t LONGEST_MESSAGE = 260;

uint8_t sum(const std::vector<uint8_t>& bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), uint8_t(0));
}

} // namespace

std::vector<uint8_t> bus_frame(const bus_message& message) {
    std::vector<uint8_t> bytes = {message.opcode, message.source, message.source_part, message.destination,
                                  message.destination_part};
    bytes.insert(bytes.end(), message.data.begin(), message.data.end());
    bytes.push_back(uint8_t(-sum(bytes)));

    std::vector<uint8_t> frame = {ESCAPE, 0, bytes[0]};
    for (size_t i = 1; i < bytes.size(); ++i) {
        frame.insert(frame.end(), bytes[i] == ESCAPE ? 2 : 1, bytes[i]);
    }
    frame.insert(frame.end(), {ESCAPE, 0, END});
    return frame;
}

std::optional<bus_message> bus_frame_reader::take(uint8_t byte) {
    switch (next) {
    case marked:
        next = plain;
        return take_marked(byte);
    case after_ff:
        next = byte == 0 ? marked : plain;
        if (byte != ESCAPE) {
            return {};
        }
        break;
    case plain:
        if (byte == ESCAPE) {
            next = after_ff;
            return {};
        }
    }
    in_frame = in_frame && frame.size() <= LONGEST_MESSAGE;
    if (in_frame) {
        frame.push_back(byte);
    }
    return {};
}

std::optional<bus_message> bus_frame_reader::take_marked(uint8_t byte) {
    if (byte == END) {
        return finish();
    }
    frame = {byte};
    in_frame = true;
    return {};
}

std::optional<bus_message> bus_frame_reader::finish() {
    const bool good = in_frame && frame.size() > HEAD && sum(frame) == 0;
    in_frame = false;
    if (!good) {
        return {};
    }
    return bus_message{frame[0], frame[1], frame[2],
                       frame[3], frame[4], {frame.begin() + HEAD, frame.end() - 1}};
}
