#pragma once

// The first stage: directives, macros and comments are gone from the text, which says before each line where
// it came from, as "/*FILE:LINE*/".

#include "script/qnc/faults.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <vector>

struct preprocessed_script {
    std::string text;
    std::vector<std::string> files; // their names; the first is the script itself
    std::string error_text;         // of an #error directive
};

// Gives a file's text, or nothing when there is none. The name is quoted, or stood between < and >.
using include_reader = std::function<std::optional<std::string>(std::string& name, bool in_quotes)>;

// How long a script may be without its directives, and what its macros may write
inline constexpr size_t LONGEST_SCRIPT = 2 << 20;

// Throws script_fault; what is there by then stays in the result.
void preprocess(preprocessed_script& result, const std::string& name, const std::string& text,
                const include_reader& read);
