#include "fs/wholefile.h"

#include "platform/files.h"

bool read_whole_file(const char* path, std::string& text) {
    text.clear();
    const int file = sys::open(path, sys::open_read);
    if (file < 0) {
        return false;
    }
    char piece[4096];
    ssize_t size;
    while ((size = sys::read(file, piece, sizeof piece)) > 0) {
        text.append(piece, size_t(size));
    }
    sys::close(file);
    return size == 0;
}

bool write_whole_file(const char* path, std::string_view text) {
    const int file = sys::open(path, sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        return false;
    }
    const bool written = sys::write(file, text.data(), text.size()) == ssize_t(text.size());
    return sys::close(file) == 0 && written;
}
