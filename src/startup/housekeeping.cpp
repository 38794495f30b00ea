#include "startup/housekeeping.h"

#include "base/files.h"
#include "base/text.h"
#include "drives/drives.h"
#include "hub/config.h"
#include "logs/sidelogs.h"
#include "net/daemon.h"
#include "net/listener.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/unitvars.h"
#include "unit/eventlog.h"
#include "unit/exceptions.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <vector>

namespace {

constexpr size_t KIB = 1024;
constexpr size_t MIB = 1024 * KIB;
constexpr size_t LEAST_FREE_HEAP = 3 * MIB; // below it a restart may be the only cure
constexpr size_t LEAST_BLOCK = MIB;
constexpr size_t MOST_KEPT = 128 * MIB; // of what was freed
constexpr size_t MOST_EXCEPTION_LOGS = 10;

struct log_file {
    std::string name;
    int64_t size;
    int64_t modified;
};

void watch_memory() {
    static bool refusing = false;
    static bool reported = false;
    const heap_usage heap = heap_statistics();
    const bool low = heap.free < daemon_least_free_heap();
    if (low != refusing) {
        refusing = low;
        listener_refuse_new(low);
        log_printf(LOG_DEBUG,
                   low ? "MAIN: Disabling new connections at critically low memory (%zuKB)\n"
                       : "MAIN: Reenabling new connections due to improved memory (%zuKB)\n",
                   heap.free / KIB);
        if (heap.free < LEAST_FREE_HEAP) {
            errlog_printf("Free memory critically low, may restart to recover");
        }
    }
    if (heap.largest_free < LEAST_BLOCK && !reported) {
        reported = true;
        system_exception(EXCEPTION_HEAP_LOW);
    }
}

// After a burst, such as many replays at once. To touch memory again costs much, so what comes and goes all
// the time stays.
void give_memory_back() {
    static size_t most = 0; // in use since the last time
    const size_t used = heap_in_use();
    most = std::max(most, used);
    if (used + MOST_KEPT < most) {
        most = used;
        heap_give_back();
    }
}

void report_memory() {
    static heap_usage least = {0, 0, SIZE_MAX, 0, SIZE_MAX};
    const heap_usage heap = heap_statistics();
    least.free = std::min(least.free, heap.free);
    least.largest_free = std::min(least.largest_free, heap.largest_free);
    log_printf(LOG_DEBUG,
               "MAIN: memory total %zuM, current (free %zuM, max %zuM), minimum (free %zuM, max %zuM)\n",
               heap.total / MIB, heap.free / MIB, heap.largest_free / MIB, least.free / MIB,
               least.largest_free / MIB);
    heap_mgr_report("IMG_HEAP");
    if (const uint32_t dropped = dropped_img_requests) {
        log_printf(LOG_DEBUG, "MAIN: dropped %u image requests due to slow client\n", dropped);
    }
}

std::vector<log_file> files_in(const std::string& folder) {
    std::vector<log_file> files;
    sys::directory* logs = sys::opendir(folder.c_str());
    if (!logs) {
        return files;
    }
    sys::directory_entry entry;
    while (sys::readdir(logs, &entry)) {
        sys::file_status status;
        if (!entry.is_directory && sys::stat((folder + "/" + entry.name).c_str(), &status) == 0) {
            files.push_back({entry.name, status.size, status.modified});
        }
    }
    sys::closedir(logs);
    std::sort(files.begin(), files.end(),
              [](const log_file& a, const log_file& b) { return a.modified < b.modified; });
    return files;
}

// Dated files carry their day in the name; the others are kept small by those who write them.
bool is_dated(const log_file& file) {
    return std::count_if(file.name.begin(), file.name.end(), is_digit) >= 6;
}

// What was logged before a restart: the name is the date alone.
bool is_exception_log(const log_file& file) {
    return is_digit(file.name[0]);
}

void tidy_log_drive(int64_t most) {
    const std::string drive = log_drive.get();
    const std::string folder = "/" + drive + "/logs";
    std::vector<log_file> files = files_in(folder);
    int64_t total = 0;
    for (const log_file& file : files) {
        total += file.size;
    }
    if (total < most) {
        return;
    }
    std::erase_if(files, [](const log_file& file) { return !is_dated(file); });
    std::vector<log_file> exceptions;
    std::copy_if(files.begin(), files.end(), std::back_inserter(exceptions), is_exception_log);
    if (exceptions.size() > MOST_EXCEPTION_LOGS) {
        log_printf(LOG_DEBUG, "MAIN: log directory '%s/logs' %dMiB, deleting some old exception logs\n",
                   drive.c_str(), int(total / int64_t(MIB)));
        exceptions.resize(exceptions.size() - MOST_EXCEPTION_LOGS);
        for (const log_file& file : exceptions) {
            sys::unlink((folder + "/" + file.name).c_str());
        }
    } else if (!files.empty()) {
        const bool gone = sys::unlink((folder + "/" + files[0].name).c_str()) == 0;
        log_printf(LOG_DEBUG,
                   gone ? "MAIN: log directory '%s/logs' %dMiB, deleting oldest file '%s'\n"
                        : "MAIN: log directory '%s/logs' %dMiB, failed to delete oldest file '%s'\n",
                   drive.c_str(), int(total / int64_t(MIB)), files[0].name.c_str());
    }
}

void log_time(int32_t now) {
    log_printf(LOG_DEBUG, "MAIN: %s %s\n", local_time_text(now, "%c").c_str(), utc_offset_text().c_str());
}

} // namespace

void housekeeping_start() {
    if (safe_mode() == SAFE_MODE_OFF) {
        timerfn_add_moment_hook(10, 0, [](int32_t) { watch_memory(); });
    }
    timerfn_add_moment_hook(10, 5, [](int32_t) { give_memory_back(); });
    timerfn_add_moment_hook(60, 10, [](int32_t) { report_memory(); });
    timerfn_add_moment_hook(3600, 0, log_time);
    timerfn_add_moment_hook(3600, 60, [](int32_t) { tidy_log_drive(log_dir_limit); });
    // Many who are busy fill a card within the hour.
    timerfn_add_moment_hook(60, 40, [](int32_t) { tidy_log_drive(int64_t(log_dir_limit) * 2); });
}
