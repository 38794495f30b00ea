#include "logs/eventpipe.h"

#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/eeprom.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <string>

namespace {

constexpr size_t LONGEST_LINE = 1024;
constexpr uint32_t SECONDS_BEFORE = 2;
constexpr uint32_t SECONDS_AFTER = 8;

struct event_source {
    const char* pipe;
    const char* thread;
    bool (*parse)(std::string_view line, event_entry& entry);
    int reading_end = -1;
};
event_source sources[] = {
    {"/tool/spipe/dbase", "DBASE", event_from_line},
    {"/tool/spipe/csv_sms", "CSV_SMS", event_from_report},
};

bool take_comma(std::string_view& line) {
    const bool there = line.starts_with(',');
    line.remove_prefix(there);
    return there;
}

template <class T> bool take_field(std::string_view& line, T& field) {
    const std::optional<T> value = take_number<T>(line);
    field = value.value_or(0);
    return value && take_comma(line);
}

// Filled with blanks behind the text
template <size_t SIZE> bool take_text(std::string_view& line, char (&field)[SIZE]) {
    const size_t end = line.find('"', 1);
    if (!line.starts_with('"') || end == line.npos) {
        return false;
    }
    std::ranges::fill(field, ' ');
    line.substr(1, end - 1).copy(field, SIZE);
    line.remove_prefix(end + 1);
    return true;
}

void take_line(const event_source& source, std::string_view line) {
    event_entry entry;
    if (line.empty()) {
        return;
    }
    log_printf(LOG_DEBUG, "DATABASE2: %.*s\n", int(line.size()), line.data());
    if (source.parse(line, entry)) {
        dbase_add_entry(entry, entry.time != 0);
    }
}

void read_lines(const event_source& source) {
    std::string text;
    char piece[4096];
    for (ssize_t length; (length = sys::read(source.reading_end, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(length));
        size_t start = 0;
        for (size_t end; (end = std::min(text.find('\n', start), start + LONGEST_LINE)) < text.size();
             start = end + 1) {
            take_line(source, std::string_view(text).substr(start, end - start));
        }
        text.erase(0, start);
    }
}

} // namespace

void event_pipe_open() {
    for (event_source& source : sources) {
        source.reading_end = sys::open(source.pipe, sys::open_read);
    }
}

void event_pipe_start() {
    for (const event_source& source : sources) {
        zqthread_create(source.thread, [&source] { read_lines(source); });
    }
}

bool event_from_line(std::string_view line, event_entry& entry) {
    entry = {};
    if (!take_field(line, entry.time) || !take_field(line, entry.utc_offset) ||
        !take_field(line, entry.camera) || !take_text(line, entry.text) || !take_comma(line) ||
        !take_text(line, entry.text2)) {
        return false;
    }
    entry.type = EVENT_SYSTEM;
    if (take_comma(line)) {
        entry.type = take_number<uint32_t>(line).value_or(EVENT_SYSTEM);
    }
    entry.after = SECONDS_AFTER;
    entry.before = SECONDS_BEFORE;
    entry.status = EVENT_CLOSED;
    return true;
}

bool event_from_report(std::string_view line, event_entry& entry) {
    char word[sizeof entry.text];
    char name[sizeof entry.text];
    char place[sizeof entry.text2];
    entry = {};
    if (!take_text(line, word) || !take_comma(line) || !take_text(line, name) || !take_comma(line) ||
        !take_field(line, entry.time)) {
        return false;
    }
    for (int real = 0; real < 4; ++real) { // latitude, longitude, speed and course
        line.remove_prefix(std::min(line.find(','), line.size()));
        if (!take_comma(line)) {
            return false;
        }
    }
    if (!take_text(line, place)) {
        return false;
    }
    set_field(entry.text, std::string(str_trimmed({word, sizeof word})) + " " +
                              std::string(str_trimmed({name, sizeof name})));
    set_field(entry.text2, str_trimmed({place, sizeof place}));
    entry.utc_offset = utc_offset_at(entry.time);
    entry.type = EVENT_SYSTEM;
    entry.status = EVENT_CLOSED;
    return true;
}
