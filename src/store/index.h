#pragma once

// Index entries of partition files. Type 5 is written; all five are read.

#include "store/records.h"

#include <cstdint>
#include <span>
#include <string_view>

struct index_info {
    uint32_t offset = 0; // of the block, from the start of the data section
    uint32_t length = 0;
    int32_t time = 0;
    int ms = 0;
    int camera = 0;     // from 1; of an audio block its channel, of a layout its number
    int source = 0;     // a second number of the source
    uint32_t flags = 0; // index_flag
    int utc_offset = 0; // minutes
    uint32_t frame = 0;
    uint16_t activity[16] = {};
};

int index_entry_size(uint32_t type);                          // 0 for an unknown type
index_info index_decode(uint32_t type, const uint8_t* entry); // of a known type

// What a block tells of itself by its header, that of a picture, an audio block or a layout
struct block_facts {
    int64_t length = -1;    // with the header; below 0 when it is none of them
    int kind = 0;           // as data_header counts them
    uint32_t text_size = 0; // of a picture, behind its header
    bool has_trailing_text = false;
};
block_facts describe_block(std::span<const uint8_t> header);

uint32_t read_frame_number(std::string_view text); // of a picture; 0: it tells none

// The entry of such a block. A picture's text tells its activity and its frame number.
index_entry index_encode(std::span<const uint8_t> header, std::string_view text, uint32_t offset);
