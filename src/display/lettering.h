#pragma once

// Letters as pictures.

#include <cstdint>
#include <string_view>
#include <vector>

struct letter_image {
    int width = 0;
    int height = 0;
    std::vector<uint8_t> ink; // how much of each pixel is covered, 0 to 255
};

// One line, as high as its tallest letters and deepest tails may be. UTF-8; other bytes as in Latin-1.
letter_image draw_letters(std::string_view text, int size);

// A single letter in a cell of this size, for menus: a word of bits for each line, the lowest at the left.
// Empty when there is no such letter.
std::vector<uint32_t> draw_cell(char32_t letter, int width, int height);
