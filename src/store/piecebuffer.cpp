#include "store/piecebuffer.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace {

constexpr size_t PIECE = 1 << 20;
constexpr size_t MOST_SPARE = 64;

using piece = std::unique_ptr<uint8_t[]>;
std::mutex spare_lock;
std::vector<piece>& spare = *new std::vector<piece>;

piece take_piece() {
    std::lock_guard guard(spare_lock);
    if (spare.empty()) {
        return std::make_unique_for_overwrite<uint8_t[]>(PIECE);
    }
    piece taken = std::move(spare.back());
    spare.pop_back();
    return taken;
}

void give_piece(piece given) {
    std::lock_guard guard(spare_lock);
    if (spare.size() < MOST_SPARE) {
        spare.push_back(std::move(given));
    }
}

} // namespace

piece_buffer::piece_buffer(piece_buffer&& other) noexcept
    : pieces(std::move(other.pieces)), used(std::exchange(other.used, 0)) {}

piece_buffer& piece_buffer::operator=(piece_buffer&& other) noexcept {
    std::swap(pieces, other.pieces);
    std::swap(used, other.used);
    return *this;
}

void piece_buffer::append(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        if (used == pieces.size() * PIECE) {
            pieces.push_back(take_piece());
        }
        const size_t part = std::min(bytes.size(), PIECE - used % PIECE);
        std::copy_n(bytes.data(), part, &pieces.back()[used % PIECE]);
        used += part;
        bytes = bytes.subspan(part);
    }
}

void piece_buffer::append(const byte_parts& parts) {
    for (const std::span<const uint8_t> part : parts) {
        append(part);
    }
}

void piece_buffer::resize(size_t size) {
    static constexpr uint8_t zeros[4096] = {};
    while (used < size) {
        append(std::span(zeros, std::min(size - used, sizeof zeros)));
    }
    used = size;
    while (pieces.size() > (used + PIECE - 1) / PIECE) {
        give_piece(std::move(pieces.back()));
        pieces.pop_back();
    }
}

byte_parts piece_buffer::parts(size_t place, size_t size) const {
    byte_parts found;
    for (size_t part; size > 0; place += part, size -= part) {
        part = std::min(size, PIECE - place % PIECE);
        found.emplace_back(&pieces[place / PIECE][place % PIECE], part);
    }
    return found;
}
