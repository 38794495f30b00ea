#pragma once

// The plane that a TW2836 lays over the video: 720x576 points of a palette of 64 colours, red, green and blue
// with two bits each; 255 is nothing. It is reached through two ports for each page of 256 registers.

#include <cstdint>

void osd_chip_choose(int page, uint8_t offset); // the address port
void osd_chip_write(int page, uint8_t value);   // the data port
uint8_t osd_chip_read(int page);

uint8_t osd_chip_point(int x, int y); // what it shows
