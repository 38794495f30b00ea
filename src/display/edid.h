#pragma once

// What a digital monitor says of itself (E-EDID, with the extension blocks of CEA-861).

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

inline constexpr size_t EDID_BLOCK = 128;

enum hdmi_format : uint32_t { // in a mask of those that it can show
    HDMI_480I = 0x1,
    HDMI_576I = 0x2,
    HDMI_480P = 0x4,
    HDMI_576P = 0x8,
    HDMI_720P_60 = 0x10,
    HDMI_720P_50 = 0x20,
    HDMI_1080I_60 = 0x40,
    HDMI_1080I_50 = 0x80,
    HDMI_VGA = 0x100,
};

struct edid_timing {
    int clock = 0; // in 10 kHz
    int width = 0;
    int horizontal_blanking = 0;
    int height = 0; // of a field, when it is interlaced
    bool interlaced = false;
};

struct edid_record {
    std::vector<edid_timing> timings; // at most 8
    bool vga = false;
    bool has_cea = false;
    bool underscan = false;
    bool audio = false;
    bool ycc444 = false;
    bool ycc422 = false;
    int extensions = 0; // blocks that follow the first
};

// Adds what a block says. False when it is damaged; the log tells.
bool parse_edid_block(std::span<const uint8_t, EDID_BLOCK> block, edid_record& record, const char* tag);

uint32_t supported_formats(const edid_record& record); // hdmi_format

// The one to send where video has 50 or 60 pictures a second; 0 when there is none.
uint32_t choose_format(uint32_t supported, bool sixty);
