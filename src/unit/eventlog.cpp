#include "unit/eventlog.h"

#include "base/format.h"
#include "base/text.h"
#include "os/clock.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdarg>
#include <map>
#include <utility>

line_queue errlog_lines;
line_queue seclog_lines(true);
line_queue user_log_lines(true);
std::atomic<uint32_t> user_log_categories;
sv_text<80> disk_failure_text;

namespace {

constexpr size_t QUEUE_SIZE = 262144;
constexpr size_t EVENT_SIZE = 256;
constexpr size_t SECURITY_SIZE = 128;
constexpr size_t USER_SIZE = 1000;
constexpr int LONGEST_WAIT_MS = 3000;

// Each byte of the user log has its time: nobody's flood shall cost the lines of others, or of earlier days.
constexpr auto BYTE_OF_CHANGES = std::chrono::milliseconds(4);
constexpr auto BYTE_OF_OTHERS = std::chrono::milliseconds(40);
constexpr auto MOST_AHEAD = std::chrono::hours(2);

const char* const category_names[] = {
    "startup",     "system",       "telemetry",     "ftp access",    "live mode",
    "replay mode", "archive mode", "config change", "telnet access", "event unknown",
};

std::string format_cut(size_t size, const char* format, va_list arguments) {
    std::string text(size, '\0');
    const int length = std::vsnprintf(text.data(), size, format, arguments);
    text.resize(std::min(size_t(std::max(length, 0)), size - 1));
    return text;
}

// What people send must not look like lines of the log's own.
void make_one_line(std::string& text) {
    std::ranges::replace_if(text, is_control, ' ');
}

int put_event(const std::string& line) {
    errlog_lines.put(line);
    return int(line.size());
}

std::atomic<uint32_t> errlog_options = UINT32_MAX;

bool is_wanted(std::string_view line) {
    static constexpr std::pair<std::string_view, errlog_option> kinds[] = {
        {"Alarm-Log", ERRLOG_ALARMS},
        {"Connection-Status", ERRLOG_CONNECTIONS},
    };
    return std::ranges::none_of(kinds, [line](const auto& kind) {
        return line.starts_with(kind.first) && !(errlog_options & kind.second);
    });
}

// How far the lines of a user's changes, or others that begin alike, are ahead of the time that they take.
os_clock::duration time_ahead(const std::string& whose, os_clock::duration added = {}) {
    static std::mutex lock;
    static auto& ends = *new std::map<std::string, os_clock::time_point>;
    const auto now = os_clock::now();
    std::lock_guard guard(lock);
    os_clock::time_point& end = ends[whose];
    end = std::max(end, now) + added;
    return end - now;
}

void put_user_line(bool only_looks, user_log_category category, const char* user, const char* format,
                   va_list arguments) {
    const uint32_t categories = user_log_categories;
    const unsigned number = std::min(unsigned(category), unsigned(user_log_category::event_unknown));
    if (!(categories & 1) || !(categories >> number & 1)) {
        return;
    }
    std::string text = format_cut(USER_SIZE, format, arguments);
    make_one_line(text);
    const bool known = user && *user;
    const std::string from =
        strprintf("USER_LOG: %s, %s, ", user_log_category_name(category), known ? user : "not authenticated");
    const size_t size = from.size() + text.size();
    const bool changes = known && !only_looks;
    if (changes) {
        time_ahead(user, size * BYTE_OF_CHANGES);
    } else if (time_ahead(from) > MOST_AHEAD) {
        return;
    } else if (time_ahead(from, size * BYTE_OF_OTHERS) > MOST_AHEAD) {
        text += " (too many lines: the next are left out)";
    }
    const std::string line = from + text + "\n";
    log_printf(LOG_USER, "%s", line.c_str());
    if (changes) {
        user_log_lines.wait_for_room(LONGEST_WAIT_MS);
    }
    user_log_lines.put(line);
}

} // namespace

std::string line_queue::stamp() const {
    return stamped ? strprintf("%08X:", time_current_secs()) : "";
}

void line_queue::put(std::string_view line) {
    std::lock_guard guard(lock);
    if (text.size() + line.size() > QUEUE_SIZE) {
        missing++;
        return;
    }
    text += stamp();
    text += line;
    changed.notify_all();
}

std::string line_queue::take() {
    std::unique_lock guard(lock);
    started = true;
    writing = false;
    changed.notify_all();
    changed.wait(guard, [this] { return !text.empty(); });
    writing = true;
    if (missing) {
        text += stamp() + strprintf("System-Error : %d lines are missing\r\n", missing);
        missing = 0;
    }
    changed.notify_all();
    return std::exchange(text, {});
}

void line_queue::wait_for_room(int ms) {
    std::unique_lock guard(lock);
    os_wait_for(changed, guard, std::chrono::milliseconds(ms),
                [this] { return !started || text.size() < QUEUE_SIZE / 2; });
}

void line_queue::set_stuck() {
    std::lock_guard guard(lock);
    started = false;
    changed.notify_all();
}

bool line_queue::flush(int ms) {
    std::unique_lock guard(lock);
    return os_wait_for(changed, guard, std::chrono::milliseconds(ms),
                       [this] { return !started || (text.empty() && !writing); });
}

void errlog_logging(uint32_t options) {
    errlog_options = options;
}

int errlog_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_cut(EVENT_SIZE, format, arguments);
    va_end(arguments);
    return is_wanted(text)
               ? put_event(text + errlog_time_string(time_current_secs()) + ' ' + utc_offset_text() + "\r\n")
               : 0;
}

int errlog_printf_plain(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_cut(EVENT_SIZE, format, arguments);
    va_end(arguments);
    return put_event(text + "\r\n");
}

std::string errlog_time_string(int32_t utc) {
    return local_time_text(utc, " at %H:%M:%S on %d-%m-%Y");
}

const char* user_log_category_name(user_log_category category) {
    return category_names[std::min(size_t(category), std::size(category_names) - 1)];
}

int user_log(user_log_category category, const char* user, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    put_user_line(false, category, user, format, arguments);
    va_end(arguments);
    return 0;
}

int user_log_look(user_log_category category, const char* user, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    put_user_line(true, category, user, format, arguments);
    va_end(arguments);
    return 0;
}

bool user_log_holds_up(const std::string& user) {
    return !user.empty() && time_ahead(user) > MOST_AHEAD;
}

int seclog_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = format_cut(SECURITY_SIZE, format, arguments);
    va_end(arguments);
    make_one_line(text);
    log_printf(LOG_DEBUG, "SECLOG: %s\r\n", text.c_str());
    seclog_lines.put(text + '\n');
    return int(text.size());
}
