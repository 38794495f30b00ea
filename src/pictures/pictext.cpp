#include "pictures/pictext.h"

#include "base/bytes.h"
#include "base/format.h"
#include "base/text.h"
#include "board/media/jpegtables.h"
#include "sysvars/statusline.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <vector>

namespace {

using namespace std::string_view_literals;

constexpr size_t LONGEST_VALUE = 79;
constexpr size_t MOST_ADDED = 32768; // a JPEG comment holds twice as much

std::mutex callbacks_lock;
std::vector<pic_text_callback>& callbacks = *new std::vector<pic_text_callback>;

// Dots for each centimetre: of a single field only every other line is there.
constexpr std::string_view START = "\xFF\xD8\xFF\xE0\x00\x10JFIF\x00\x01\x02\x02\x00\x32\x00\x32\x00\x00"sv;
constexpr std::string_view FIELD = "\xFF\xD8\xFF\xE0\x00\x10JFIF\x00\x01\x02\x02\x00\x32\x00\x19\x00\x00"sv;
static_assert(START.size() == FIELD.size());
constexpr std::string_view COMMENT = "\xFF\xFE"sv;
constexpr std::string_view SCAN = "\xFF\xDA\x00\x0C\x03\x01\x00\x02\x11\x03\x11\x00\x3F\x00"sv;
constexpr std::string_view END = "\xFF\xD9"sv;

std::string line(const char* format, auto... values) {
    char text[400];
    const int length = std::snprintf(text, sizeof text, format, values...);
    return std::string(text, std::clamp(length, 0, int(sizeof text) - 1)) + "\r\n";
}

std::string start_of(const pic_struct& pic) {
    constexpr int LINES_OF_A_FIELD = 288;
    return std::string(pic.height <= LINES_OF_A_FIELD && pic.width > 2 * pic.height ? FIELD : START);
}

std::string_view field(const char* text, size_t size) {
    return {text, strnlen(text, size)};
}

std::string time_lines(int32_t time) {
    const std::chrono::sys_seconds moment{std::chrono::seconds(time)};
    const auto day = std::chrono::floor<std::chrono::days>(moment);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(moment - day);
    return line("Date: %02u/%02u/%04d", unsigned(date.day()), unsigned(date.month()), int(date.year())) +
           line("Time: %02d:%02d:%02d", int(clock.hours().count()), int(clock.minutes().count()),
                int(clock.seconds().count()));
}

void add_word(std::string& to, size_t value) { // big-endian
    to += char(value >> 8);
    to += char(value);
}

std::string comment_segment(std::string_view text) {
    std::string segment(COMMENT);
    add_word(segment, text.size() + 2);
    return segment.append(text);
}

std::string quantisation_segment(char number, const std::array<uint8_t, 64>& table) {
    std::string segment("\xFF\xDB\x00\x43"sv);
    segment += number;
    return segment.append(reinterpret_cast<const char*>(table.data()), table.size());
}

std::string frame_segment(const pic_struct& pic) {
    std::string segment("\xFF\xC0\x00\x11\x08"sv);
    add_word(segment, pic.height);
    add_word(segment, pic.width);
    segment += "\x03\x01"sv;
    segment += pic.vid_format == PIC_MODE_JPEG_411 ? '\x22' : '\x21';
    return segment.append("\x00\x02\x11\x01\x03\x11\x01"sv);
}

// The value behind a key, up to the end of its line; nothing when the key isn't there
// Only a line begins with a key: what a till says may hold the same words.
std::string find_value(std::string_view text, std::string_view key) {
    size_t at = text.find(key);
    while (at != text.npos && at > 0 && text[at - 1] != '\n') {
        at = text.find(key, at + 1);
    }
    if (at == text.npos) {
        return {};
    }
    text.remove_prefix(at + key.size());
    return std::string(text.substr(0, std::min(text.find_first_of("\r\n\0"sv), LONGEST_VALUE)));
}

int32_t parse_time(std::string_view text) {
    int day = 0, month = 0, year = 0, hours = 0, minutes = 0, seconds = 0;
    std::sscanf(find_value(text, "Date: ").c_str(), "%d/%d/%d", &day, &month, &year);
    std::sscanf(find_value(text, "Time: ").c_str(), "%d:%d:%d", &hours, &minutes, &seconds);
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(unsigned(month)),
                                           std::chrono::day(unsigned(day))};
    if (year < 1903 || year > 2037 || !date.ok()) {
        return -1;
    }
    const auto days = std::chrono::sys_days(date).time_since_epoch().count();
    return int32_t(days * 86400 + hours * int64_t(3600) + minutes * int64_t(60) + seconds);
}

template <size_t SIZE> void store(char (&field)[SIZE], const std::string& value) {
    str_ncopy(field, value.c_str(), SIZE - 1);
}

} // namespace

std::string_view pic_header_text(const pic_struct* pic) {
    return {reinterpret_cast<const char*>(pic + 1), pic->start_offset};
}

std::string build_text_header(const pic_struct& pic, std::string_view header_text) {
    const std::string_view alarm = field(pic.alarm_text, sizeof pic.alarm_text);
    const std::string_view title = field(pic.title, sizeof pic.title);
    const std::string_view locale = field(pic.locale, sizeof pic.locale);
    std::string text = line("Version: 00.02") + line("Number: %d", pic.cam) +
                       line("Name: %.*s", int(title.size()), title.data());
    if (!alarm.empty()) {
        text += line("Alarm-text: %.*s", int(alarm.size()), alarm.data());
    }
    if (pic.alarms) {
        text += line("Active-alarms: %08X", pic.alarms);
    }
    if (pic.detectors) {
        text += line("Active-detectors: %08X", pic.detectors);
    }
    if (const std::string message = img_status_msg.get(); !message.empty()) {
        text += line("Comments: %s", message.c_str());
    }
    text += time_lines(pic.session_time) + line("MSec: %u", pic.ms % 1000) +
            line("Locale: %.*s", int(locale.size()), locale.data()) + line("UTCoffset: %d", pic.utc_offset);
    return text.append(header_text.substr(0, header_text.find('\0')));
}

