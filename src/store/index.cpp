#include "store/index.h"

#include "base/bytes.h"
#include "pictures/audioblock.h"
#include "pictures/picture.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

namespace {

// Types 1 to 4 share these places and have one byte of flags, the low byte of index_flag.
constexpr size_t OFFSET = 0, LENGTH = 4, TIME = 8, MS = 12, CAMERA = 14, UTC_OFFSET = 16, ACTIVITY = 18,
                 FRAME = 52;

index_info decode_common(const uint8_t* entry) {
    index_info info;
    info.offset = load<uint32_t>(entry + OFFSET);
    info.length = load<uint32_t>(entry + LENGTH);
    info.time = load<int32_t>(entry + TIME);
    info.ms = load<uint16_t>(entry + MS);
    return info;
}

index_info decode_1(const uint8_t* entry) {
    index_info info = decode_common(entry);
    info.camera = entry[CAMERA] + 1;
    info.flags = entry[CAMERA + 1];
    return info;
}

index_info decode_2(const uint8_t* entry) {
    index_info info = decode_common(entry);
    const auto camera = load<uint16_t>(entry + CAMERA);
    info.camera = (camera & 0x3F) + 1;
    info.flags = uint32_t(camera >> 8) | (camera >> 6 & 3) << 8;
    info.utc_offset = load<int16_t>(entry + UTC_OFFSET);
    std::memcpy(info.activity, entry + ACTIVITY, sizeof info.activity);
    return info;
}

index_info decode_3(const uint8_t* entry) {
    index_info info = decode_common(entry);
    info.camera = entry[CAMERA] + 1;
    info.source = entry[CAMERA + 1] | entry[CAMERA + 2];
    info.flags = entry[CAMERA + 4];
    return info;
}

index_info decode_4(const uint8_t* entry) {
    index_info info = decode_2(entry);
    info.frame = load<uint32_t>(entry + FRAME);
    return info;
}

index_info decode_5(const uint8_t* bytes) {
    const auto entry = load<index_entry>(bytes);
    index_info info;
    info.offset = entry.offset;
    info.length = entry.length;
    info.time = entry.time;
    info.ms = entry.ms;
    info.camera = int(entry.camera & 0xFF) + 1;
    info.source = int(entry.camera >> 8 & 0xFF);
    info.flags = entry.flags;
    info.utc_offset = entry.utc_offset;
    info.frame = entry.frame;
    std::copy(std::begin(entry.activity), std::end(entry.activity), info.activity);
    return info;
}

struct index_type {
    int entry_size;
    index_info (*decode)(const uint8_t* entry);
};
constexpr index_type types[] = {
    {0, nullptr}, {16, decode_1}, {52, decode_2}, {20, decode_3}, {56, decode_4}, {64, decode_5},
};

struct format_row {
    int kind;
    uint32_t flags;
};
constexpr format_row formats[] = {
    // by vid_format
    {0, 0}, {0, 0},          {3, INDEX_MP4_P},      {2, INDEX_MP4_I}, {3, INDEX_PREDICTED}, {2, INDEX_KEY},
    {0, 0}, {10, INDEX_KEY}, {11, INDEX_PREDICTED}, {12, INDEX_XML},  {12, INDEX_XML},
};

uint32_t picture_flags(const pic_struct& pic) {
    return (pic.alarm_text[0] ? uint32_t(INDEX_ALARM_TEXT) : 0) | (pic.flags & PIC_NEW_TEXT) |
           (pic.flags & PIC_EVENT) << 5 | (pic.flags >> 5 & 0x1F) << 8 |
           (pic.vid_format < std::size(formats) ? formats[pic.vid_format].flags : 0);
}

// 16 times four digits in upper case, joined by ",0x". All of them, or the mask is empty.
void read_activity(std::string_view text, uint16_t* activity) {
    constexpr std::string_view KEY = "Actmask:0x";
    constexpr size_t STEP = 7, VALUES = 16;
    const size_t at = text.find(KEY);
    if (at == text.npos || text.size() < at + KEY.size() + VALUES * STEP - 3) {
        return;
    }
    uint16_t values[VALUES];
    for (size_t i = 0; i < VALUES; ++i) {
        const std::string_view digits = text.substr(at + KEY.size() + i * STEP, 4);
        if (digits.find_first_not_of("0123456789ABCDEF") != digits.npos) {
            return;
        }
        std::from_chars(digits.data(), digits.data() + 4, values[i], 16);
    }
    std::copy(std::begin(values), std::end(values), activity);
}

void encode_place(index_entry& entry, uint32_t camera, int32_t time, uint32_t ms) {
    entry.camera = camera - 1;
    entry.time = time;
    entry.ms = uint16_t(ms % 1000);
}

} // namespace

