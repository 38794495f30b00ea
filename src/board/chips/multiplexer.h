#pragma once

// The plane that a TW2836 lays over the video: 720x576 points of a palette of 64 colours, red, green and blue
// with two bits each. It is reached through two ports for each page of 256 registers.

#include <cstdint>

inline constexpr int MULTIPLEXER_WIDTH = 720, MULTIPLEXER_HEIGHT = 576;
inline constexpr uint8_t MULTIPLEXER_NOTHING = 255; // in place of a colour: the video is seen

enum multiplexer_register : int {
    OVERLAY_DATA = 512,   // four points
    OVERLAY_BUFFER = 516, // keeps them at this place of sixteen
    OVERLAY_FIRST_COLUMN, // of four points each
    OVERLAY_LAST_COLUMN,
    OVERLAY_FIRST_LINE, // of two each
    OVERLAY_LAST_LINE,
    OVERLAY_HIGH, // further bits of the line, and the last place of the buffer that is written
    OVERLAY_COMMAND,
    OVERLAY_BOX = 544, // the first of four
};
enum multiplexer_box : int { BOX_CONTROL, BOX_X = 2, BOX_WIDTH, BOX_Y, BOX_HEIGHT, BOX_REGISTERS };

inline constexpr uint8_t MULTIPLEXER_BUSY = 0x80; // in OVERLAY_BUFFER and OVERLAY_COMMAND, which it starts
enum multiplexer_command : uint8_t { WRITE_BUFFER = MULTIPLEXER_BUSY, FILL_COLUMNS };

void multiplexer_choose(int page, uint8_t offset); // the address port
void multiplexer_write(int page, uint8_t value);   // the data port
uint8_t multiplexer_read(int page);

uint8_t multiplexer_point(int x, int y); // what it shows
