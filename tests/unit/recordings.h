#pragma once

// Pictures for the recording store whose data follows from their camera and time, so that a torn one shows.

#include "base/bytes.h"
#include "pictures/picture.h"
#include "store/partition.h"

#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <vector>

inline pic_struct picture_header(int camera, int64_t clock, int32_t size,
                                 uint32_t format = PIC_MODE_JPEG_411) {
    pic_struct header{};
    header.version = PIC_VERSION;
    header.cam = camera;
    header.vid_format = format;
    header.size = size;
    pic_header_set_time(&header, clock);
    return header;
}

inline std::vector<uint8_t> picture_data(const pic_struct& header) {
    std::vector<uint8_t> data(size_t(header.size));
    uint32_t state = uint32_t(header.session_time) * 1000 + header.ms % 1000 + uint32_t(header.cam) * 77777;
    for (uint8_t& byte : data) {
        byte = uint8_t((state = state * 1664525 + 1013904223) >> 24);
    }
    return data;
}

inline int write_picture(partition_writer& writer, const pic_struct& header, bool in_whole_sectors = true) {
    const std::span bytes(reinterpret_cast<const uint8_t*>(&header), sizeof header);
    const size_t size = sizeof header + size_t(header.size);
    return writer.write_data(bytes, picture_data(header), in_whole_sectors ? whole_sectors(size) : size);
}

inline bool is_whole_picture(const std::vector<uint8_t>& block) {
    if (block.size() < sizeof(pic_struct)) {
        return false;
    }
    const auto header = load<pic_struct>(block.data());
    return block.size() == sizeof header + size_t(header.size) &&
           std::vector(block.begin() + sizeof header, block.end()) == picture_data(header);
}
