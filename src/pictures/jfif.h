#pragma once

// Reading JPEG files and MPEG-4 sequence headers.

#include "pictures/picture.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Fills the header from a JPEG and the text in it. Returns where the scan data begin, or -1 for no JPEG.
int parse_jfif_header(std::span<const uint8_t> jpeg, pic_struct& header);

int jfif_find_eoi(std::span<const uint8_t> data); // length up to and with the end marker; -1 without one

int jfif_load_file(const char* path, std::vector<uint8_t>& jpeg); // 0, or -1 when it can't be read

bool mp4_has_voss(std::span<const uint8_t> data); // begins with a visual object sequence
std::vector<uint8_t> mp4_build_vos_header(int width, int height);
