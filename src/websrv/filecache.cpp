#include "websrv/filecache.h"

#include "os/timerfn.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <unordered_map>

namespace {

constexpr int64_t LARGEST_FILE = 4 << 20;
constexpr size_t LARGEST_CACHE = 32 << 20;

// A file's date has steps of 2 seconds: one that is younger may change again without showing it.
constexpr int64_t SETTLED_AFTER = 3;
constexpr int64_t LARGEST_UNSETTLED = 256 << 10; // each request has its own copy

struct cached_file {
    std::string path;
    sys::file_status status;
    std::shared_ptr<const memory_file> contents;
};

std::mutex lock;
std::list<cached_file> files; // the last used first
std::unordered_map<std::string_view, std::list<cached_file>::iterator> by_path;
size_t total = 0;

void drop(std::list<cached_file>::iterator file) {
    total -= file->contents->view().size();
    by_path.erase(file->path);
    files.erase(file);
}

std::shared_ptr<const memory_file> find(const std::string& path, const sys::file_status& status) {
    std::lock_guard guard(lock);
    const auto found = by_path.find(path);
    if (found == by_path.end()) {
        return nullptr;
    }
    const auto file = found->second;
    if (file->status.size != status.size || file->status.modified != status.modified ||
        file->status.first_cluster != status.first_cluster) {
        drop(file);
        return nullptr;
    }
    files.splice(files.begin(), files, file);
    return file->contents;
}

void keep(const std::string& path, const sys::file_status& status,
          std::shared_ptr<const memory_file> contents) {
    std::lock_guard guard(lock);
    if (const auto found = by_path.find(path); found != by_path.end()) {
        drop(found->second);
    }
    total += contents->view().size();
    files.push_front({path, status, std::move(contents)});
    by_path[files.front().path] = files.begin();
    while (total > LARGEST_CACHE) {
        drop(std::prev(files.end()));
    }
}

std::shared_ptr<const memory_file> read(const std::string& path, int64_t size) {
    const int file = sys::open(path.c_str(), sys::open_read);
    if (file < 0) {
        return nullptr;
    }
    std::shared_ptr<memory_file> contents = memory_file::create(size_t(size));
    size_t have = 0;
    ssize_t received = 1;
    while (contents && have < size_t(size) && received > 0) {
        received = sys::read(file, contents->data() + have, size_t(size) - have);
        have += size_t(std::max<ssize_t>(received, 0));
    }
    sys::close(file);
    return have == size_t(size) ? contents : nullptr; // else it was changed meanwhile
}

} // namespace

std::shared_ptr<const memory_file> file_contents(const std::string& path, const sys::file_status& status) {
    const bool settled = timerfn_seconds() - status.modified > SETTLED_AFTER;
    if (status.size > (settled ? LARGEST_FILE : LARGEST_UNSETTLED)) {
        return nullptr;
    }
    if (auto contents = find(path, status)) {
        return contents;
    }
    auto contents = read(path, status.size);
    if (contents && settled) {
        keep(path, status, contents);
    }
    return contents;
}
