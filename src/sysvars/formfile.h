#pragma once

// The text of form files: "name=value" lines, "#" before a comment, values as in a web form's query.

#include "hub/sysvarlist.h"

#include <functional>

inline constexpr size_t MAX_FORM_LINE = 32767;

struct form_line {
    std::string_view name; // "name" or "name[0]"
    std::string_view value;
};

// 0, or -2: the name does not end ".sfm", -3: can't be opened, -5: can't be read to its end.
int read_form_file(const char* path, std::string& text);

bool write_form_text(const char* path, const std::string& text); // all of it, or false

// Calls for each setting until the function returns false.
void each_form_line(std::string_view text, const std::function<bool(const form_line&)>& function);

std::string_view form_name(std::string_view name);                 // without its index
bool form_name_is(std::string_view name, std::string_view wanted); // without regard to letter case and index

// Sets this one from the text; false when it isn't there.
bool set_form_variable(std::string_view text, std::string_view name);

// A long array goes on in a further line.
void append_form_lines(const sysvar& variable, sv_style style, std::string& out);
