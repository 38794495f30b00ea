#include "fs/wholefile.h"

#include "base/files.h"
#include "base/utf8.h"
#include "fs/fileapi.h"

#include <algorithm>
#include <mutex>
#include <span>

namespace {

bool write_file(const char* path, std::string_view text, uint32_t flags) {
    const int file = sys::open(path, sys::open_write | sys::open_create | flags);
    if (file < 0) {
        return false;
    }
    const bool written = sys::write(file, text.data(), text.size()) == ssize_t(text.size());
    return sys::close(file) == 0 && written;
}

} // namespace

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

bool read_text_file(const char* path, std::string& text) {
    const bool readable = read_whole_file(path, text);
    text.erase(0, utf8_mark_size(text));
    return readable;
}

bool read_section_file(const char* path, std::vector<text_section>& sections) {
    std::string text;
    const bool readable = read_whole_file(path, text);
    sections = read_sections(text);
    return readable;
}

bool clear_lost_sectors(std::string& text) {
    constexpr size_t SECTOR = 512;
    bool any = false;
    for (size_t at = 0; at < text.size(); at += SECTOR) {
        const std::span sector(text.data() + at, std::min(SECTOR, text.size() - at));
        if (std::ranges::all_of(sector, [](char byte) { return byte == '\xFF'; })) {
            std::ranges::fill(sector, '\0');
            any = true;
        }
    }
    return any;
}

bool write_whole_file(const char* path, std::string_view text) {
    return write_file(path, text, sys::open_truncate);
}

bool replace_whole_file(const char* path, std::string_view text) {
    const std::string beside = fs_unique_name(path, "."); // as secret as the file itself
    return finish_writing(beside, path, write_whole_file(beside.c_str(), text));
}

std::string place_to_write(const std::string& target) {
    sys::file_status status;
    const bool replaces = sys::stat(target.c_str(), &status) == 0 && status.mode & sys::mode_regular;
    return replaces ? fs_unique_name(target.substr(0, target.rfind('/') + 1).c_str(), "") : target;
}

bool finish_writing(const std::string& written, const std::string& target, bool whole) {
    if (whole && (written == target || sys::replace(written.c_str(), target.c_str()) == 0)) {
        return true;
    }
    const int error = sys::error();
    sys::unlink(written.c_str()); // half a file would pass for a whole one
    sys::set_error(error);
    return false;
}

bool append_to_log(const char* path, const char* older_path, int64_t size, std::string_view text) {
    static std::mutex lock;
    std::lock_guard guard(lock);
    sys::file_status status;
    if (sys::stat(path, &status) == 0 && status.size > size) {
        sys::unlink(older_path);
        sys::rename(path, older_path);
    }
    return write_file(path, text, sys::open_append);
}
