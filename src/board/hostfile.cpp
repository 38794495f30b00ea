#include "board/hostfile.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace {

thread_local std::string problem;
thread_local int last_error = 0;

bool failed(const std::string& path) {
    last_error = errno;
    problem =
        path + ": " + (errno == EBUSY ? "this machine uses it, as when it is mounted" : strerror(errno));
    return false;
}

std::string folder_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

// A new name lasts only once its folder has been written.
bool sync_folder(const std::string& folder) {
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) {
        return failed(folder);
    }
    const bool done = fsync(descriptor) == 0 || failed(folder);
    ::close(descriptor);
    return done;
}

int open_flags(host_open how) {
    switch (how) {
    case host_open::read_only:
        return O_RDONLY;
    case host_open::create:
        return O_RDWR | O_CREAT;
    default:
        return O_RDWR | O_EXCL;
    }
}

} // namespace

std::string host_problem() {
    return problem;
}

bool host_is_full() {
    return last_error == ENOSPC;
}

bool host_is_protected() {
    return last_error == EROFS || last_error == EACCES || last_error == EPERM;
}

host_file::host_file(host_file&& other) noexcept {
    *this = std::move(other);
}

host_file& host_file::operator=(host_file&& other) noexcept {
    std::swap(descriptor, other.descriptor);
    std::swap(name, other.name);
    std::swap(memory, other.memory);
    std::swap(memory_size, other.memory_size);
    return *this;
}

host_file::~host_file() {
    close();
}

bool host_file::open(const std::string& path, host_open how) {
    close();
    name = path;
    descriptor = ::open(path.c_str(), open_flags(how) | O_CLOEXEC, 0600);
    return descriptor >= 0 || failed(path);
}

void host_file::close() {
    if (memory) {
        munmap(std::exchange(memory, nullptr), memory_size);
    }
    if (descriptor >= 0) {
        ::close(std::exchange(descriptor, -1));
    }
}

bool host_file::is_at(const std::string& path) const {
    struct stat own = {}, there = {};
    return fstat(descriptor, &own) == 0 && stat(path.c_str(), &there) == 0 && own.st_dev == there.st_dev &&
           own.st_ino == there.st_ino;
}

bool host_file::read(uint64_t offset, std::span<uint8_t> data) {
    while (!data.empty()) {
        const ssize_t count = pread(descriptor, data.data(), data.size(), off_t(offset));
        if (count < 0 && errno == EINTR) {
            continue;
        }
        if (count <= 0) {
            errno = count ? errno : ENODATA;
            return failed(name);
        }
        data = data.subspan(size_t(count));
        offset += uint64_t(count);
    }
    return true;
}

bool host_file::write(uint64_t offset, std::span<const uint8_t> data) {
    while (!data.empty()) {
        const ssize_t count = pwrite(descriptor, data.data(), data.size(), off_t(offset));
        if (count < 0 && errno == EINTR) {
            continue;
        }
        if (count <= 0) {
            errno = count ? errno : ENOSPC;
            return failed(name);
        }
        data = data.subspan(size_t(count));
        offset += uint64_t(count);
    }
    return true;
}

bool host_file::sync() {
    return fdatasync(descriptor) == 0 || failed(name);
}

void host_file::start_sync(uint64_t offset, size_t size) {
    sync_file_range(descriptor, off_t(offset), off_t(size), SYNC_FILE_RANGE_WRITE);
}

int64_t host_file::size() const {
    struct stat status;
    if (fstat(descriptor, &status) != 0) {
        failed(name);
        return -1;
    }
    uint64_t device_size = 0;
    if (S_ISBLK(status.st_mode)) {
        return ioctl(descriptor, BLKGETSIZE64, &device_size) == 0 ? int64_t(device_size) : -1;
    }
    return status.st_size;
}

bool host_file::resize(int64_t size) {
    return ftruncate(descriptor, size) == 0 || failed(name);
}

