#pragma once

// Building and splitting paths. "/" and "\" both separate names; "/" is what is written. A drive prefix such
// as "hd0:" ends in a colon.

#include <string>
#include <string_view>

std::string path_cat(std::string_view directory, std::string_view name);
std::string path_join(std::string_view directory, std::string_view name); // the result begins with "/"

std::string path_root(std::string_view path);      // "hd0:" or "/hdd0"
std::string path_bare_name(std::string_view path); // a drive's name without "/" and ":"
std::string path_dir_part(std::string_view path);  // up to and including the last separator
std::string path_file_part(std::string_view path);
std::string path_extension(std::string_view path); // without the dot
std::string path_set_extension(std::string_view path, std::string_view extension);
