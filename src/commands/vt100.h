#pragma once

// A VT100 terminal on the calling task's streams.

#include <cstdint>
#include <string>

enum vt100_flag : uint32_t {
    VT100_BOLD = 0x01,
    VT100_DIM = 0x02,
    VT100_UNDERLINE = 0x04,
    VT100_BLINK = 0x08,
    VT100_REVERSE = 0x10,
    VT100_HIDDEN = 0x20,
    VT100_DOUBLE_HEIGHT = 0x40, // a line of twice the height, written as its two halves
    VT100_DOUBLE_LINE = 0x100,
    VT100_SINGLE_WIDTH = 0x400,
    VT100_DOUBLE_WIDTH = 0x800,
};

void vt100_set_attributes(uint32_t flags); // 0: none
void vt100_cursor(int column, int row);
int vt100_printf(uint32_t flags, const char* format, ...) __attribute__((format(printf, 2, 3)));
void vt100_clear_line();
void vt100_clear_screen();
void vt100_newline();
void vt100_puts(const char* text);

// Reads an edited line: 0 after Enter, 1 and 2 after the up and down keys or the keypad's two special ones, -1
// when the operator has left. Without a prompt the text itself is edited; with one the line starts empty.
int vt100_get_line(const char* prompt, std::string& line);

// The same with a prompt and a text to begin with; a secret one shows as asterisks.
int vt100_edit_line(const std::string& prompt, std::string& line, bool secret = false);
