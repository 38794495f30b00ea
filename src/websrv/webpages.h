#pragma once

// The files of the folder web/, built into the program.

#include <span>
#include <string_view>

struct web_page {
    const char* name;
    std::string_view contents;
};

std::span<const web_page> web_pages();
