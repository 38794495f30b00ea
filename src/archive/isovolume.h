#pragma once

// The bytes of a placed volume that aren't the files' own.

#include "archive/isotree.h"

#include <cstdint>
#include <vector>

std::vector<uint8_t> iso_descriptors(iso_image& image, const std::string& created); // two blocks; 14 digits
std::vector<uint8_t> iso_path_table(iso_image& image, bool big_endian);             // whole blocks
std::vector<uint8_t> iso_folder_records(const iso_node& folder);                    // whole blocks
std::vector<uint8_t> iso_cue_sheet(uint32_t blocks); // for a CD with so many, before they are written
