#include "unit/events.h"

#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "base/utf8.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <string>

namespace {

std::string harmless(std::string_view text, size_t size) {
    std::string field(utf8_cut(text, size));
    std::ranges::replace_if(
        field, [](char c) { return c == ',' || c == '"' || is_control(c); }, ' ');
    return field;
}

} // namespace

bool event_line_write(int32_t time, int camera, std::string_view text, std::string_view text2) {
    const std::string line = strprintf("%d,%d,%d,\"%s\",\"%s\"\r\n", time, utc_offset_at(time), camera,
                                       harmless(text, sizeof event_entry::text).c_str(),
                                       harmless(text2, sizeof event_entry::text2).c_str());
    const int file = sys::open("/tool/spipe/dbase", sys::open_write);
    if (file < 0) {
        log_printf(LOG_DEBUG, "DATABASE2: failed to open database pipe\n");
        return false;
    }
    const bool written = sys::write(file, line.data(), line.size()) == ssize_t(line.size());
    sys::close(file);
    if (!written) {
        log_printf(LOG_DEBUG, "DATABASE2: failed to write to database pipe\n");
    }
    return written;
}

bool database_write(std::string_view text, int camera) {
    return event_line_write(time_current_secs(), camera, utf8_cut(text, 31));
}
