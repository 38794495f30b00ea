#include "pictures/packets.h"

#include "base/bytes.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "net/response.h"
#include "net/url.h"
#include "pictures/pictext.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace {

constexpr size_t LARGEST = 8 << 20; // of an item
constexpr size_t SEPARATOR_SIZE = 6;
constexpr size_t LONGEST_LINE = 1024;
constexpr int MOST_LINES = 100; // of a head
constexpr uint32_t MPEG4_PICTURE = 0x1B6;
constexpr uint32_t H264_KEY_PICTURE = 5; // the highest unit that has picture data
constexpr packet_type WITHOUT_HEADER[] = {PACKET_JPEG,   PACKET_ADPCM, PACKET_PCM, PACKET_SOUND,
                                          PACKET_LAYOUT, PACKET_TEXT,  PACKET_XML, PACKET_UNKNOWN};

bool is_jpeg(const pic_struct& header) {
    return vid_format_to_comp_type(header.vid_format) == 0;
}

std::string packet_head(packet_type type, size_t length) {
    uint8_t head[SEPARATOR_SIZE] = {type};
    store_be(head + 2, uint32_t(length));
    return {reinterpret_cast<const char*>(head), sizeof head};
}

template <class HEADER> std::string sound_behind(const HEADER& header, const audio_block& block) {
    return std::string(reinterpret_cast<const char*>(&header), sizeof header)
        .append(reinterpret_cast<const char*>(block.data.data()), block.data.size());
}

std::string sound_with_header(const audio_block& block) {
    audio_block_header header = block.header;
    audio_header_hton(&header);
    return sound_behind(header, block);
}

// H.264 from here has start codes of four bytes, MPEG-4 always those of three.
vid_format video_format(std::span<const uint8_t> data) {
    const bool is_h264 = data.size() > 4 && load_be<uint32_t>(data.data()) == 1;
    for (size_t at = 0; at + 4 < data.size(); ++at) {
        const auto code = load_be<uint32_t>(&data[at]);
        const uint32_t unit = code & 0x1F;
        if (!is_h264 && code == MPEG4_PICTURE) {
            return data[at + 4] >> 6 == 0 ? PIC_MODE_MP4_I : PIC_MODE_MP4_P;
        }
        if (is_h264 && code >> 8 == 1 && unit >= 1 && unit <= H264_KEY_PICTURE) {
            return unit == H264_KEY_PICTURE ? PIC_MODE_H264_I : PIC_MODE_H264_P;
        }
    }
    return is_h264 ? PIC_MODE_H264_P : PIC_MODE_MP4_P;
}

// A picture that came without our header gets one from what is known of it.
void make_picture(received_item& item, std::string_view lines) {
    item.type = PACKET_PICTURE;
    parse_pic_text_header(lines, item.header, nullptr);
    item.header.version = PIC_VERSION;
    item.header.vid_format = video_format(item.data);
    item.header.frame_width = item.header.width;
    item.header.frame_height = item.header.height;
    const size_t last = lines.find("UTCoffset:"); // of the lines that stand in the header itself
    const size_t end = lines.find('\n', std::min(last, lines.size()));
    item.text = lines.substr(end == lines.npos ? lines.size() : end + 1);
    item.header.start_offset = uint32_t(item.text.size());
    item.header.size = int32_t(item.data.size());
}

void read_header(received_item& item) {
    pic_struct& header = item.header;
    const size_t size = item.data.size();
    if (size >= sizeof header) {
        std::memcpy(&header, item.data.data(), sizeof header);
        pic_header_ntoh(&header);
    }
    if (header.version != PIC_VERSION || header.start_offset > size - sizeof header || header.size < 0 ||
        size_t(header.size) != size - sizeof header - header.start_offset) {
        header = {};
        item.data.clear();
        return;
    }
    const auto text = item.data.begin() + sizeof header;
    item.text.assign(text, text + header.start_offset);
    item.data.erase(item.data.begin(), text + header.start_offset);
}

// What stands behind "KEY=", quoted or not
std::string parameter(std::string_view text, std::string_view key) {
    const size_t at = str_copy_lower(text).find(key);
    if (at == std::string::npos) {
        return "";
    }
    std::string value(str_trimmed(text.substr(at + key.size())));
    value.resize(std::min(value.find(';'), value.size()));
    str_strip_set(value, "\" ");
    return value;
}

} // namespace