std::string build_pic_text_header(const pic_struct& pic, std::string_view header_text) {
    std::string text = build_text_header(pic, header_text);
    const size_t end = START.size() + COMMENT.size() + 2 + text.size();
    text.append((5 - end % 4) % 4, ' '); // what follows lies one byte behind a multiple of four
    const jpeg_quantisation& tables = jpeg_quantisation_for(pic.factor);
    return start_of(pic) + comment_segment(text) + quantisation_segment(0, tables.luminance) +
           quantisation_segment(1, tables.chrominance) + frame_segment(pic) + jpeg_huffman_segments() +
           std::string(SCAN);
}

namespace {

// Where the lines go into a file that came with its own headers: behind the mark that it begins with. At its
// start when it has them.
size_t place_for_lines(std::string_view jpeg) {
    const bool marked = jpeg.size() > 6 && jpeg.substr(2).starts_with("\xFF\xE0"sv);
    const size_t place = marked ? 4 + (size_t(uint8_t(jpeg[4])) << 8 | uint8_t(jpeg[5])) : 2;
    const bool has_lines = place + 4 < jpeg.size() && jpeg.substr(place).starts_with(COMMENT) &&
                           jpeg.substr(place + 4).starts_with("Version:");
    return has_lines || place > jpeg.size() ? 0 : place;
}

} // namespace

std::string build_jfif_lead(const pic_struct& pic, std::string_view header_text, std::string_view& data) {
    if (!data.starts_with("\xFF\xD8"sv)) {
        return build_pic_text_header(pic, header_text);
    }
    const size_t place = place_for_lines(data);
    std::string lead(data.substr(0, place));
    data.remove_prefix(place);
    return place > 0 ? lead + comment_segment(build_text_header(pic, header_text)) : lead;
}

std::string build_jfif_image(const pic_struct& pic, std::string_view header_text,
                             std::span<const uint8_t> data) {
    std::string_view rest(reinterpret_cast<const char*>(data.data()), data.size());
    std::string image = build_jfif_lead(pic, header_text, rest);
    image += rest;
    return rest.ends_with(END) ? image : image.append(END);
}

std::string build_text_only_jpeg(const pic_struct& pic, std::string_view header_text) {
    return start_of(pic) + comment_segment(build_text_header(pic, header_text)) +
           std::string("\xFF\xDA\x00\x02"sv) + std::string(END);
}

void add_pic_text_callback(pic_text_callback callback) {
    std::lock_guard guard(callbacks_lock);
    callbacks.push_back(std::move(callback));
}

picture_addition additional_picture_text(camera_number camera) {
    std::vector<pic_text_callback> called;
    {
        std::lock_guard guard(callbacks_lock);
        called = callbacks;
    }
    picture_addition all;
    for (const pic_text_callback& callback : called) {
        const picture_addition one = callback(camera);
        if (all.text.size() + one.text.size() <= MOST_ADDED) {
            all.text += one.text;
            all.flags |= one.flags;
        }
    }
    return all;
}

std::string rebuild_jpeg_text_header(std::span<const uint8_t> jpeg, const export_text& text) {
    const std::string_view bytes(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
    if (!bytes.starts_with("\xFF\xD8"sv)) {
        return {};
    }
    std::string image(bytes.substr(0, 2));
    bool written = false;
    for (size_t at = 2; at + 4 <= bytes.size() && jpeg[at] == 0xFF;) {
        const uint8_t marker = jpeg[at + 1];
        const size_t size = 2 + load_be<uint16_t>(&jpeg[at + 2]);
        if (marker == 0xDB && !written) {
            image += comment_segment(
                line("Version: 00.02") + line("Number: %d", text.cam) + line("Name: %s", text.name.c_str()) +
                time_lines(text.time) + line("Locale: %s", text.locale.c_str()) +
                line("UTCoffset: %d", text.utc_offset) + line("FrameNum: %u", text.frame_number) + text.more);
            written = true;
        }
        if (marker == 0xDA) {
            const size_t end = bytes.rfind(END);
            if (!written || end == bytes.npos || end < at) {
                return {};
            }
            return image.append(bytes.substr(at, end + 2 - at));
        }
        if (marker != 0xFE) {
            image += bytes.substr(at, size);
        }
        at += size;
    }
    return {};
}

void parse_pic_text_header(std::string_view text, pic_struct& pic, std::string* site_id) {
    const auto number = [text](std::string_view key, int base) {
        return std::strtoul(find_value(text, key).c_str(), nullptr, base);
    };
    store(pic.title, find_value(text, "Name: "));
    store(pic.alarm_text, find_value(text, "Alarm-text: "));
    store(pic.locale, find_value(text, "Locale: "));
    pic.cam = int32_t(number("Number: ", 10));
    pic.session_time = parse_time(text);
    pic.ms = uint32_t(number("MSec: ", 10));
    pic.factor = int32_t(number("Q-Factor: ", 10));
    pic.alarms = uint32_t(number("Active-alarms: ", 16));
    pic.detectors = uint32_t(number("Active-detectors: ", 16));
    pic.utc_offset = int32_t(std::atoi(find_value(text, "UTCoffset: ").c_str()));
    if (site_id) {
        *site_id = find_value(text, "Site-Id: ").substr(0, 32);
    }
}
