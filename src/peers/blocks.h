#pragma once

// Messages on their way between units: each a block of length, checksum or 0, length twice more, and the
// data, filled up to a multiple of four.

#include "streams/datamessage.h"

#include <array>
#include <cstddef>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

inline constexpr size_t LONGEST_MESSAGE = 4 << 20; // network cameras send such pictures

using block_head = std::array<uint32_t, 4>;
block_head make_block_head(size_t length);
std::string_view block_filling(size_t length); // what follows the data

// Finds the messages in what comes. Behind something damaged or missing it goes on with the next whole one.
class block_reader {
  public:
    explicit block_reader(std::function<void(std::vector<uint8_t>& message)> take) : take(std::move(take)) {}

    std::span<uint8_t> room(); // where the next bytes belong; never empty
    void filled(size_t size);  // so many of them have come
    void add(std::span<const uint8_t> bytes);
    void restart(); // what comes next doesn't continue what came

    size_t skipped() const { return words_skipped; } // since the start

  private:
    // With the message's first word, by which a beginning is known
    using start = std::array<uint32_t, 5>;

    bool is_start() const;
    void begin_message();
    void end_message();

    std::function<void(std::vector<uint8_t>&)> take;
    start head{};
    size_t have = 0; // bytes of the head, then of the message
    bool inside = false;
    std::vector<uint8_t> message;
    size_t words_skipped = 0;
};
