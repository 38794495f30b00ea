#include "fs/fileapi.h"

#include "fs/mounts.h"
#include "fs/paths.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <mutex>

namespace {

std::string join(std::string_view folder, std::string_view name) {
    std::string path(folder);
    if (!path.ends_with('/')) {
        path += '/';
    }
    return path.append(name);
}

} // namespace

int fs_mktree(const char* path) {
    std::string canonical;
    if (int error = fs_canonical_path(path, canonical)) {
        return sys::fail(error);
    }
    for (size_t end = canonical.find('/', 1); end != std::string::npos; end = canonical.find('/', end + 1)) {
        std::string folder = canonical.substr(0, end);
        sys::file_status status;
        if (sys::stat(folder.c_str(), &status) == 0) {
            continue;
        }
        if (sys::mkdir(folder.c_str(), sys::mode_all_permissions) != 0 && sys::error() != sys::eexist) {
            return -1;
        }
    }
    return 0;
}

int fs_deltree(const char* path) {
    std::string canonical;
    if (int error = fs_canonical_path(path, canonical)) {
        return sys::fail(error);
    }
    sys::directory* folder = sys::opendir(canonical.c_str());
    if (!folder) {
        return -1;
    }
    std::vector<sys::directory_entry> entries;
    for (sys::directory_entry entry; sys::readdir(folder, &entry);) {
        if (std::string_view name = entry.name; name != "." && name != "..") {
            entries.push_back(entry);
        }
    }
    sys::closedir(folder);
    for (auto& entry : entries) {
        std::string child = join(canonical, entry.name);
        if (entry.is_directory) {
            fs_deltree(child.c_str());
        } else {
            sys::unlink(child.c_str());
        }
    }
    int status = sys::rmdir(canonical.c_str());
    log_printf(LOG_DEBUG, "FILEAPI: fs_deltree, rmdir <%s>, status %d\r\n", canonical.c_str(), status);
    return status;
}

int fs_findfirst(FS_DSTAT& search, const char* pattern) {
    search = {};
    std::string folder;
    if (int error = fs_split_path(pattern, folder, search.pattern)) {
        return sys::fail(error);
    }
    if (search.pattern.empty() || search.pattern == "*.*") {
        search.pattern = "*";
    }
    bool relative = folder.empty() && pattern[0] != '/' && pattern[0] != '\\';
    search.folder.reset(sys::opendir(relative ? "." : folder.empty() ? "/" : folder.c_str()));
    return search.folder ? fs_findnext(search) : -1;
}

int fs_findnext(FS_DSTAT& search) {
    if (!search.folder) {
        return sys::fail(sys::ebadf);
    }
    for (sys::directory_entry entry; sys::readdir(search.folder.get(), &entry);) {
        if (fs_wildcard_match(search.pattern, entry.name)) {
            search.name = entry.name;
            search.status = entry.status;
            return 0;
        }
    }
    return sys::fail(sys::enoent);
}

int fs_findclose(FS_DSTAT& search) {
    if (!search.folder) {
        return sys::fail(sys::ebadf);
    }
    search.folder.reset();
    return 0;
}

int fs_extend(int file, int64_t length) {
    return sys::fcntl(file, FILE_EXTEND, uintptr_t(length));
}

std::string fs_unique_name(const char* prefix, const char* suffix) {
    static std::mutex lock;
    static uint64_t last = 0;
    std::lock_guard guard(lock);
    uint64_t stamp = uint64_t(uint32_t(timerfn_seconds())) << 16 | (timerfn_now() & 0xFFFF);
    last = stamp > last ? stamp : last + 1;
    char digits[20];
    snprintf(digits, sizeof digits, "%12.12llX", static_cast<unsigned long long>(last & 0xFFFFFFFFFFFF));
    return std::string(prefix) + suffix + digits;
}

int64_t fs_get_total_size(const char* path) {
    volume_information information;
    return sys::path_ioctl(path, FS_GET_INFORMATION, &information) < 0 ? -1 : information.size;
}

int64_t fs_get_free_space(const char* path) {
    int64_t free = 0;
    return sys::path_ioctl(path, FS_GET_FREE_SPACE, &free) < 0 ? -1 : free;
}

int fs_get_write_error(const char* path) {
    std::string canonical;
    std::string_view rest;
    const auto volume = fs_canonical_path(path, canonical) == 0 ? fs_find_mount(canonical, rest) : nullptr;
    return volume ? volume->write_error() : int(sys::enodev);
}

int64_t fs_get_cluster_size(const char* path) {
    uint32_t size = 0;
    return sys::path_ioctl(path, FS_GET_CLUSTER_SIZE, &size) < 0 ? -1 : int64_t(size);
}

int fs_get_device_name(const char* path, std::string& device) {
    volume_information information;
    int result = sys::path_ioctl(path, FS_GET_INFORMATION, &information);
    device = result < 0 ? "" : information.device;
    return result < 0 ? -1 : 0;
}

int get_free_list(const char* path, std::vector<byte_run>& runs, int64_t minimum) {
    free_run_request request;
    request.minimum = minimum;
    if (sys::path_ioctl(path, FS_GET_FREE_RUNS, &request) < 0) {
        return -1;
    }
    runs = std::move(request.runs);
    return int(runs.size());
}

int64_t create_contiguous(const char* path, int64_t size, int64_t position) {
    contiguous_request request = {size, position, 0};
    if (fs_mktree(path) == 0 && sys::path_ioctl(path, FS_CREATE_CONTIGUOUS, &request) >= 0) {
        return request.result;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: create_contiguous failed due to fsctl (%s)\n",
               sys::error_text(sys::error()));
    return 0;
}

int file_extent(int file, file_address& address) {
    std::vector<byte_run> runs;
    int count = sys::fcntl(file, FILE_GET_EXTENTS, reinterpret_cast<uintptr_t>(&runs));
    if (count < 0) {
        return -1;
    }
    if (count != 1) {
        return sys::fail(sys::enosupp);
    }
    return sys::fcntl(file, FILE_GET_ADDRESS, reinterpret_cast<uintptr_t>(&address)) < 0 ? -1 : 0;
}

int path_setattr(const char* path, uint32_t attributes) {
    return sys::path_ioctl(path, FS_SET_ATTRIBUTES, &attributes);
}

int path_set_modified(const char* path, int64_t time) {
    return sys::path_ioctl(path, FS_SET_MODIFIED, &time);
}
