#include "logs/seclog.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/descriptor.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "logs/logfolder.h"
#include "logs/logwriter.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"

#include <algorithm>

namespace {

constexpr const char* PATH = "/logdrive/logs/seclog.log";
constexpr int RECORDS = 16384; // the first is the header, the others are a ring
constexpr int RECORD_SIZE = 128;
constexpr int64_t FILE_SIZE = int64_t(RECORDS) * RECORD_SIZE;
constexpr size_t TEXT_PLACE = 9;
constexpr size_t TEXT_SIZE = 117;
constexpr int FLUSH_MS = 2000;

sv_text<64> last_database_event;
std::atomic<uint32_t> warn_extension_ms;
std::atomic<int> hold_seconds; // until the zone input is released

// Every record ends with a line feed and a zero.
std::string record_of(std::string_view text) {
    std::string record(text.substr(0, TEXT_PLACE + TEXT_SIZE));
    record.resize(RECORD_SIZE, '\0');
    record[RECORD_SIZE - 2] = '\n';
    return record;
}

std::string header_record(int next) {
    return record_of(strprintf("%08X:%d:%d:%d", time_current_secs(), next, RECORDS, RECORD_SIZE));
}

int next_record(const std::string& header) {
    unsigned time = 0;
    int next = 0;
    int records = 0;
    int size = 0;
    std::sscanf(header.c_str(), "%x:%d:%d:%d", &time, &next, &records, &size);
    if (records != RECORDS || size != RECORD_SIZE) {
        log_printf(LOG_DEBUG, "SECLOG: # records (%d<->%d) or record length (%d<->%d) discrepency\n", RECORDS,
                   records, RECORD_SIZE, size);
    }
    return next >= 1 && next < RECORDS ? next : 1;
}

bool make_file() {
    sys::file_status status;
    if (sys::stat(PATH, &status) == 0 && status.size >= FILE_SIZE) {
        return true;
    }
    if (fs_get_free_space("/logdrive") < FILE_SIZE) {
        log_printf(LOG_DEBUG, "SECLOG: not enough free space for the security logfile %s\n", PATH);
        return false;
    }
    log_printf(LOG_DEBUG, "SECLOG: Creating %s, size %lld\n", PATH, static_cast<long long>(FILE_SIZE));
    std::string records; // of one that was cut
    if (!read_whole_file(PATH, records) || records.size() < RECORD_SIZE) {
        records = header_record(1);
    }
    records.resize(size_t(FILE_SIZE));
    sys::unlink(PATH);
    if (create_contiguous(PATH, FILE_SIZE) == 0) {
        log_printf(LOG_DEBUG, "SECLOG: Failed to create %s\n", PATH);
        return false;
    }
    const descriptor file(PATH, sys::open_read | sys::open_write);
    return file && file.write(0, records.data(), records.size());
}

// Takes from the text what it has written.
bool write_records(std::string& text) {
    if (!make_file()) {
        return false;
    }
    const descriptor file(PATH, sys::open_read | sys::open_write);
    if (!file) { // its drive takes no writes, or somebody else writes into it
        log_printf(LOG_DEBUG, "SECLOG: failed to open %s\n", PATH);
        return false;
    }
    std::string header(RECORD_SIZE, '\0');
    file.read(0, header.data(), header.size());
    int next = next_record(header);
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        const std::string record = record_of(line.substr(0, line.find('\r')));
        if (!file.write(int64_t(next) * RECORD_SIZE, record.data(), record.size())) {
            return false;
        }
        next = next + 1 < RECORDS ? next + 1 : 1;
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    header = header_record(next);
    if (!file.write(0, header.data(), header.size())) {
        return false;
    }
    text.clear();
    return true;
}

struct time_range {
    int32_t from;
    int32_t to;
};

// One time alone means from then until now.
time_range range_of(int32_t start, int32_t end) {
    const int32_t earlier = std::min(start, end);
    const int32_t later = std::max(start, end);
    if (earlier == 0 || earlier == later) {
        return {later, time_current_secs()};
    }
    return {earlier, later};
}

// The command

constexpr const char* USAGE =
    "Usage: print_seclog [-f output file] [-s start time] [-e end time] [-n number of records]\r\n"
    "\toutput file will be on <data drive>/logs or to stdout if not specified\r\n";
constexpr int USUAL_COUNT = 10;

// A number as people type it, decimal or with "0x"; says what is wrong with another one.
std::optional<int32_t> number_option(const std::string& text, const char* name, int32_t most) {
    const bool hex = text.starts_with("0x") || text.starts_with("0X");
    const std::optional<int64_t> value =
        whole_number<int64_t>(std::string_view(text).substr(hex ? 2 : 0), hex ? 16 : 10);
    if (!value) {
        console_printf("\"%s\" bad value for %s", text.c_str(), name);
    } else if (*value < 0) {
        console_printf("%s must be >= %d", name, 0);
    } else if (*value > most) {
        console_printf("%s must be <= %d", name, most);
    } else {
        return int32_t(*value);
    }
    return {};
}

void print_seclog(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    cmd_getopt_state state;
    std::optional<int32_t> start = 0;
    std::optional<int32_t> end = 0;
    std::optional<int32_t> count = 0;
    std::string file;
    for (int letter; (letter = cmd_getopt(state, words, "e:f:n:s:?")) != -1;) {
        const int32_t now = time_current_secs();
        switch (letter) {
        case 'e':
            end = number_option(state.argument, "end time", now);
            break;
        case 's':
            start = number_option(state.argument, "start time", now);
            break;
        case 'n':
            count = number_option(state.argument, "number of records", RECORDS);
            break;
        case 'f':
            file = state.argument;
            break;
        default:
            console_printf("%s", USAGE);
            return;
        }
    }
    if (!start || !end || !count) {
        return;
    }
    std::string text;
    for (const std::string& line : seclog_lines_between(*start, *end, *count ? *count : USUAL_COUNT)) {
        text += line + "\n";
    }
    write_or_show("/logdrive", file, text);
}

void every_second(int32_t, uintptr_t) {
    if (hold_seconds > 0 && --hold_seconds == 0) {
        system_zone_input_set(ZONE_INPUT_SECURITY, false);
    }
}

void tell_database(int camera, std::string_view event) {
    static std::atomic<int> number = 0;
    event_entry entry = {};
    entry.camera = uint32_t(camera);
    set_field(entry.text, event);
    entry.type = EVENT_SECURITY;
    entry.after = 1;
    entry.status = EVENT_CLOSED;
    dbase_add_entry(entry);
    const std::string where = camera ? strprintf(" (Cam %d)", camera) : "";
    last_database_event.set(std::to_string(number++) + ": " + std::string(event) + where);
    sysvar_changed("sec_last_db_entry");
}

} // namespace

