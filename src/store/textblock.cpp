#include "store/textblock.h"

#include "base/bytes.h"
#include "hub/config.h"
#include "os/log.h"
#include "pictures/textmatch.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr size_t LONGEST_LINE = 1023;
constexpr int LARGEST_OFFSET = 86400;
constexpr uint32_t VERSION = 0xABCDEF;

const uint8_t* bytes_of(std::string_view text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

template <class T> std::string_view view(const T* first, size_t count) {
    return {reinterpret_cast<const char*>(first), count * sizeof(T)};
}

// The header of a block whose lines and texts lie within it
bool read_header(std::string_view block, text_header& header) {
    if (block.size() < sizeof header) {
        return false;
    }
    header = load<text_header>(bytes_of(block));
    const uint64_t size = sizeof header + uint64_t(header.lines) * sizeof(text_entry) + header.text_size;
    if (header.version >> 8 == VERSION && std::abs(int64_t(header.utc_offset)) <= LARGEST_OFFSET &&
        size <= block.size()) {
        return true;
    }
    log_printf(LOG_DEBUG,
               "ADDTEXT: invalid text block header version=0x%08X utc_offset=%d current_record=%d "
               "data_offset=%d\n",
               header.version, header.utc_offset, header.lines, header.text_size);
    return false;
}

text_entry read_entry(std::string_view block, size_t line) {
    return load<text_entry>(bytes_of(block) + sizeof(text_header) + line * sizeof(text_entry));
}

} // namespace

void text_block::add(text_entry line, std::string_view text) {
    line.offset = uint32_t(texts.size());
    line.length = uint16_t(text.size());
    entries.push_back(line);
    texts += text;
    sizes[line.channel] += sizeof line + line.length;
}

void text_block::add(const text_block& later) {
    for (const text_entry& line : later.entries) {
        add(line, std::string_view(later.texts).substr(line.offset, line.length));
    }
}

void text_block::remove_first(size_t lines) {
    const size_t size = texts.size() - texts_from(lines).size();
    for (size_t i = 0; i < lines; ++i) {
        sizes[entries[i].channel] -= sizeof(text_entry) + entries[i].length;
    }
    entries.erase(entries.begin(), entries.begin() + ptrdiff_t(lines));
    texts.erase(0, size);
    for (text_entry& line : entries) {
        line.offset -= uint32_t(size);
    }
}

size_t text_block::size() const {
    return entries.empty() ? 0 : sizeof(text_header) + entries.size() * sizeof(text_entry) + texts.size();
}

size_t text_block::size_of(int channel) const {
    const auto found = sizes.find(channel);
    return found == sizes.end() ? 0 : found->second;
}

text_header text_block::header() const {
    text_header header = {
        .lines = uint32_t(entries.size()), .utc_offset = utc_offset, .text_size = uint32_t(texts.size())};
    if (!entries.empty()) {
        header.time = entries.back().time;
        header.ms = entries.back().ms;
    }
    return header;
}

std::string_view text_block::entries_from(size_t line) const {
    return view(entries.data() + line, entries.size() - line);
}

std::string_view text_block::texts_from(size_t line) const {
    return std::string_view(texts).substr(line < entries.size() ? entries[line].offset : texts.size());
}

std::string text_block::bytes() const {
    if (entries.empty()) {
        return "";
    }
    const text_header start = header();
    std::string all;
    all.reserve(size());
    return all.append(view(&start, 1)).append(entries_from(0)).append(texts);
}

bool text_block::restore(std::string_view index, std::string_view stored_texts) {
    *this = {};
    text_header header;
    if (index.size() < sizeof header ||
        !read_header(std::string(index) + std::string(stored_texts), header) ||
        sizeof header + header.lines * sizeof(text_entry) > index.size()) {
        return false;
    }
    utc_offset = header.utc_offset;
    for (size_t i = 0; i < header.lines; ++i) {
        const text_entry line = read_entry(index, i);
        if (line.offset != texts.size() || line.offset + line.length > stored_texts.size()) {
            *this = {};
            return false;
        }
        add(line, stored_texts.substr(line.offset, line.length));
    }
    return true;
}

text_search_result text_searchblock(std::string_view block, const text_search& wanted, int& record,
                                    found_text& found) {
    if (!config.text_search) {
        return TEXT_STORE_OFF;
    }
    text_header header;
    if (!read_header(block, header)) {
        return TEXT_BAD_BLOCK;
    }
    int next = record == LAST_TEXT ? int(header.lines) - 1 : record;
    if (next < 0 || uint32_t(next) >= header.lines) {
        return TEXT_BAD_BLOCK;
    }
    const std::string_view texts =
        block.substr(sizeof header + header.lines * sizeof(text_entry), header.text_size);
    for (; wanted.step != 0 && next >= 0 && uint32_t(next) < header.lines; next += wanted.step) {
        record = next;
        const text_entry line = read_entry(block, size_t(next));
        if (wanted.step > 0 ? line.time > wanted.to : line.time < wanted.from) {
            return TEXT_PAST_RANGE;
        }
        if (line.time < wanted.from || line.time > wanted.to || line.offset > texts.size() ||
            line.length > texts.size() - line.offset) {
            continue;
        }
        std::string_view text = texts.substr(line.offset, std::min<size_t>(line.length, LONGEST_LINE));
        text = text.substr(0, text.find('\0'));
        if (text_wildcard_match(text, wanted.pattern) != text.npos) {
            found = {line.channel, line.time, header.utc_offset, text};
            return TEXT_FOUND;
        }
    }
    return TEXT_NOT_FOUND;
}

bool text_block_has_channel(std::string_view block, mask64 channels) {
    text_header header;
    if (!read_header(block, header)) {
        return false;
    }
    for (size_t i = 0; i < header.lines; ++i) {
        if (channels.empty() || channels.has(camera_number::at(read_entry(block, i).channel))) {
            return true;
        }
    }
    return false;
}
