#include "fs/mounts.h"

#include "base/text.h"
#include "fs/paths.h"
#include "fs/smallfs.h"
#include "os/log.h"

#include <algorithm>
#include <map>
#include <mutex>

notice<std::string> volume_mended("volume mended");

namespace {

constexpr size_t MAX_TYPES = 32;
constexpr size_t MAX_TYPE_NAME = 15;
constexpr size_t MAX_MOUNTS = 128;

struct mount_entry {
    fs_mount_info info;
    std::shared_ptr<file_system> volume; // null while it is being mounted
};

struct monitor {
    fs_mount_callback callback;
    std::string path, device, type;
};

std::mutex types_lock;
std::map<std::string, file_system_type, less_without_case> types;

std::mutex mounts_lock;
std::map<std::string, mount_entry, less_without_case> mounts;

std::recursive_mutex monitors_lock; // held while they are called
std::vector<monitor> monitors;

bool matches(const fs_mount_info& mount, std::string_view path, std::string_view device,
             std::string_view type) {
    return fs_wildcard_match(path, mount.path) && fs_wildcard_match(device, mount.device) &&
           fs_wildcard_match(type, mount.type);
}

void tell_monitors(const fs_mount_info& mount, bool mounted) {
    std::lock_guard guard(monitors_lock);
    for (size_t i = monitors.size(); i-- > 0;) {
        if (matches(mount, monitors[i].path, monitors[i].device, monitors[i].type)) {
            monitors[i].callback(mount, mounted);
        }
    }
}

int check_mount_path(std::string_view path) {
    if (!path.starts_with('/') || path.ends_with('/') || path.size() > MAX_PATH) {
        return sys::einval;
    }
    bool plain = std::all_of(path.begin(), path.end(),
                             [](char c) { return c >= 0x20 && c <= 0x7E && c != '\\' && c != ':'; });
    return plain ? 0 : sys::einval;
}

int find_type(std::string_view name, file_system_type& type) {
    std::lock_guard guard(types_lock);
    auto found = types.find(name);
    if (found == types.end()) {
        return sys::enoent;
    }
    type = found->second;
    return 0;
}

// Takes the path before the type works on the device, so that two mounts can't meet.
int reserve_mount(const fs_mount_info& info) {
    std::lock_guard guard(mounts_lock);
    if (mounts.size() >= MAX_MOUNTS) {
        log_printf(LOG_DEBUG, "FILEAPI: fs_mount, alloc mte fail, %s\n", info.path.c_str());
        return sys::enfile;
    }
    return mounts.emplace(info.path, mount_entry{info, nullptr}).second ? 0 : sys::eexist;
}

void withdraw_mount(const std::string& path) {
    std::lock_guard guard(mounts_lock);
    mounts.erase(path);
}

int mount_volume(const char* device, const char* path, const char* type_name) {
    if (!device || !path || !type_name || !*path || !*type_name) {
        return sys::einval;
    }
    if (int error = check_mount_path(path)) {
        return error;
    }
    if (int error = fs_init()) {
        return error;
    }
    file_system_type type;
    if (int error = find_type(type_name, type)) {
        return error;
    }
    fs_mount_info info = {str_copy_upper(path), device, type.name};
    if (int error = reserve_mount(info)) {
        return error;
    }
    std::shared_ptr<file_system> volume;
    if (int error = type.mount(info.device, volume)) {
        withdraw_mount(info.path);
        return error;
    }
    {
        std::lock_guard guard(mounts_lock);
        mounts[info.path].volume = std::move(volume);
    }
    tell_monitors(info, true);
    return 0;
}

int unmount_volume(const char* path) {
    if (!path) {
        return sys::einval;
    }
    if (int error = check_mount_path(path)) {
        return error;
    }
    auto find = [&] {
        auto found = mounts.find(std::string_view(path));
        return found != mounts.end() && found->second.volume ? found : mounts.end();
    };
    fs_mount_info info;
    {
        std::lock_guard guard(mounts_lock);
        auto found = find();
        if (found == mounts.end()) {
            return sys::enoent;
        }
        info = found->second.info;
    }
    tell_monitors(info, false);
    std::shared_ptr<file_system> volume;
    {
        std::lock_guard guard(mounts_lock);
        auto found = find();
        if (found == mounts.end()) {
            return sys::enoent;
        }
        volume = std::move(found->second.volume);
        mounts.erase(found);
    }
    return volume->unmount();
}

} // namespace

