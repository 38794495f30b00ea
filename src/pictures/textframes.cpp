#include "pictures/textframes.h"

#include "os/log.h"

#include <algorithm>
#include <numeric>
#include <string_view>

namespace {

constexpr std::string_view SYNC = "\xFF\x14\x40";
constexpr size_t LENGTH = 3, CHANNEL = 5, ALARM = 6, TEXT = 7;
constexpr size_t SHORTEST = 2, LONGEST = 502;

bool is_printable(char c) {
    return (c >= ' ' && c <= '~') || c == '\n';
}

size_t length_of(std::string_view frame) {
    return uint8_t(frame[LENGTH]) | size_t(uint8_t(frame[LENGTH + 1])) << 8;
}

void report_checksum(std::string_view text, uint8_t calculated, uint8_t actual) {
    const size_t end = size_t(std::ranges::find_if_not(text, is_printable) - text.begin());
    if (end == 0) {
        log_printf(LOG_DEBUG,
                   "ADDTEXT: Faulty checksum at end of unprintable message, calc val=%x, act val=%x\n",
                   calculated, actual);
        return;
    }
    log_printf(LOG_DEBUG, "ADDTEXT: Faulty checksum at end of%s message >%s<, calc val=%x, act val=%x\n",
               end < text.size() ? " incomplete" : "", std::string(text.substr(0, end)).c_str(), calculated,
               actual);
}

} // namespace

bool text_frames::take(uint8_t byte, text_frame& frame) {
    gathered += char(byte);
    const size_t size = gathered.size();
    if (size <= SYNC.size()) {
        if (!SYNC.starts_with(gathered)) {
            gathered = char(byte) == SYNC[0] ? SYNC.substr(0, 1) : "";
        }
        return false;
    }
    if (size < CHANNEL) {
        return false;
    }
    const size_t length = length_of(gathered);
    if (length < SHORTEST || length > LONGEST) {
        gathered.clear();
        return false;
    }
    if (size < CHANNEL + length + 1) {
        return false;
    }
    const bool sound = finish(frame);
    gathered.clear();
    return sound;
}

bool text_frames::finish(text_frame& frame) {
    const uint8_t actual = uint8_t(gathered.back());
    gathered.pop_back();
    const uint8_t calculated = std::accumulate(gathered.begin(), gathered.end(), uint8_t(0),
                                               [](uint8_t sum, char c) { return uint8_t(sum ^ uint8_t(c)); });
    frame = {uint8_t(gathered[CHANNEL]), gathered[ALARM] != 0, gathered.substr(TEXT)};
    if (calculated != actual) {
        report_checksum(frame.text, calculated, actual);
        return false;
    }
    std::ranges::replace(frame.text, '\0', '\n');
    const bool sound = !frame.text.empty() && std::ranges::all_of(frame.text, is_printable);
    frame.text += '\n';
    return sound;
}
