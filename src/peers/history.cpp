#include "peers/history.h"

#include <algorithm>

void datagram_history::add(std::string_view piece) {
    while (!piece.empty()) {
        const size_t at = size_t(written % UDP_WINDOW);
        const size_t size = std::min(piece.size(), UDP_WINDOW - at);
        piece.copy(bytes.data() + at, size);
        piece.remove_prefix(size);
        written += size;
    }
}

datagram_pieces datagram_history::cut(uint64_t position, size_t size) const {
    const std::string_view all(bytes.data(), bytes.size());
    const std::string_view first = all.substr(size_t(position % UDP_WINDOW), size);
    return {"", first, all.substr(0, size - first.size())};
}
