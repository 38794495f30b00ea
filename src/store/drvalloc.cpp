#include "store/drvalloc.h"

#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <mutex>

namespace {

std::mutex file_lock; // one changes the files at a time

std::string file_of(const std::string& mount) {
    const bool is_usb = str_nicmp(mount, "/udd", 4) == 0;
    return is_usb ? "/appdrive/etc/usb_allocation.dat" : "/appdrive/etc/drv_allocation.dat";
}

uint32_t parse_uses(std::string_view text) {
    uint32_t uses = 0;
    while (!text.empty()) {
        const std::string_view word = text.substr(0, text.find(','));
        text.remove_prefix(std::min(word.size() + 1, text.size()));
        uses |= equal_without_case(word, "video") ? uint32_t(DRIVE_FOR_VIDEO) : 0;
        uses |= equal_without_case(word, "appdrive") ? uint32_t(DRIVE_FOR_APPLICATION) : 0;
    }
    return uses;
}

// The line of this drive, taken out of the text; empty without one.
std::string take_line(std::string& text, const std::string& mount) {
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
        std::string_view rest = std::string_view(text).substr(start, end - start);
        if (equal_without_case(str_take_word(rest), mount)) {
            const std::string line(str_trimmed(rest));
            text.erase(start, end - start);
            return line;
        }
        start = end;
    }
    return "";
}

} // namespace

uint32_t drv_alloc_get(const std::string& mount) {
    std::string text;
    read_whole_file(file_of(mount).c_str(), text);
    return parse_uses(take_line(text, mount));
}

int vid_allocate(const std::string& mount) {
    std::lock_guard guard(file_lock);
    const std::string path = "/SAFE_UPD" + file_of(mount);
    std::string text;
    read_whole_file(path.c_str(), text);
    const bool serves = parse_uses(take_line(text, mount)) & DRIVE_FOR_APPLICATION;
    text += mount + (serves ? " VIDEO,APPDRIVE\n" : " VIDEO\n");
    log_printf(LOG_DEBUG, "DRV_ALLOC: Allocating drive %s as type %d\n", mount.c_str(), DRIVE_FOR_VIDEO);
    fs_mktree(path.c_str());
    return write_whole_file(path.c_str(), text);
}
