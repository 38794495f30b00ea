#pragma once

// Paths: their one canonical form, logical names and patterns.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

inline constexpr size_t MAX_PATH = 254;

// The absolute path that a path stands for in the calling thread: backslashes, drive letters ("C:"), the
// current folder, logical names, "." and ".." resolved, names without the dots and blanks that end them.
// Check access and open files with this same path.
int fs_canonical_path(const char* path, std::string& canonical);

// The path whose data a canonical path reaches, also through "/SAFE_UPD".
std::string fs_data_path(std::string canonical);

// What has this behind a file's name takes that file's place as soon as somebody opens it through
// "/SAFE_UPD".
inline constexpr std::string_view SHADOW_END = "_upd";

// Settings with their passwords, accounts and keys are for nobody's eyes: no console, FTP client or network
// drive reads them. Under another name they would be open, and so would be those in a folder that leads to
// them.
bool holds_secrets(std::string_view path);
bool leads_to_secrets(std::string_view path);

// Folder and last name of a path, without current folder and logical names.
int fs_split_path(const char* path, std::string& folder, std::string& name);

// A logical name stands for the beginning of a path: "/appdrive" for "/mdd0". Without a target it goes.
int fs_set_logname(const char* name, const char* target);
std::vector<std::pair<std::string, std::string>> fs_list_lognames();

// "*" any run of characters, "?" any one but "."; a version behind ";" in the name doesn't count.
bool fs_wildcard_match(std::string_view pattern, std::string_view name);

// The longest leading part of an absolute path, ending at a whole name, that is a key of the table.
template <class TABLE> auto find_longest_prefix(TABLE& table, std::string_view path) {
    for (size_t length = path.size(); length > 0; length = path.rfind('/', length - 1)) {
        if (auto found = table.find(path.substr(0, length)); found != table.end())
            return found;
    }
    return table.end();
}
