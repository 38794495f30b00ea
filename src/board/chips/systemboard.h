#pragma once

// The microcontroller of a system board, behind a link of packets with 8 bytes. It has inputs, the outputs of
// a dialler, auxiliary ones, and a watchdog. "systemboard" of board.sock moves and shows them.

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

using system_board_packet = std::array<uint8_t, 8>;

struct system_board_user {
    std::function<void()> acknowledged; // a packet
    std::function<void(const std::vector<uint8_t>& response)> answered;
    std::function<void(uint32_t inputs)> inputs;
};
void system_board_fit(system_board_user user);
void system_board_take(const system_board_packet& packet);

// What it is told before it takes a time for its watchdog
inline constexpr uint8_t SYSTEM_BOARD_GUARD[2] = {0x5A, 0xA5};
