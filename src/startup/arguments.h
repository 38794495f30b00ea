#pragma once

#include "board/options.h"

#include <span>
#include <string>

// Fills the options from the command line. Returns an empty text, or one sentence that says what to do.
std::string parse_arguments(std::span<const char* const> arguments, board_options& out);

extern const char* const usage_text;