std::string packets_head() {
    http_header header;
    header.content_type = "video/kwvbinary";
    return http_header_text(header);
}

std::string packet(packet_type type, std::string_view content) {
    return packet_head(type, content.size()).append(content);
}

std::string picture_packet_lead(const pic_struct& picture, std::string_view text, std::string_view& data,
                                bool bare) {
    if (bare && !is_jpeg(picture)) {
        return packet_head(PACKET_VIDEO, data.size());
    }
    if (bare) {
        const std::string lead = build_jfif_lead(picture, text, data);
        return packet_head(PACKET_JPEG, lead.size() + data.size()) + lead;
    }
    pic_struct header = picture;
    header.start_offset = uint32_t(text.size());
    header.size = int32_t(data.size());
    pic_header_hton(&header);
    return packet_head(PACKET_PICTURE, sizeof header + text.size() + data.size())
        .append(reinterpret_cast<const char*>(&header), sizeof header)
        .append(text);
}

std::string picture_part_lead(const pic_struct& header, std::string_view text, std::string_view& data) {
    if (is_jpeg(header)) {
        const std::string lead = build_jfif_lead(header, text, data);
        return http_push_part("image/jpeg", int64_t(lead.size() + data.size())) + lead;
    }
    const std::string lines = build_text_header(header, text);
    const char* kind = vid_format_to_comp_type(header.vid_format) == 4 ? "video/h264" : "image/zqmp4";
    return http_push_part("text/plain", int64_t(lines.size())) + lines +
           http_push_part(strprintf("%s; xres=%d; yres=%d", kind, header.width, header.height),
                          int64_t(data.size()));
}

std::string sound_packet(const audio_block& block, bool bare) {
    if (bare) {
        audio_short_header header = {uint32_t(block.header.time), uint16_t(block.header.ms),
                                     uint16_t(block.header.type)};
        audio_short_header_hton(&header);
        return packet(PACKET_SOUND, sound_behind(header, block));
    }
    return packet(audio_type_is_pcm16(block.header.type) ? PACKET_PCM : PACKET_ADPCM,
                  sound_with_header(block));
}

std::string sound_part(const audio_block& block) {
    const std::string sound = sound_with_header(block);
    return http_push_part("audio/adpcm", int64_t(sound.size())) + sound;
}

std::string picture_document(const pic_struct& header) {
    return "<infoList><info><timeStamp>" + utc_time_text(header.session_time, "%Y-%-m-%-dT%-H:%-M:%-S.") +
           std::to_string(header.ms % 1000) + "Z</timeStamp><cameraList><camera><id>" +
           std::to_string(header.cam) + "</id></camera></cameraList></info></infoList>";
}

bool read_packet(const exact_read& read, received_item& item) {
    uint8_t separator[SEPARATOR_SIZE];
    if (!read(separator, sizeof separator)) {
        return false;
    }
    const size_t size = load_be<uint32_t>(separator + 2);
    if (size > LARGEST) {
        return false;
    }
    item = {};
    item.type = packet_type(std::min<uint8_t>(separator[0], PACKET_UNKNOWN));
    item.data.resize(size);
    if (size > 0 && !read(item.data.data(), size)) {
        return false;
    }
    if (item.type == PACKET_VIDEO) {
        make_picture(item, "");
    } else if (std::ranges::find(WITHOUT_HEADER, item.type) == std::end(WITHOUT_HEADER)) {
        item.type = PACKET_PICTURE; // some units give them other numbers
        read_header(item);
    }
    return true;
}

bool received_answer::read_head() {
    if (!read_lines(own)) {
        return false;
    }
    in_packets = own.type == "video/kwvbinary";
    return true;
}

