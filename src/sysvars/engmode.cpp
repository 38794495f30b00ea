#include "sysvars/engmode.h"

#include "base/files.h"
#include "hub/config.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/exceptions.h"

#include <algorithm>
#include <atomic>
#include <string_view>

namespace {

constexpr int RESTART_MINUTES = 15;
constexpr char LOADER_FILE[] = "/appdrive/bin/loader.txt";

std::atomic<int> minutes_left = RESTART_MINUTES;
std::atomic<bool> paused = false;

// What follows the next ":" up to the end of the line. The text goes on behind the ":".
std::string take_value(std::string_view& text) {
    const size_t colon = text.find(':');
    text.remove_prefix(colon == text.npos ? text.size() : colon + 1);
    return std::string(text.substr(0, text.find_first_of("\r\n")));
}

void every_minute(int32_t) {
    if (safe_mode() == SAFE_MODE_USER_UPGRADE) {
        return;
    }
    if (paused) {
        log_printf(LOG_DEBUG, "MAIN: --SAFE MODE-- %d minutes before restart - PAUSED\n",
                   minutes_left.load());
    } else if (minutes_left < 1) {
        system_exception(EXCEPTION_SAFE_MODE_TIMER);
    } else {
        log_printf(LOG_DEBUG, "MAIN: --SAFE MODE-- %d minutes before restart\n", minutes_left.load());
        engmode_count_down();
    }
}

} // namespace

void engmode_init() {
    static std::atomic<bool> started = false;
    if (safe_mode() == SAFE_MODE_OFF || started.exchange(true)) {
        return;
    }
    log_printf(LOG_DEBUG, "ENGMODE: initialise engineering mode functions & start timer\n");
    minutes_left = RESTART_MINUTES;
    paused = false;
    timerfn_add_moment_hook(60, 0, every_minute);
}

int engmode_restart_minutes(const int* minutes) {
    if (minutes) {
        minutes_left = *minutes;
    }
    return minutes_left;
}

int engmode_count_down() {
    return --minutes_left;
}

void engmode_pause_restart(bool pause) {
    paused = pause;
}

bool engmode_restart_paused() {
    return paused;
}

loader_version engmode_loader_version() {
    const int file = sys::open(LOADER_FILE, sys::open_read);
    if (file < 0) {
        log_printf(LOG_DEBUG, "ENGMODE: failed to open %s for loader version file\n", LOADER_FILE);
        return {};
    }
    char buffer[256];
    const ssize_t length = sys::read(file, buffer, sizeof buffer);
    sys::close(file);
    std::string_view text(buffer, size_t(std::max<ssize_t>(length, 0)));
    loader_version loader;
    loader.version = take_value(text);
    loader.detail = take_value(text);
    if (const size_t end = loader.detail.find(')'); end != loader.detail.npos) {
        loader.detail.resize(end + 1);
    }
    log_printf(LOG_DEBUG, "ENGMODE: Intermediate loader version <%s / %s>\n", loader.version.c_str(),
               loader.detail.c_str());
    return loader;
}