int fs_init() {
    static std::once_flag once;
    std::call_once(once, [] {
        std::lock_guard guard(mounts_lock);
        mounts["/"] = {{"/", "", "ROOT_FS"}, root_file_system()};
    });
    return 0;
}

int fs_filesys_register(const file_system_type& type) {
    int error = 0;
    {
        std::lock_guard guard(types_lock);
        if (type.name.empty() || type.name.size() > MAX_TYPE_NAME || !type.mount) {
            error = sys::einval;
        } else if (types.size() >= MAX_TYPES) {
            error = sys::enfile;
        } else if (!types.emplace(type.name, type).second) {
            error = sys::eexist;
        }
    }
    if (error) {
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_filesys_register, name = %s, %s\n", type.name.c_str(),
                   error == sys::einval   ? "EINVAL"
                   : error == sys::enfile ? "ENFILE"
                                          : "EEXIST");
    }
    return error;
}

int fs_format(const char* device, const char* type_name) {
    if (!device || !*device || !type_name || !*type_name) {
        return sys::einval;
    }
    file_system_type type;
    if (int error = find_type(type_name, type)) {
        return error;
    }
    return type.format ? type.format(device) : sys::einval;
}

std::vector<fs_mount_info> fs_get_mounts(std::string_view path, std::string_view device,
                                         std::string_view type) {
    std::lock_guard guard(mounts_lock);
    std::vector<fs_mount_info> list;
    for (auto& [_, mount] : mounts) {
        if (mount.volume && matches(mount.info, path, device, type)) {
            list.push_back(mount.info);
        }
    }
    return list;
}

int fs_mount_monitor(fs_mount_callback callback, std::string_view path, std::string_view device,
                     std::string_view type, bool add) {
    monitor wanted = {callback, str_copy_upper(path), str_copy_upper(device), str_copy_upper(type)};
    std::lock_guard guard(monitors_lock);
    if (add) {
        monitors.push_back(wanted);
        for (auto& mount : fs_get_mounts(wanted.path, wanted.device, wanted.type)) {
            callback(mount, true);
        }
        return 0;
    }
    auto found = std::find_if(monitors.rbegin(), monitors.rend(), [&](const monitor& m) {
        return m.callback == callback && m.path == wanted.path && m.device == wanted.device &&
               m.type == wanted.type;
    });
    if (found == monitors.rend()) {
        return sys::enoent;
    }
    monitors.erase(std::next(found).base());
    return 0;
}

std::shared_ptr<file_system> fs_find_mount(std::string_view canonical, std::string_view& remainder) {
    std::lock_guard guard(mounts_lock);
    auto found = find_longest_prefix(mounts, canonical);
    if (found == mounts.end()) {
        return nullptr;
    }
    remainder = canonical.substr(found->first.size());
    return found->second.volume;
}

std::vector<std::shared_ptr<file_system>> fs_mounted_volumes() {
    std::lock_guard guard(mounts_lock);
    std::vector<std::shared_ptr<file_system>> volumes;
    for (auto& [_, mount] : mounts) {
        if (mount.volume) {
            volumes.push_back(mount.volume);
        }
    }
    return volumes;
}

namespace sys {

int mount(const char* device, const char* path, const char* type) {
    int error = mount_volume(device, path, type);
    return error ? fail(error) : 0;
}

int umount(const char* path) {
    int error = unmount_volume(path);
    return error ? fail(error) : 0;
}

} // namespace sys
