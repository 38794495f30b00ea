/*
 * Formats debug lines with xvformat() into a string and writes each to stderr in one piece.
 */
#include "platform/log.h"

#include "platform/format.h"

#include <cstdio>
#include <string>

namespace {

constexpr int MESSAGE_LIMIT = 192;

void append(char character, void* text) {
    *static_cast<std::string*>(text) += character;
}

} // namespace

int log_printf(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = log_vprintf(level, format, arguments);
    va_end(arguments);
    return length;
}

// The level is ignored, so lines of each level come out. The result is the formatted length,
// whatever fwrite() managed.
int log_vprintf(int, const char* format, va_list arguments) {
    std::string line;
    xvformat(format, append, &line, arguments, MESSAGE_LIMIT);
    std::fwrite(line.data(), 1, line.size(), stderr);
    return int(line.size());
}
