#include "peers/blocks.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace {

size_t with_filling(size_t length) {
    return (length + 3) & ~size_t(3);
}

} // namespace

block_head make_block_head(size_t length) {
    const uint32_t word = uint32_t(length);
    return {word, 0, word, word};
}

std::string_view block_filling(size_t length) {
    return std::string_view("\0\0\0", 3).substr(0, with_filling(length) - length);
}

std::span<uint8_t> block_reader::room() {
    const std::span<uint8_t> whole =
        inside ? std::span(message) : std::span(reinterpret_cast<uint8_t*>(head.data()), sizeof head);
    return whole.subspan(have);
}

void block_reader::filled(size_t size) {
    have += size;
    if (inside) {
        if (have == message.size()) {
            end_message();
        }
        return;
    }
    if (have < sizeof head) {
        return;
    }
    if (is_start()) {
        begin_message();
        return;
    }
    std::ranges::copy(std::span(head).subspan(1), head.begin());
    have -= sizeof head[0];
    ++words_skipped;
}

void block_reader::add(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        const std::span<uint8_t> to = room();
        const size_t size = std::min(to.size(), bytes.size());
        std::memcpy(to.data(), bytes.data(), size);
        filled(size);
        bytes = bytes.subspan(size);
    }
}

void block_reader::restart() {
    inside = false;
    have = 0;
}

bool block_reader::is_start() const {
    return head[0] >= sizeof(data_message) && head[0] <= LONGEST_MESSAGE && head[2] == head[0] &&
           head[3] == head[0] && head[4] == DATA_MESSAGE_MAGIC;
}

void block_reader::begin_message() {
    message.resize(with_filling(head[0]));
    std::memcpy(message.data(), &head[4], sizeof head[4]);
    have = sizeof head[4];
    inside = true;
}

void block_reader::end_message() {
    message.resize(head[0]);
    const uint32_t checksum = head[1];
    if (checksum == 0 || checksum == std::accumulate(message.begin(), message.end(), 0u)) {
        take(message);
    }
    message = {};
    restart();
}
