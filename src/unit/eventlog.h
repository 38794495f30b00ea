#pragma once

// The operational logs, callable before the modules that keep them have started and without waiting.

#include "hub/sysvar.h"
#include "hub/userlog.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

// Shown as the variable last_critical_warning, with a running number.
void set_last_critical_warning(const char* text);

// System event log: one line with the local time and the UTC offset behind it; the plain form without them.
// They return the length of the line.
int errlog_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
int errlog_printf_plain(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Which lines errlog_printf() writes, a bit for each kind. At the start it is all, and other lines always
// are.
enum errlog_option : uint32_t { ERRLOG_ALARMS = 0x8, ERRLOG_CONNECTIONS = 0x10 };
void errlog_logging(uint32_t options);
std::string errlog_time_string(int32_t utc); // " at 14:03:09 on 05-03-2012", local time

// What the drive code says about the failure that it reports with EXCEPTION_DISK.
extern sv_text<80> disk_failure_text;

// Categories of the user log that are written, a bit each; without bit 0 none is.
extern std::atomic<uint32_t> user_log_categories;
const char* user_log_category_name(user_log_category category);

int seclog_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Lines on their way to the one task that writes them to a file. What comes before that task has started, or
// while the file can't be written, waits; lines that find no room are counted, and the text says how many.
// With stamps each line begins with its time: "4F54AAC0:".
class line_queue {
  public:
    explicit line_queue(bool with_stamps = false) : stamped(with_stamps) {}

    void put(std::string_view line);

    // For who may bring many: half of the room is for others.
    void wait_for_room(int ms);

    // For the task: waits for text and takes all of it. What it could not write it reports as stuck.
    std::string take();
    void set_stuck();

    // Waits until everything put before has been written, or is stuck.
    bool flush(int ms);

  private:
    std::string stamp() const;

    const bool stamped;
    std::mutex lock;
    std::condition_variable changed;
    std::string text;
    int missing = 0;
    bool started = false;
    bool writing = false;
};

extern line_queue errlog_lines;
extern line_queue seclog_lines;
extern line_queue user_log_lines;
