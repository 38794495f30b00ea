#pragma once

// A file that closes itself, read and written at positions. Failures leave their reason in sys::error().

#include "base/files.h"

#include <algorithm>
#include <string>
#include <utility>

class descriptor {
  public:
    descriptor() = default;
    explicit descriptor(const std::string& path, uint32_t flags) : file(sys::open(path.c_str(), flags)) {}
    descriptor(descriptor&& other) noexcept : file(std::exchange(other.file, -1)) {}
    descriptor& operator=(descriptor&& other) noexcept {
        std::swap(file, other.file);
        return *this;
    }
    ~descriptor() { close(); }
    explicit operator bool() const { return file >= 0; }

    int64_t size() const {
        sys::file_status status;
        return sys::fstat(file, &status) == 0 ? status.size : -1;
    }
    int64_t read(int64_t position, void* buffer, size_t length) const {
        return sys::lseek(file, position, SEEK_SET) < 0 ? -1 : sys::read(file, buffer, length);
    }
    bool write(int64_t position, const void* data, size_t length) const {
        if (sys::lseek(file, position, SEEK_SET) < 0) {
            return false;
        }
        const char* left = static_cast<const char*>(data);
        while (length > 0) {
            ssize_t done = sys::write(file, left, length);
            if (done <= 0) {
                return false;
            }
            left += done;
            length -= size_t(done);
        }
        return true;
    }
    bool fill(int64_t position, int64_t end) const {
        static constexpr uint8_t zeros[4096] = {};
        for (; position < end; position += sizeof zeros) {
            if (!write(position, zeros, size_t(std::min<int64_t>(sizeof zeros, end - position)))) {
                return false;
            }
        }
        return true;
    }
    bool truncate(int64_t length) const { return sys::ftruncate(file, length) == 0; }
    bool sync() const { return sys::fsync(file) == 0; }
    int64_t control(uint32_t command, void* argument) const { return sys::ioctl(file, command, argument); }
    bool close() { return sys::close(std::exchange(file, -1)) == 0; }

  private:
    int file = -1;
};
