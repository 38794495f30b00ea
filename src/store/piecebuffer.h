#pragma once

// Bytes that gather in memory, in pieces that are used again: new pages take longer than what is copied into
// them, and nothing is copied when there are more.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

using byte_parts = std::vector<std::span<const uint8_t>>; // one behind the other

class piece_buffer {
  public:
    piece_buffer() = default;
    piece_buffer(piece_buffer&& other) noexcept;
    piece_buffer& operator=(piece_buffer&& other) noexcept;
    ~piece_buffer() { resize(0); }

    size_t size() const { return used; }
    void append(const byte_parts& parts);
    void resize(size_t size); // what is new is 0

    byte_parts parts(size_t place, size_t size) const; // what stands there

  private:
    void append(std::span<const uint8_t> bytes);

    std::vector<std::unique_ptr<uint8_t[]>> pieces;
    size_t used = 0;
};