void seclog_init() {
    create_sysvars<SV_SYSTEM>({
        {"sec_last_db_entry", last_database_event, SV_READ_ONLY | SV_NO_STORE},
        {"security_warn_extension_ms", warn_extension_ms, 4000},
    });
    tn_cmd_add("SECLOG", print_seclog, "Display some or all of the security logfile \r\n");
    timerfn_add_second_hook(every_second, 0);
    log_writer_start("SECLOG", seclog_lines, write_records);
    stop_hook_add("security log", [] { seclog_lines.flush(LOG_STOP_MS); });
}

std::vector<std::string> seclog_lines_between(int32_t start, int32_t end, int most) {
    std::vector<std::string> lines;
    const time_range range = range_of(start, end);
    seclog_lines.flush(FLUSH_MS);
    std::string records;
    if (most <= 0 || !read_whole_file(PATH, records) || records.size() < size_t(FILE_SIZE)) {
        return lines;
    }
    const int next = next_record(records);
    for (int i = 1; i < RECORDS && int(lines.size()) < most; ++i) {
        const int number = (next - 1 - i + RECORDS - 1) % (RECORDS - 1) + 1;
        std::string_view record = std::string_view(records).substr(size_t(number) * RECORD_SIZE, RECORD_SIZE);
        record = record.substr(0, std::min(record.find('\0'), TEXT_PLACE + TEXT_SIZE));
        const std::optional<uint32_t> time = take_number<uint32_t>(record, 16);
        if (!time || !record.starts_with(':')) {
            continue; // never written, or damaged
        }
        if (*time != 0 && int64_t(*time) >= range.from && int64_t(*time) <= range.to) {
            lines.push_back(local_time_text(*time, "%a %d %b %Y %H:%M:%S") + " : " +
                            std::string(record.substr(1)));
        }
    }
    return lines;
}

void seclog_zone_event(unsigned where, int camera, std::string_view event, std::string_view log_text) {
    if (where & SECURITY_TO_DATABASE && !event.empty()) {
        tell_database(camera, event);
    }
    if (where & SECURITY_TO_ZONE) {
        hold_seconds = int(warn_extension_ms / 1000 + 1);
        system_zone_input_set(ZONE_INPUT_SECURITY, true);
    }
    if (where & SECURITY_TO_LOG && !log_text.empty()) {
        seclog_printf("%s", std::string(log_text).c_str());
    }
}
