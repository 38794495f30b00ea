#include "websrv/ftprealm.h"

#include "base/text.h"
#include "fs/paths.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

struct folder_right {
    std::string path; // "DRIVE/FOLDER", "*:FOLDER" or "*:/FOLDER" for any drive
    std::string letters;
};

struct ftp_realm {
    std::string name;
    std::vector<folder_right> folders; // the first is the users' own
};

std::mutex lock;
std::vector<ftp_realm> realms;

ftp_realm* find_realm(std::string_view name) {
    const auto found = std::ranges::find_if(
        realms, [&](const ftp_realm& realm) { return equal_without_case(realm.name, name); });
    return found == realms.end() ? nullptr : &*found;
}

// The path that a folder's entry stands for, with the logical drive's name resolved
std::string folder_path(const folder_right& folder, std::string_view drive) {
    const bool is_anywhere = folder.path.starts_with("*:");
    const std::string path = is_anywhere ? std::string(drive) + "/" + folder.path.substr(2) : folder.path;
    std::string canonical;
    fs_canonical_path(("/" + path).c_str(), canonical);
    return canonical;
}

bool lies_in(std::string_view path, std::string_view folder) {
    return path.size() >= folder.size() && equal_without_case(path.substr(0, folder.size()), folder) &&
           (path.size() == folder.size() || path[folder.size()] == '/' || folder.ends_with('/'));
}

} // namespace

bool parse_ftp_realm_access(const std::string& realm_name, std::string_view line) {
    const size_t mark = line.find_first_of("=;");
    if (mark == std::string_view::npos || line.substr(0, mark).find("path") == std::string_view::npos) {
        return false;
    }
    std::string_view rest = line.substr(mark + 1);
    std::string path(str_take_word(rest));
    std::string letters(str_take_word(rest));
    if (path.empty()) {
        return true;
    }
    std::ranges::replace(path, '\\', '/');
    path.erase(0, path.find_first_not_of('/'));
    letters.erase(0, letters.find_first_not_of('-'));
    std::ranges::transform(letters, letters.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    std::lock_guard guard(lock);
    ftp_realm* realm = find_realm(realm_name);
    if (!realm) {
        realm = &realms.emplace_back(ftp_realm{realm_name, {}});
    }
    realm->folders.push_back({path, letters.substr(0, 10)});
    return true;
}

bool useracc_ftp_access(std::string_view realm_name, const char* path, ftp_mode mode) {
    std::lock_guard guard(lock);
    const ftp_realm* realm = find_realm(realm_name);
    std::string wanted;
    if (!realm || realm->folders.empty()) {
        return true;
    }
    if (fs_canonical_path(path, wanted) != 0) {
        return false;
    }
    const std::string data_path = fs_data_path(wanted);
    const std::string drive(data_path.substr(1, data_path.find('/', 1) - 1));
    const folder_right* best = nullptr;
    size_t longest = 0;
    for (const folder_right& folder : realm->folders) {
        const std::string own = folder_path(folder, drive);
        if (lies_in(data_path, own) && (!best || own.size() > longest)) {
            best = &folder;
            longest = own.size();
        }
    }
    return best && best->letters.find(mode == ftp_mode::write ? 'w' : 'r') != std::string::npos;
}

bool useracc_ftp_root(std::string_view realm_name, std::string& path) {
    std::lock_guard guard(lock);
    const ftp_realm* realm = find_realm(realm_name);
    if (!realm || realm->folders.empty()) {
        return false;
    }
    path = folder_path(realm->folders.front(), "hdd0");
    return true;
}
