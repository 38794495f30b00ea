#pragma once

#include <regex.h>
#include <string>

// Whether the whole text is what the extended regular expression says.
inline bool matches(const std::string& text, const std::string& pattern) {
    regex_t compiled;
    const std::string whole = "^(" + pattern + ")$";
    const bool found = regcomp(&compiled, whole.c_str(), REG_EXTENDED | REG_NOSUB) == 0 &&
                       regexec(&compiled, text.c_str(), 0, nullptr, 0) == 0;
    regfree(&compiled);
    return found;
}