int index_entry_size(uint32_t type) {
    return type < std::size(types) ? types[type].entry_size : 0;
}

index_info index_decode(uint32_t type, const uint8_t* entry) {
    return types[type].decode(entry);
}

block_facts describe_block(std::span<const uint8_t> header) {
    const uint32_t version = header.size() < sizeof(uint32_t) ? 0 : load<uint32_t>(header.data());
    block_facts facts;
    if ((version == PIC_VERSION || version == PIC_VERSION_BARE) && header.size() >= sizeof(pic_struct)) {
        const auto pic = load<pic_struct>(header.data());
        facts.text_size = pic.start_offset;
        facts.length = pic.size < 0 ? -1 : int64_t(sizeof pic) + pic.start_offset + pic.size;
        facts.kind = pic.vid_format < std::size(formats) ? formats[pic.vid_format].kind : 0;
        facts.has_trailing_text = pic.flags & PIC_TRAILING_TEXT;
    } else if (version == AUDIO_VERSION && header.size() >= sizeof(audio_block_header)) {
        const auto audio = load<audio_block_header>(header.data());
        const bool is_pcm = audio.type == 1 || audio.type == 11 || (audio.type >= 100 && audio.type <= 105);
        facts.length = int64_t(sizeof audio) + audio.data_offset + audio.size;
        facts.kind = is_pcm ? 5 : 4;
    } else if (version == LAYOUT_VERSION && header.size() >= sizeof(layout_header)) {
        facts.length = int64_t(sizeof(layout_header)) + load<layout_header>(header.data()).size;
        facts.kind = 1;
    }
    return facts;
}

uint32_t read_frame_number(std::string_view text) {
    constexpr std::string_view KEY = "FrameNum: ";
    const size_t at = text.find(KEY);
    const std::string_view digits = at == text.npos ? "" : text.substr(at + KEY.size(), 8);
    uint32_t frame = 0;
    if (digits.size() == 8 && digits.find_first_not_of("0123456789") == digits.npos) {
        std::from_chars(digits.data(), digits.data() + 8, frame);
    }
    return frame;
}

index_entry index_encode(std::span<const uint8_t> header, std::string_view text, uint32_t offset) {
    index_entry entry{};
    entry.offset = offset;
    entry.length = uint32_t(describe_block(header).length);
    switch (load<uint32_t>(header.data())) {
    case AUDIO_VERSION: {
        const auto audio = load<audio_block_header>(header.data());
        encode_place(entry, audio.channel, audio.time, audio.ms);
        entry.flags = INDEX_AUDIO;
        break;
    }
    case LAYOUT_VERSION: {
        const auto layout = load<layout_header>(header.data());
        encode_place(entry, layout.number, layout.time, layout.ms);
        entry.flags = INDEX_LAYOUT;
        break;
    }
    default: {
        const auto pic = load<pic_struct>(header.data());
        encode_place(entry, uint32_t(pic.cam), pic.session_time, pic.ms);
        entry.flags = picture_flags(pic);
        entry.utc_offset = int16_t(pic.utc_offset);
        entry.frame = read_frame_number(text);
        read_activity(text, entry.activity);
    }
    }
    return entry;
}
