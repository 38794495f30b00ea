#include "commands/vt100.h"

#include "commands/console.h"
#include "os/os.h"

#include <cstdarg>
#include <vector>

namespace {

constexpr size_t LINE_WIDTH = 76;
constexpr int BACKSPACE = 8;
constexpr int DELETE = 127;
constexpr int ESCAPE = 27;
constexpr int KEY_ONE = 0xF9;
constexpr int KEY_TWO = 0xF8;

struct attribute {
    uint32_t flag;
    const char* sequence;
};

constexpr attribute attributes[] = {
    {VT100_BOLD, "\033[1m"},  {VT100_DIM, "\033[2m"},     {VT100_UNDERLINE, "\033[4m"},
    {VT100_BLINK, "\033[5m"}, {VT100_REVERSE, "\033[7m"}, {VT100_HIDDEN, "\033[8m"},
};

std::string attribute_text(uint32_t flags) {
    std::string text;
    for (const attribute& row : attributes) {
        text += flags & row.flag ? row.sequence : "";
    }
    return text;
}

// A terminal's arrow keys come as three characters.
int next_key() {
    const int character = tn_cmd_getc();
    if (character != ESCAPE || tn_cmd_getc() != '[') {
        return character == ESCAPE ? 0 : character;
    }
    const int arrow = tn_cmd_getc();
    return arrow == 'A' ? KEY_ONE : arrow == 'B' ? KEY_TWO : arrow < 0 ? -1 : 0;
}

void put(const std::string& text) {
    std::fwrite(text.data(), 1, text.size(), OS_THREAD_STDOUT_GET());
}

} // namespace

void vt100_set_attributes(uint32_t flags) {
    if (flags == 0) {
        put("\033[0m");
        return;
    }
    std::string text = attribute_text(flags);
    text += flags & (VT100_DOUBLE_WIDTH | VT100_DOUBLE_HEIGHT) ? "\033#6" : "";
    text += flags & VT100_SINGLE_WIDTH ? "\033#5" : "";
    put(text);
}

void vt100_cursor(int column, int row) {
    console_printf("\033[%d;%dH", int16_t(row), int16_t(column));
}

int vt100_printf(uint32_t flags, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* formatted = nullptr;
    const int length = vasprintf(&formatted, format, arguments);
    va_end(arguments);
    if (length < 0) {
        return length;
    }
    const std::string text = attribute_text(flags) + formatted + "\033[0m";
    std::free(formatted);
    if (flags & VT100_DOUBLE_HEIGHT) {
        put("\033#3" + text + "\033#4" + text);
    } else if (flags & VT100_DOUBLE_LINE) {
        put("\033#:" + text + "\033#;" + text);
    } else {
        put((flags & VT100_DOUBLE_WIDTH ? "\033#6" : "") + text);
    }
    return length;
}

void vt100_clear_line() {
    put("\033[2K");
}

void vt100_clear_screen() {
    put("\033[2J");
}

void vt100_newline() {
    put("\r\n");
}

void vt100_puts(const char* text) {
    put(text);
    std::fflush(OS_THREAD_STDOUT_GET());
}

int vt100_get_line(const char* prompt, std::string& line) {
    if (prompt) {
        line.clear();
    }
    return vt100_edit_line(prompt ? prompt : "", line);
}

int vt100_edit_line(const std::string& prompt, std::string& line, bool secret) {
    const size_t width = prompt.size() < LINE_WIDTH ? LINE_WIDTH - prompt.size() : 1;
    const auto shown = [&] { return prompt + (secret ? std::string(line.size(), '*') : line); };
    vt100_puts(shown().c_str());
    for (;;) {
        const int character = next_key();
        switch (character) {
        case -1:
            return -1;
        case KEY_ONE:
            return 1;
        case KEY_TWO:
            return 2;
        case 0:
            break;
        case '\r':
        case '\n':
            if (!line.empty()) {
                vt100_puts("\r\n");
                return 0;
            }
            break;
        case BACKSPACE:
        case DELETE:
            if (!line.empty()) {
                line.pop_back();
            }
            vt100_puts(("\033[2K\r" + shown()).c_str());
            break;
        default:
            if (line.size() >= width) {
                line.pop_back(); // a full line's last character is replaced
                vt100_puts("\b");
            }
            line += char(character);
            vt100_puts(std::string(1, secret ? '*' : char(character)).c_str());
        }
    }
}