// Lines up to an empty one. What stands before the first header, such as a boundary, is passed over.
bool received_answer::read_lines(head& found) {
    bool any = false;
    char buffer[LONGEST_LINE];
    for (int count = 0; count < MOST_LINES; ++count) {
        const ssize_t size = url_recv_until(url, buffer, '\n', sizeof buffer);
        if (size <= 0) {
            return false;
        }
        const std::string_view line = str_trimmed({buffer, size_t(size)});
        const size_t colon = line.find(':');
        if (line.empty() && any) {
            return true;
        }
        if (colon == line.npos || line.starts_with("--")) {
            continue;
        }
        any = true;
        const std::string_view key = str_trimmed(line.substr(0, colon));
        const std::string_view value = str_trimmed(line.substr(colon + 1));
        if (equal_without_case(key, "Content-type")) {
            found.type = str_copy_lower(str_trimmed(value.substr(0, value.find(';'))));
            found.boundary = parameter(value, "boundary=");
            found.width = leading_number<uint16_t>(parameter(value, "xres=")).value_or(0);
            found.height = leading_number<uint16_t>(parameter(value, "yres=")).value_or(0);
        } else if (equal_without_case(key, "Content-length") || equal_without_case(key, "DataLen")) {
            found.length = leading_number<uint32_t>(value).value_or(-1);
        }
    }
    return false;
}

bool received_answer::read_next(received_item& item) {
    if (in_packets) {
        return read_packet(
            [this](void* buffer, size_t size) { return url_read(url, buffer, size) == ssize_t(size); }, item);
    }
    item = {};
    return !own.boundary.empty() ? read_part(item)
           : own.length >= 0     ? read_exactly(item.data, size_t(own.length))
                                 : read_rest(item.data);
}

bool received_answer::read_exactly(std::vector<uint8_t>& data, size_t size) {
    if (size > LARGEST) {
        return false;
    }
    data.resize(size);
    return size == 0 || url_read(url, data.data(), size) == ssize_t(size);
}

bool received_answer::read_rest(std::vector<uint8_t>& data) {
    for (;;) {
        const size_t before = data.size();
        data.resize(std::min(before + (64 << 10), LARGEST));
        const ssize_t got = before < LARGEST ? url_read(url, data.data() + before, data.size() - before) : -1;
        if (got <= 0 || before + size_t(got) < data.size()) {
            data.resize(before + size_t(std::max<ssize_t>(got, 0)));
            return !data.empty() && data.size() < LARGEST;
        }
    }
}

// Some servers name the boundary with the lines that stand in front of it.
bool received_answer::read_up_to_boundary(std::vector<uint8_t>& data) {
    const std::string boundary = own.boundary.starts_with("--") ? own.boundary : "--" + own.boundary;
    if (!room) {
        room = std::make_unique_for_overwrite<char[]>(LARGEST);
    }
    const ssize_t size = url_recv_until_string(url, room.get(), LARGEST, boundary);
    if (size < ssize_t(boundary.size())) {
        return false;
    }
    data.assign(room.get(), room.get() + size - boundary.size());
    return true;
}

bool received_answer::read_part(received_item& item) {
    head part;
    if (!read_lines(part) ||
        !(part.length >= 0 ? read_exactly(item.data, size_t(part.length)) : read_up_to_boundary(item.data))) {
        return false;
    }
    if (part.type == "text/plain") {
        take_lines(item);
    } else if (part.type == "image/zqmp4" || part.type == "video/h264") {
        item.header.width = part.width;
        item.header.height = part.height;
        take_video(item);
    } else if (part.type == "text/xml") {
        item.type = PACKET_XML;
    } else if (part.type == "audio/adpcm") {
        item.type = PACKET_ADPCM;
    } else if (part.type == "data/layout") {
        item.type = PACKET_LAYOUT;
    }
    return true; // cameras give their pictures all sorts of types
}

// Video has its lines in a part of their own. Most units send them first, some behind it.
void received_answer::take_lines(received_item& item) {
    lines.assign(item.data.begin(), item.data.end());
    item.type = PACKET_TEXT;
    if (!video.data.empty()) {
        item = std::exchange(video, {});
        make_picture(item, std::exchange(lines, ""));
    }
}

void received_answer::take_video(received_item& item) {
    if (lines.empty()) {
        std::swap(item, video);
    }
    item.type = PACKET_TEXT;
    if (!item.data.empty()) {
        make_picture(item, std::exchange(lines, ""));
    }
}
