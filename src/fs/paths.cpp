#include "fs/paths.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/text.h"
#include "base/utf8.h"
#include "os/log.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

constexpr size_t MAX_LOGICAL_NAMES = 256;
constexpr size_t MAX_NAME = 255;

std::mutex names_lock;
std::map<std::string, std::string, less_without_case> logical_names;

thread_local std::string current_folder = "/";

// "C:x" and "C:/x" become "/C/x", "/C:/x" becomes "/C/x".
int resolve_drive_letter(std::string& path) {
    size_t first = path.starts_with('/') ? 1 : 0;
    size_t colon = path.find(':');
    if (colon == std::string::npos || colon > path.find('/', first)) {
        return 0;
    }
    if (colon == first) {
        return sys::einval;
    }
    if (first == 1) {
        bool ends_component = colon + 1 == path.size() || path[colon + 1] == '/';
        if (ends_component) {
            path.erase(colon, 1);
        }
        return 0;
    }
    path.erase(colon, 1);
    if (colon == path.size() || path[colon] != '/') {
        path.insert(colon, 1, '/');
    }
    path.insert(0, 1, '/');
    return path.size() > MAX_PATH ? sys::enametoolong : 0;
}

int normalise(const char* path, std::string& result) {
    if (!path) {
        return sys::einval;
    }
    if (std::string_view(path).size() > MAX_PATH) {
        return sys::enametoolong;
    }
    result.clear();
    for (; *path; ++path) {
        char c = *path == '\\' ? '/' : *path;
        if (is_control(c)) {
            return sys::einval;
        }
        if (c != '/' || !result.ends_with('/')) {
            result += c;
        }
    }
    return is_utf8(result) ? resolve_drive_letter(result) : int(sys::einval);
}

int resolve_logical_name(std::string& path) {
    std::lock_guard guard(names_lock);
    auto found = find_longest_prefix(logical_names, path);
    if (found == logical_names.end()) {
        return 0;
    }
    path.replace(0, found->first.size(), found->second);
    return path.size() > MAX_PATH ? sys::enametoolong : 0;
}

std::string resolve_dots(std::string_view path) {
    std::vector<std::string_view> names;
    while (!path.empty()) {
        size_t end = std::min(path.find('/'), path.size());
        std::string_view name = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (name != "..") { // volumes drop the dots and blanks that end a name
            name = name.substr(0, name.find_last_not_of(" .") + 1);
        }
        if (name.empty()) {
            continue;
        }
        if (name == ".." && !names.empty() && names.back() != "..") {
            names.pop_back();
        } else {
            names.push_back(name);
        }
    }
    std::string result;
    for (std::string_view name : names) {
        result.append("/").append(name);
    }
    return result.empty() ? "/" : result;
}

} // namespace

int fs_canonical_path(const char* path, std::string& canonical) {
    std::string result;
    if (int error = normalise(path, result)) {
        return error;
    }
    if (!result.starts_with('/')) {
        result.insert(0, current_folder.ends_with('/') ? current_folder : current_folder + "/");
        if (result.size() > MAX_PATH) {
            return sys::enametoolong;
        }
    }
    if (int error = resolve_logical_name(result)) {
        return error;
    }
    canonical = resolve_dots(result);
    // Only now "/x/../appdrive" begins with a logical name.
    return canonical == result ? 0 : fs_canonical_path(canonical.c_str(), canonical);
}

std::string fs_data_path(std::string canonical) {
    constexpr std::string_view update = "/SAFE_UPD/";
    while (canonical.size() > update.size() && str_nicmp(canonical, update, update.size()) == 0) {
        canonical.erase(0, update.size() - 1);
        fs_canonical_path(canonical.c_str(), canonical);
    }
    return canonical;
}

bool holds_secrets(std::string_view path) {
    constexpr const char* SECRETS[] = {"/FRM_DATA",
                                       "/ETC/USER",
                                       "/ETC/PROFILES",
                                       "/ETC/URLPROFILES",
                                       "/ETC/SMBCONF.INI",
                                       "/ETC/IP_CAMS.INI",
                                       "/ETC/SECWEBUSER",
                                       "/ETC/DAEMONS.INI",
                                       "/ETC/FIREWALL",
                                       ".PEM",
                                       "_KEY"};
    const std::string name = str_copy_upper(path);
    return std::ranges::any_of(SECRETS,
                               [&](const char* secret) { return name.find(secret) != std::string::npos; });
}

bool leads_to_secrets(std::string_view path) {
    return holds_secrets(path) || str_copy_upper(path).ends_with("/ETC");
}

int fs_split_path(const char* path, std::string& folder, std::string& name) {
    std::string whole;
    if (int error = normalise(path, whole)) {
        return error;
    }
    size_t slash = whole.rfind('/');
    folder = slash == std::string::npos ? "" : whole.substr(0, slash);
    name = slash == std::string::npos ? whole : whole.substr(slash + 1);
    return name.size() > MAX_NAME ? sys::enametoolong : 0;
}

int fs_set_logname(const char* name, const char* target) {
    if (!name || name[0] != '/' || (target && target[0] != '/')) {
        return sys::einval;
    }
    std::lock_guard guard(names_lock);
    auto found = logical_names.find(std::string_view(name));
    if (!target) {
        if (found == logical_names.end()) {
            return sys::enoent;
        }
        logical_names.erase(found);
        return 0;
    }
    if (found == logical_names.end() && logical_names.size() >= MAX_LOGICAL_NAMES) {
        log_printf(LOG_DEBUG, "FS_UTIL: fs_store_logname, log name table full, %s %s\n", name, target);
        return sys::enospc;
    }
    logical_names[name] = target;
    return 0;
}

std::vector<std::pair<std::string, std::string>> fs_list_lognames() {
    std::lock_guard guard(names_lock);
    return {logical_names.begin(), logical_names.end()};
}

bool fs_wildcard_match(std::string_view pattern, std::string_view name) {
    size_t p = 0, n = 0;
    size_t star = std::string_view::npos, star_name = 0; // where to take up again with a longer run
    for (;;) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = ++p;
            star_name = n;
            continue;
        }
        if (p == pattern.size() && (n == name.size() || name[n] == ';')) {
            return true;
        }
        bool same = p < pattern.size() && n < name.size() &&
                    (pattern[p] == '?' ? name[n] != '.' : upper_case(pattern[p]) == upper_case(name[n]));
        if (same) {
            ++p;
            ++n;
            continue;
        }
        if (star == std::string_view::npos || star_name >= name.size()) {
            return false;
        }
        p = star;
        n = ++star_name;
    }
}

namespace sys {

int chdir(const char* path) {
    std::string canonical;
    int error = fs_canonical_path(path, canonical);
    if (!error && canonical != "/") {
        file_status status;
        if (sys::stat(canonical.c_str(), &status) != 0) {
            return -1;
        }
        error = status.mode & mode_directory ? 0 : enotdir;
    }
    if (error) {
        return fail(error);
    }
    current_folder = canonical;
    return 0;
}

char* getcwd(char* buffer, size_t size) {
    if (size <= current_folder.size()) {
        set_error(erange);
        return nullptr;
    }
    current_folder.copy(buffer, current_folder.size());
    buffer[current_folder.size()] = 0;
    return buffer;
}

} // namespace sys
