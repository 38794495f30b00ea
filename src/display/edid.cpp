#include "display/edid.h"

#include "os/log.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr uint8_t HEADER[8] = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
constexpr size_t FIRST_DESCRIPTOR = 54, DESCRIPTOR = 18, DESCRIPTORS = 4;
constexpr size_t CHECKSUM = EDID_BLOCK - 1;
constexpr uint8_t CEA_EXTENSION = 2;
constexpr size_t MOST_TIMINGS = 8;

constexpr struct {
    int least_clock, most_clock, width, height;
    int blanking; // 0: any
    hdmi_format format;
} formats[] = {
    {7425, 7425, 1920, 540, 280, HDMI_1080I_60}, {7425, 7425, 1920, 540, 720, HDMI_1080I_50},
    {7425, 7425, 1280, 720, 370, HDMI_720P_60},  {7425, 7425, 1280, 720, 700, HDMI_720P_50},
    {2700, 2700, 720, 480, 0, HDMI_480P},        {2700, 2700, 720, 576, 0, HDMI_576P},
    {2700, 2700, 1440, 240, 276, HDMI_480I},     {2700, 2700, 1440, 288, 0, HDMI_576I},
    {2517, 2518, 640, 480, 0, HDMI_VGA},
};

const char* display_descriptor(uint8_t tag) {
    switch (tag) {
    case 0xFF:
        return "Monitor S/N";
    case 0xFE:
        return "ASCII String";
    case 0xFD:
        return "Range Limits";
    case 0xFC:
        return "Monitor Name";
    case 0xFB:
        return "Additional Color Point Data";
    case 0xFA:
        return "Additional Standard Timing Definitions";
    case 0xF7:
        return "CVT 3byte Timing ";
    case 0x10:
        return "Dummy Descriptor";
    default:
        return "Manufacturer Defined Descriptor";
    }
}

void read_descriptor(std::span<const uint8_t> from, edid_record& record, const char* tag) {
    const int clock = from[0] | from[1] << 8;
    if (clock == 0) {
        log_printf(LOG_DEBUG, "%s: %s\n", tag, display_descriptor(from[3]));
        return;
    }
    if (record.timings.size() < MOST_TIMINGS) {
        record.timings.push_back({.clock = clock,
                                  .width = from[2] | (from[4] & 0xF0) << 4,
                                  .horizontal_blanking = from[3] | (from[4] & 0x0F) << 8,
                                  .height = from[5] | (from[7] & 0xF0) << 4,
                                  .interlaced = (from[17] & 0x80) != 0});
    }
}

void read_cea(std::span<const uint8_t, EDID_BLOCK> block, edid_record& record, const char* tag) {
    log_printf(LOG_DEBUG, "%s: cea extension block found\n", tag);
    record.has_cea = true;
    record.underscan = block[3] & 0x80;
    record.audio = block[3] & 0x40;
    record.ycc444 = block[3] & 0x20;
    record.ycc422 = block[3] & 0x10;
    // Timings begin where the monitor says, and fill the block.
    for (size_t at = std::max<size_t>(block[2], 4); block[2] != 0 && at + DESCRIPTOR <= CHECKSUM;
         at += DESCRIPTOR) {
        if (block[at] == 0 && block[at + 1] == 0) {
            return;
        }
        read_descriptor(block.subspan(at, DESCRIPTOR), record, tag);
    }
}

} // namespace

bool parse_edid_block(std::span<const uint8_t, EDID_BLOCK> block, edid_record& record, const char* tag) {
    if (std::accumulate(block.begin(), block.end(), uint8_t(0)) != 0) {
        log_printf(LOG_DEBUG, "%s: Check sum does not match, EDID information corrupted\n", tag);
        return false;
    }
    log_printf(LOG_DEBUG, "%s:checksum ok\n", tag);
    if (std::ranges::equal(block.first(sizeof HEADER), HEADER)) {
        record.extensions = block[126];
        record.vga = block[35] & 0x20;
        for (size_t index = 0; index < DESCRIPTORS; ++index) {
            read_descriptor(block.subspan(FIRST_DESCRIPTOR + index * DESCRIPTOR, DESCRIPTOR), record, tag);
        }
        return true;
    }
    if (block[0] == CEA_EXTENSION) {
        read_cea(block, record, tag);
    }
    return true;
}

uint32_t supported_formats(const edid_record& record) {
    uint32_t supported = record.vga ? HDMI_VGA : hdmi_format(0);
    for (const edid_timing& timing : record.timings) {
        for (const auto& row : formats) {
            if (timing.clock >= row.least_clock && timing.clock <= row.most_clock &&
                timing.width == row.width && timing.height == row.height &&
                (row.blanking == 0 || timing.horizontal_blanking == row.blanking)) {
                supported |= row.format;
            }
        }
    }
    return supported;
}

uint32_t choose_format(uint32_t supported, bool sixty) {
    for (const uint32_t format : {sixty ? HDMI_720P_60 : HDMI_720P_50, sixty ? HDMI_480P : HDMI_576P}) {
        if (supported & format) {
            return format;
        }
    }
    return 0;
}
