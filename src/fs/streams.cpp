// FILE streams over the system's own descriptors.

#include "base/files.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

namespace {

struct stream {
    int file;
    FILE* handle = nullptr;
};

std::mutex streams_lock;
std::vector<stream*> streams;

int file_of(void* cookie) {
    return static_cast<stream*>(cookie)->file;
}

ssize_t read_stream(void* cookie, char* buffer, size_t size) {
    return sys::read(file_of(cookie), buffer, size);
}

ssize_t write_stream(void* cookie, const char* data, size_t size) {
    size_t done = 0;
    while (done < size) {
        ssize_t count = sys::write(file_of(cookie), data + done, size - done);
        if (count <= 0) {
            return 0; // the C library's sign of a failure
        }
        done += size_t(count);
    }
    return ssize_t(done);
}

int seek_stream(void* cookie, off64_t* offset, int whence) {
    int64_t position = sys::lseek(file_of(cookie), *offset, whence);
    if (position < 0) {
        return -1;
    }
    *offset = position;
    return 0;
}

int close_stream(void* cookie) {
    std::unique_ptr<stream> closing(static_cast<stream*>(cookie));
    {
        std::lock_guard guard(streams_lock);
        std::erase(streams, closing.get());
        for (stream* other : streams) {
            if (other->file == closing->file) {
                return 0;
            }
        }
    }
    return sys::close(closing->file);
}

bool parse_mode(std::string_view mode, uint32_t& flags) {
    using namespace sys;
    bool both = mode.find('+') != mode.npos;
    switch (mode.empty() ? 0 : mode[0]) {
    case 'r':
        flags = both ? open_read | open_write : open_read;
        return true;
    case 'w':
        flags = open_write | open_create | open_truncate | (both ? open_read : 0u);
        return true;
    case 'a':
        flags = open_write | open_create | uint32_t(open_append) | (both ? open_read : 0u);
        return true;
    }
    return false;
}

} // namespace

namespace sys {

FILE* fdopen(int file, const char* mode) {
    constexpr cookie_io_functions_t calls = {read_stream, write_stream, seek_stream, close_stream};
    auto opened = std::make_unique<stream>(file);
    FILE* handle = fopencookie(opened.get(), mode, calls);
    if (!handle) {
        set_error(enomem);
        return nullptr;
    }
    opened->handle = handle;
    std::lock_guard guard(streams_lock);
    streams.push_back(opened.release());
    return handle;
}

FILE* fopen(const char* path, const char* mode) {
    uint32_t flags;
    if (!mode || !parse_mode(mode, flags)) {
        set_error(einval);
        return nullptr;
    }
    int file = open(path, flags);
    if (file < 0) {
        return nullptr;
    }
    FILE* handle = fdopen(file, mode);
    if (!handle) {
        close(file);
    }
    return handle;
}

int descriptor_of(FILE* handle) {
    std::lock_guard guard(streams_lock);
    const auto found =
        std::find_if(streams.begin(), streams.end(), [&](stream* s) { return s->handle == handle; });
    return found == streams.end() ? -1 : (*found)->file;
}

int fsync(FILE* handle) {
    return fflush(handle) == 0 ? fsync(descriptor_of(handle)) : -1;
}

} // namespace sys
