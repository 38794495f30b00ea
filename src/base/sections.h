#pragma once

// The settings files that people write: "[section]" lines, below each its lines of "key=value". A line that
// begins with "#" is a comment, and white space at both ends of a line, a name, a key or a value doesn't
// count.

#include <string>
#include <string_view>
#include <vector>

struct section_line {
    std::string text; // the whole line, for what is no key with a value
    std::string key;  // empty without "="
    std::string value;

    // Most files' keys need only contain the name that is looked for.
    bool has(std::string_view name) const { return key.find(name) != std::string::npos; }
};

struct text_section {
    std::string name;
    std::vector<section_line> lines;
};

// In the file's order, names that come again included. Lines before the first section make one without a
// name. To read a file: read_section_file() in fs/wholefile.h.
std::vector<text_section> read_sections(std::string_view text);
