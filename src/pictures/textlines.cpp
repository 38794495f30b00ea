#include "pictures/textlines.h"

#include "base/format.h"
#include "base/utf8.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t LAST_SEQUENCE = 0x3FFFFFFF;
constexpr std::string_view BEFORE_TEXT = " : ";

} // namespace

void text_lines::set_shape(size_t line_count, size_t line_length, int shown_channel) {
    line_count = std::max<size_t>(line_count, 2); // the current slot is empty once its line is complete
    if (slots.size() != line_count || longest != line_length) {
        slots.resize(line_count);
        longest = line_length;
        clear();
    }
    channel = shown_channel;
}

void text_lines::clear() {
    std::ranges::fill(slots, "");
    current = 0;
}

std::string text_lines::prefix() const {
    return strprintf("Text: %u", sequence) + (channel < 0 ? "" : strprintf(":%d", channel)) +
           std::string(BEFORE_TEXT);
}

void text_lines::add(std::string_view text) {
    while (text.size() > 1 && (text[0] == '\r' || text[0] == '\n')) {
        text.remove_prefix(1);
    }
    std::string& line = slots[current];
    if (line.empty()) {
        line = prefix();
    } else {
        line.pop_back();
    }
    const size_t used = line.size() - line.find(BEFORE_TEXT) - BEFORE_TEXT.size();
    const size_t room = longest - std::min(used, longest);
    const bool is_complete = text.ends_with('\n') || text.size() > room;
    line += utf8_cut(text.substr(0, std::min(text.find('\n'), text.size())), room);
    line += '\n';
    if (!std::exchange(fresh, true)) {
        new_lines = 0;
        first_new = sequence;
    }
    if (is_complete) {
        ++new_lines;
        current = (current + 1) % slots.size();
        sequence = sequence == LAST_SEQUENCE ? 0 : sequence + 1;
        slots[current].clear();
    }
}

std::string text_lines::text(bool with_hint, bool& is_new) {
    is_new = with_hint && fresh;
    std::string all = is_new ? strprintf("Texthint: %u %u\n", first_new, new_lines) : "";
    fresh = fresh && !with_hint;
    for (size_t i = 0; i < slots.size(); ++i) {
        all += slots[(current + i) % slots.size()];
    }
    return all;
}
