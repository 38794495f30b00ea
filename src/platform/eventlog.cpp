#include "platform/eventlog.h"

#include "platform/format.h"
#include "platform/log.h"
#include "platform/unitclock.h"

#include <algorithm>
#include <cstdarg>
#include <mutex>
#include <string>
#include <vector>

namespace {

constexpr size_t EVENT_SIZE = 256;
constexpr size_t SECURITY_SIZE = 128;
constexpr size_t USER_SIZE = 1000;

// Lines that came before the log was kept wait here; what does not fit is counted.
class early_lines {
  public:
    void put(const std::string& line) {
        std::lock_guard guard(lock);
        if (sink) {
            sink(line.c_str());
        } else if (lines.size() < MOST) {
            lines.push_back(line);
        } else {
            dropped++;
        }
    }

    void hand_over(log_sink taker) {
        std::lock_guard guard(lock);
        sink = taker;
        for (const std::string& line : lines) {
            sink(line.c_str());
        }
        lines.clear();
        if (dropped) {
            sink(strprintf("System-Error : %d lines are missing\r\n", dropped).c_str());
            dropped = 0;
        }
    }

  private:
    static constexpr size_t MOST = 100;

    std::mutex lock;
    log_sink sink = nullptr;
    std::vector<std::string> lines;
    int dropped = 0;
};

early_lines events;
early_lines security;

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

int write_event(const std::string& line) {
    events.put(line);
    return int(line.size());
}

} // namespace

int errlog_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_cut(EVENT_SIZE, format, arguments);
    va_end(arguments);
    const int32_t now = time_current_secs();
    return write_event(text + errlog_time_string(now) + " " + utc_offset_text() + "\r\n");
}

int errlog_printf_plain(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_cut(EVENT_SIZE, format, arguments);
    va_end(arguments);
    return write_event(text + "\r\n");
}

std::string errlog_time_string(int32_t utc) {
    return local_time_text(utc, " at %H:%M:%S on %d-%m-%Y");
}

int user_log(user_log_category category, const char* user, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_cut(USER_SIZE, format, arguments);
    va_end(arguments);
    const unsigned last = unsigned(user_log_category::event_unknown);
    log_printf(LOG_USER, "USER_LOG: %s, %s, %s\n", category_names[std::min(unsigned(category), last)],
               user && *user ? user : "not authenticated", text.c_str());
    return 0;
}

int seclog_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = format_cut(SECURITY_SIZE, format, arguments);
    va_end(arguments);
    std::replace_if(
        text.begin(), text.end(), [](char byte) { return byte == '\r' || byte == '\n'; }, ' ');
    log_printf(LOG_DEBUG, "SECLOG: %s\r\n", text.c_str());
    security.put(text);
    return int(text.size());
}

void errlog_set_sink(log_sink sink) {
    events.hand_over(sink);
}

void seclog_set_sink(log_sink sink) {
    security.hand_over(sink);
}
