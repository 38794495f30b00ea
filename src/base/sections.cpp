#include "base/sections.h"

#include "base/text.h"
#include "base/utf8.h"

namespace {

section_line read_line(std::string_view text) {
    const size_t equals = text.find('=');
    if (equals == text.npos) {
        return {std::string(text), {}, {}};
    }
    return {std::string(text), std::string(str_trimmed(text.substr(0, equals))),
            std::string(str_trimmed(text.substr(equals + 1)))};
}

} // namespace

std::vector<text_section> read_sections(std::string_view text) {
    std::vector<text_section> sections;
    text = text.substr(0, text.find('\0')); // some files are filled up with zeros
    text.remove_prefix(utf8_mark_size(text));
    for (std::string_view line : str_split(text, "\r\n")) {
        line = str_trimmed(line);
        if (line.empty() || line[0] == '#') {
            continue;
        }
        if (line[0] == '[') {
            sections.push_back({std::string(str_trimmed(line.substr(1, line.find(']') - 1))), {}});
            continue;
        }
        if (sections.empty()) {
            sections.emplace_back();
        }
        sections.back().lines.push_back(read_line(line));
    }
    return sections;
}
