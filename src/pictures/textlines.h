#pragma once

// The last lines of a text channel, as pictures of its camera show them:
//
//     Text: 12 : COFFEE 2.40
//
// Text that came without a line end is an open line: what follows continues it.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class text_lines {
  public:
    // Clears the lines when something changes. With a channel, each line tells that number too.
    void set_shape(size_t line_count, size_t line_length, int shown_channel = -1);

    void add(std::string_view text);
    void clear();

    // All lines. With a hint, the first one names those that came since the last picture, and is_new tells
    // whether there were any; they count as shown then.
    std::string text(bool with_hint, bool& is_new);

  private:
    std::string prefix() const;

    std::vector<std::string> slots = std::vector<std::string>(2);
    size_t current = 0;
    size_t longest = 80;
    int channel = -1;
    uint32_t sequence = 0; // the number of the next line
    bool fresh = false;
    uint32_t first_new = 0;
    uint32_t new_lines = 0;
};
