#pragma once

// Messages of the peripheral bus, and the frames in which they travel. The bus has nine-bit words: a frame's
// first and last byte are marked. Marks stand in the bytes as the serial driver takes and gives them: a
// marked byte is FF 00 byte, a plain FF is FF FF.

#include <cstdint>
#include <optional>
#include <vector>

// An opcode is a command with one of these.
inline constexpr uint8_t BUS_ACK = 0x40; // the reply to a message that asked for one
inline constexpr uint8_t BUS_REQACK = 0x80;
inline constexpr int BUS_COMMANDS = 64;

struct bus_message {
    uint8_t opcode = 0;
    uint8_t source = 0; // stations have the addresses 1 to 254
    uint8_t source_part = 0;
    uint8_t destination = 0; // 0: all
    uint8_t destination_part = 0;
    std::vector<uint8_t> data;

    int command() const { return opcode % BUS_COMMANDS; }
};

std::vector<uint8_t> bus_frame(const bus_message& message);

class bus_frame_reader {
  public:
    std::optional<bus_message> take(uint8_t byte); // a message when this was the last byte of a good frame

  private:
    std::optional<bus_message> take_marked(uint8_t byte);
    std::optional<bus_message> finish();

    enum { plain, after_ff, marked } next = plain;
    bool in_frame = false;
    std::vector<uint8_t> frame; // from the opcode to the checksum
};
