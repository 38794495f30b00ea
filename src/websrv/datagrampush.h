#pragma once

// Pictures for one viewer as datagrams. Each begins with two bytes: the number of the picture, of 7 bits, and
// that of the packet within it. Over his connection the viewer asks with the same two bytes for what he has
// missed, and with the highest bit set he tells that he is still there.

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

struct datagram_wish {
    int port = 0; // of the viewer; below 0 he is told one of the unit's, and sends his first datagram there
    size_t packet_size = 0; // 0: as large as they can be
    uint32_t bit_rate = 0;  // bits a second; 0: no limit
};

class datagram_push {
  public:
    datagram_push(int connection, uint32_t viewer, const datagram_wish& wish);
    ~datagram_push();
    datagram_push(const datagram_push&) = delete;
    datagram_push& operator=(const datagram_push&) = delete;

    bool is_open() const { return socket >= 0; }
    bool send(std::string_view picture); // false once the viewer has left, or wants nothing more

  private:
    struct sent_packet {
        uint8_t picture = 0;
        uint8_t number = 0;
        std::string data{};
    };
    bool meet_viewer(uint32_t viewer);
    void send_paced(const sent_packet& packet);
    bool hear_viewer();

    const int connection;
    const datagram_wish wish;
    int socket = -1;
    uint32_t address = 0;
    uint16_t port = 0;
    uint8_t picture = 0;
    std::array<sent_packet, 40> last; // that he may ask for again
    size_t next = 0;
    int unheard = 0; // packets since he last said something
    std::chrono::steady_clock::time_point heard = std::chrono::steady_clock::now();
    std::chrono::steady_clock::time_point due;
};
