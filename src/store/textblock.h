#pragma once

// A block of text lines, as it is stored beside the pictures of a partition: a header, the time and channel
// of each line, and the texts.

#include "base/mask64.h"

#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <vector>

struct text_header {
    uint32_t lines = 0;
    int32_t utc_offset = 0; // seconds, when the block was begun
    uint32_t text_size = 0;
    int32_t time = 0; // of the last line
    uint32_t ms = 0;
    uint32_t version = 0xABCDEF01; // readers take any last byte
};
static_assert(sizeof(text_header) == 24);

struct text_entry {
    uint32_t offset = 0; // of the text among the texts
    int32_t time = 0;    // since 1970 UTC
    uint16_t ms = 0;
    uint16_t channel = 0;
    uint16_t length = 0;
    uint16_t reserved = 0;
};
static_assert(sizeof(text_entry) == 16);

class text_block { // that grows
  public:
    void add(text_entry line, std::string_view text); // says itself where the text lies
    void add(const text_block& later);
    void remove_first(size_t lines);

    size_t lines() const { return entries.size(); }
    size_t size() const; // of what bytes() gives
    size_t size_of(int channel) const;
    std::string bytes() const; // empty without a line

    size_t texts_size() const { return texts.size(); }
    text_header header() const;
    std::string_view entries_from(size_t line) const;
    std::string_view texts_from(size_t line) const;

    // As the two parts were stored, whatever they are now. False, and empty, when they don't fit together.
    bool restore(std::string_view index, std::string_view texts);

    int32_t utc_offset = 0;

  private:
    std::vector<text_entry> entries;
    std::string texts;
    std::map<int, size_t> sizes; // by channel
};

enum text_search_result : int {
    TEXT_STORE_OFF = -1,
    TEXT_BAD_BLOCK = 0, // or a record that it hasn't
    TEXT_NOT_FOUND = 1,
    TEXT_FOUND = 2,
    TEXT_PAST_RANGE = 255,
};

struct text_search {
    int32_t from = 0;
    int32_t to = std::numeric_limits<int32_t>::max();
    std::string_view pattern = "*"; // of pictures/textmatch.h
    int step = 1;
};

struct found_text {
    int channel;
    int32_t time;
    int utc_offset;
    std::string_view line; // within the block
};

// Looks from this record on, in the direction of the step; LAST_TEXT begins at the last one. The record is
// then the one looked at last. The block may be damaged in any way.
inline constexpr int LAST_TEXT = -99;
text_search_result text_searchblock(std::string_view block, const text_search& wanted, int& record,
                                    found_text& found);

bool text_block_has_channel(std::string_view block, mask64 channels); // from 1; none: any
