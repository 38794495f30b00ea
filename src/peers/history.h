#pragma once

// What was sent in datagrams, and what is still to go, until the other side has confirmed it.

#include "net/socket.h"
#include "peers/ordering.h"

#include <string_view>

class datagram_history {
  public:
    size_t room() const { return size_t(UDP_WINDOW - (written - confirmed)); }
    bool has_room(size_t size) const { return size <= room(); }
    void add(std::string_view piece); // for which there is room

    // A datagram of the bytes from a position on, without the word that goes ahead of them
    datagram_pieces cut(uint64_t position, size_t size) const;

    bool is_kept(uint64_t position) const { return position >= confirmed && position <= sent; }

    // The full position that lower 24 bits mean, of something that was sent
    uint64_t sent_position(uint32_t lower) const { return sent - ((uint32_t(sent) - lower) & POSITION_MASK); }

    uint64_t written = 0;
    uint64_t sent = 0;
    uint64_t confirmed = 0;

  private:
    std::vector<char> bytes = std::vector<char>(UDP_WINDOW);
};
