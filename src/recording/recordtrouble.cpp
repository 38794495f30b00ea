#include "recording/recordtrouble.h"

#include "board/hostfile.h"
#include "drives/allocation.h"
#include "drives/diskmonitor.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/task.h"
#include "pictures/recordprofiles.h"
#include "store/storestart.h"
#include "store/writing.h"
#include "unit/eventlog.h"
#include "unit/events.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <algorithm>
#include <atomic>
#include <mutex>

using namespace std::chrono_literals;

notice<std::string> record_trouble_changed("record trouble");

namespace {

constexpr auto EVERY = 1s;
constexpr auto PATIENCE = 5s;
constexpr size_t LONGEST = 64;
constexpr const char* TOO_SLOW = "This machine is too slow";
constexpr uint32_t MANY_LEFT_OUT = 50; // pictures
constexpr uint32_t REMEMBERED = 120;   // seconds: they are noticed together, once others come
constexpr int MANY = 5;                // seconds with losses; as many without make up for them

sv_text<LONGEST> trouble;
sv_text<LONGEST> shortage;
std::atomic<uint32_t> lost = 0; // pictures, since the last look
std::mutex lock;
std::string& slow_line = *new std::string; // to this unit
uint32_t left_out = 0;                     // less one each second
soon_task& watcher = *new soon_task;       // it runs as long as the program

// A camera that nobody gave a disk leaves recording to its recorder.
bool ought_to_record() {
    mask64 cameras = record_profiles_mask() & ~camfail_get_mask();
    for (const int camera : mask64(cameras)) {
        cameras.put(camera, fs_domain_has_camera(domain_index::primary, camera));
    }
    return !cameras.empty() && (config.recorder || !drv_allocations().empty());
}

// Before the first drive is there nobody takes pictures that could be lost.
std::string why_not_begun() {
    static os_clock::time_point well = os_clock::now();
    if (fs_is_written(domain_number::primary) || !ought_to_record()) {
        well = os_clock::now();
    }
    if (os_clock::now() - well < PATIENCE) {
        return "";
    }
    return disk_monitor_wait(0) ? fs_get_realm_trouble(domain_number::primary) : "The disk is being checked";
}

// A moment in which much happens at once is no trouble.
bool is_too_slow() {
    static int seconds = 0;
    static bool too_slow = false;
    seconds = std::clamp(seconds + (lost.exchange(0) > 0 ? 1 : -1), 0, 2 * MANY);
    too_slow = seconds >= MANY || (too_slow && seconds > 0);
    return too_slow;
}

std::string find_slow_line() {
    static bool too_slow = false;
    std::lock_guard guard(lock);
    too_slow = left_out >= MANY_LEFT_OUT || (too_slow && left_out > 0);
    left_out -= left_out > 0 ? 1 : 0;
    return too_slow ? "The line to " + slow_line + " is too slow" : "";
}

std::string find_trouble() {
    for (const domain_number domain : {domain_number::primary, domain_number::secondary}) {
        if (const std::string found = fs_get_write_trouble(domain); !found.empty()) {
            return found;
        }
    }
    const std::string found = why_not_begun();
    const std::string line = find_slow_line();
    return !found.empty() ? found : is_too_slow() ? TOO_SLOW : line;
}

void tell(const std::string& state, const std::string& why) {
    const std::string sentence = why.empty() ? state : state + ": " + why;
    errlog_printf("%s", sentence.c_str());
    host_say(sentence + ".");
    event_line_write(time_current_secs(), 0, why.empty() ? state : why, why.empty() ? "" : state);
    record_trouble_changed.tell(sentence);
}

void look_for_room() {
    const std::string now = fs_lacks_room() ? "The disk of this machine is full" : "";
    if (now != shortage.get()) {
        shortage.set(now);
        sysvar_changed("record_shortage");
        tell(now.empty() ? "There is room again" : "Recordings get shorter", now);
    }
}

// A disk that has just come has not been written yet: another reason counts once it lasts.
bool is_settled(const std::string& now) {
    static std::string last;
    static os_clock::time_point since;
    if (now != last) {
        last = now;
        since = os_clock::now();
    }
    return now.empty() || trouble.get().empty() || os_clock::now() - since >= PATIENCE;
}

soon_task::duration look() {
    const std::string now = find_trouble();
    if (is_settled(now) && now != trouble.get()) {
        trouble.set(now);
        sysvar_changed("record_trouble");
        tell(now.empty()                 ? "Recording goes on"
             : now.ends_with("too slow") ? "Pictures are lost"
                                         : "Nothing is recorded",
             now);
    }
    look_for_room();
    return EVERY;
}

} // namespace

std::string record_trouble() {
    return trouble.get();
}

void record_trouble_note_lost(uint32_t pictures) {
    lost += pictures;
}

void record_trouble_note_left_out(uint32_t pictures, const std::string& unit) {
    std::lock_guard guard(lock);
    left_out = std::min(left_out + pictures, REMEMBERED);
    slow_line = unit;
}

void record_trouble_init() {
    create_sysvar(SV_SYSTEM, {"record_trouble", trouble, SV_READ_ONLY | SV_NO_STORE});
    create_sysvar(SV_SYSTEM, {"record_shortage", shortage, SV_READ_ONLY | SV_NO_STORE});
    if (safe_mode() != SAFE_MODE_OFF) {
        trouble.set("The unit is in safe mode");
    }
}

void record_trouble_start() {
    watcher.start("RECTROUBLE", look);
    watcher.run_soon();
}