bool host_file::lock(int wait_ms) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(wait_ms);
    while (flock(descriptor, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK) {
            return failed(name);
        }
        if (std::chrono::steady_clock::now() >= deadline) {
            problem = name + " is in use by another unit";
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

void host_file::unlock() {
    flock(descriptor, LOCK_UN);
}

bool host_file::is_hole(uint64_t offset, uint64_t size) const {
    const off_t data = lseek(descriptor, off_t(offset), SEEK_DATA);
    return data < 0 ? errno == ENXIO : uint64_t(data) >= offset + size;
}

// To read what isn't in memory, even without waiting for it, would make the host fetch it and much behind it.
bool host_file::read_cached(uint64_t offset, std::span<uint8_t> data) {
    constexpr uint64_t PAGE = 4096;
    const uint64_t start = offset / PAGE * PAGE;
    const size_t size = size_t(offset - start) + data.size();
    void* pages = mmap(nullptr, size, PROT_NONE, MAP_SHARED, descriptor, off_t(start));
    if (pages == MAP_FAILED) {
        return false;
    }
    std::vector<uint8_t> cached((size + PAGE - 1) / PAGE);
    const bool all = mincore(pages, size, cached.data()) == 0 &&
                     std::ranges::all_of(cached, [](uint8_t page) { return page & 1; });
    munmap(pages, size);
    return all && read(offset, data);
}

uint8_t* host_file::map(size_t size) {
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (address == MAP_FAILED) {
        failed(name);
        return nullptr;
    }
    memory = static_cast<uint8_t*>(address);
    memory_size = size;
    return memory;
}

int64_t host_free_space(const std::string& folder) {
    struct statvfs volume = {};
    return statvfs(folder.c_str(), &volume) == 0 ? int64_t(volume.f_bavail) * int64_t(volume.f_frsize) : 0;
}

bool host_exists(const std::string& path) {
    return access(path.c_str(), F_OK) == 0;
}

bool host_is_taken(const std::string& path) {
    struct stat status = {};
    return lstat(path.c_str(), &status) == 0;
}

bool host_is_link(const std::string& path) {
    struct stat status = {};
    return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool host_make_folder(const std::string& path) {
    const auto is_there = [&] { return mkdir(path.c_str(), 0700) == 0 || errno == EEXIST; };
    return is_there() || (errno == ENOENT && host_make_folder(folder_of(path)) && is_there()) || failed(path);
}

bool host_remove(const std::string& path) {
    return unlink(path.c_str()) == 0 || failed(path);
}

bool host_rename(const std::string& from, const std::string& to) {
    return (rename(from.c_str(), to.c_str()) == 0 || failed(from)) && sync_folder(folder_of(to));
}

std::vector<std::string> host_list(const std::string& folder) {
    std::vector<std::string> names;
    DIR* directory = opendir(folder.c_str());
    if (!directory) {
        failed(folder);
        return names;
    }
    while (const dirent* entry = readdir(directory)) {
        if (std::string_view name = entry->d_name; name != "." && name != "..") {
            names.emplace_back(name);
        }
    }
    closedir(directory);
    std::sort(names.begin(), names.end());
    return names;
}

bool host_read(const std::string& path, std::string& text) {
    host_file file;
    if (!file.open(path, host_open::read_only)) {
        return false;
    }
    text.resize(size_t(std::max<int64_t>(file.size(), 0)));
    return file.read(0, {reinterpret_cast<uint8_t*>(text.data()), text.size()});
}

bool host_replace(const std::string& path, std::string_view text) {
    const std::string draft = path + ".new";
    host_file file;
    return file.open(draft, host_open::create) && file.resize(0) &&
           file.write(0, {reinterpret_cast<const uint8_t*>(text.data()), text.size()}) && file.sync() &&
           host_rename(draft, path);
}

bool host_set_aside(const std::string& path, const std::string& what) {
    std::string kept = path + ".damaged";
    for (int number = 2; host_exists(kept); ++number) {
        kept = path + ".damaged" + std::to_string(number);
    }
    if (!host_rename(path, kept)) {
        return false;
    }
    host_say(what + " was damaged and starts anew; the old one is kept as " + kept + ".");
    return true;
}

void host_say(const std::string& sentence) {
    fprintf(stderr, "%s\n", sentence.c_str());
}

std::string host_time_zone() {
    if (const char* chosen = getenv("TZ"); chosen && *chosen) {
        return chosen[0] == ':' ? chosen + 1 : chosen;
    }
    char target[PATH_MAX];
    const ssize_t length = readlink("/etc/localtime", target, sizeof target);
    const std::string path(target, size_t(std::max<ssize_t>(length, 0)));
    constexpr std::string_view folder = "zoneinfo/";
    const size_t at = path.find(folder);
    return at == path.npos ? "" : path.substr(at + folder.size());
}
