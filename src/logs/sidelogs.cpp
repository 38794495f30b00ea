#include "logs/sidelogs.h"

#include "base/files.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "logs/errlog.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"

#include <string>

std::atomic<uint32_t> log_filesize;
std::atomic<uint32_t> log_dir_limit;

namespace {

constexpr const char* CONNECTION_FILE = "/logdrive/logs/connect.txt";
constexpr const char* OLDER_CONNECTION_FILE = "/logdrive/logs/connect_bak.txt";
constexpr uint32_t RAPID_RESTARTS = 2;

void log_line(const std::string& line) {
    const std::string when = local_time_text(time_current_secs(), "%c") + " (" + utc_offset_text() + "): ";
    if (!append_to_log(CONNECTION_FILE, OLDER_CONNECTION_FILE, log_filesize, when + line)) {
        log_printf(LOG_DEBUG, "ERRLOG: Couldn't open %s\n", CONNECTION_FILE);
    }
}

void log_connections(int pipe) {
    std::string text;
    char piece[4096];
    for (ssize_t length; (length = sys::read(pipe, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(length));
        for (size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            log_line(text.substr(0, end + 1));
        }
    }
}

} // namespace

void connection_log_init() {
    create_sysvars<SV_SYSTEM>({
        {"log_dir_limit", log_dir_limit, 104857600, sv_within(1 << 20, UINT32_MAX)},
        {"log_filesize", log_filesize, 102400, sv_within(1024, UINT32_MAX)},
    });
    const int pipe = sys::open("/tool/spipe/connect", sys::open_read);
    zqthread_create("CONLOG", [pipe] { log_connections(pipe); });
}

void errlog_startup_log() {
    if (rtcvar_get_reboot_count() < RAPID_RESTARTS) {
        return;
    }
    log_printf(LOG_DEBUG, "ERRLOG: reboot count %u\n", rtcvar_get_reboot_count());
    append_to_log("/logdrive/logs/startup.txt", "/logdrive/logs/startup_bak.txt", log_filesize, "");
    log_printf(LOG_DEBUG, "ERRLOG: %s\r\n", errlog_debug_to_file("startup.txt").c_str());
}
