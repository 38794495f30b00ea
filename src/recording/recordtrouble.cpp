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
#include <array>
#include <atomic>
#include <map>
#include <mutex>

using namespace std::chrono_literals;

notice<std::string> record_trouble_changed("record trouble");

namespace {

constexpr auto EVERY = 1s;
constexpr auto PATIENCE = 5s;
constexpr size_t LONGEST = 192; // with the name of another unit
constexpr int MANY = 5;         // seconds with losses; as many without make up for them

struct recording_trouble {
    record_loss loss = record_loss::none;
    std::string reason = {};
    std::string event = reason; // the same in 31 letters
};

sv_text<LONGEST> trouble;
std::atomic<int32_t> loss = 0; // a record_loss
sv_text<LONGEST> shortage;
std::atomic<uint32_t> lost = 0;      // pictures, since the last look
soon_task& watcher = *new soon_task; // it runs as long as the program

// What a unit left out is seen when its next picture comes, and on a slow line that takes a while each time.
// So its line stays slow for two minutes after it.
constexpr double MUCH_LEFT_OUT = MANY;            // seconds
constexpr double FORGOTTEN = MUCH_LEFT_OUT / 120; // each second
struct line_losses {
    double seconds = 0;
    bool is_slow = false;
    bool sends_too_much = false;
};
std::mutex lock;
std::map<std::string, line_losses>& lines = *new std::map<std::string, line_losses>; // by their units
std::array<mask64, RECORD_DOMAINS> unrecorded;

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

recording_trouble line_trouble(const std::string& unit, bool sends_too_much) {
    return sends_too_much
               ? recording_trouble{record_loss::some, unit + " sends too much", "Sends too much: " + unit}
               : recording_trouble{record_loss::some, unit + " or the line to it is too slow",
                                   "Too slow: " + unit};
}

recording_trouble find_line_trouble() {
    std::lock_guard guard(lock);
    recording_trouble found;
    for (auto& [unit, losses] : lines) {
        losses.is_slow = losses.is_slow || losses.seconds >= MUCH_LEFT_OUT;
        losses.seconds -= FORGOTTEN;
        found = found.reason.empty() && losses.is_slow ? line_trouble(unit, losses.sends_too_much) : found;
    }
    std::erase_if(lines, [](const auto& line) { return line.second.seconds <= 0; });
    return found;
}

recording_trouble find_camera_trouble() {
    std::lock_guard guard(lock);
    const mask64 cameras = unrecorded[0] | unrecorded[1];
    if (cameras.empty()) {
        return {};
    }
    return {record_loss::some, "Camera " + std::to_string(*cameras.begin()) + " isn't recorded"};
}

recording_trouble find_trouble() {
    for (const domain_number domain : {domain_number::primary, domain_number::secondary}) {
        if (const std::string found = fs_get_write_trouble(domain); !found.empty()) {
            return {record_loss::all, found};
        }
    }
    const std::string found = why_not_begun();
    const recording_trouble of_line = find_line_trouble();
    const bool too_slow = is_too_slow();
    return !found.empty()            ? recording_trouble{record_loss::all, found}
           : too_slow                ? recording_trouble{record_loss::some, "This machine is too slow"}
           : !of_line.reason.empty() ? of_line
                                     : find_camera_trouble();
}

void tell(const std::string& state, const std::string& why, const std::string& event) {
    const std::string sentence = why.empty() ? state : state + ": " + why;
    errlog_printf("%s", sentence.c_str());
    host_say(sentence + ".");
    event_line_write(time_current_secs(), 0, why.empty() ? state : event, why.empty() ? "" : state);
    record_trouble_changed.tell(sentence);
}

void look_for_room() {
    const std::string now = fs_lacks_room() ? "The disk of this machine is full" : "";
    if (now != shortage.get()) {
        shortage.set(now);
        sysvar_changed("record_shortage");
        tell(now.empty() ? "There is room again" : "Recordings get shorter", now, now);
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

void change(const recording_trouble& now) {
    constexpr const char* STATES[] = {"Recording goes on", "Pictures are lost", "Nothing is recorded"};
    loss = int32_t(now.loss);
    trouble.set(now.reason);
    sysvar_changed("record_loss");
    sysvar_changed("record_trouble");
    tell(STATES[size_t(now.loss)], now.reason, now.event);
}

soon_task::duration look() {
    const recording_trouble now = find_trouble();
    if (is_settled(now.reason) && now.reason != trouble.get()) {
        change(now);
    }
    look_for_room();
    return EVERY;
}

} // namespace

std::string record_trouble() {
    return trouble.get();
}

record_loss record_trouble_loss() {
    return record_loss(loss.load());
}

void record_trouble_note_lost(uint32_t pictures) {
    lost += pictures;
}

void record_trouble_note_left_out(double seconds, const std::string& unit) {
    std::lock_guard guard(lock);
    double& all = lines[unit].seconds;
    all = std::min(all + seconds, MUCH_LEFT_OUT);
}

void record_trouble_note_excess(double seconds, const std::string& unit) {
    record_trouble_note_left_out(seconds, unit);
    std::lock_guard guard(lock);
    lines[unit].sends_too_much = true;
}

void record_trouble_note_unrecorded(domain_number domain, mask64 cameras) {
    std::lock_guard guard(lock);
    unrecorded[size_t(index_of(domain))] = cameras;
}

void record_trouble_init() {
    create_sysvars<SV_SYSTEM>({
        {"record_trouble", trouble, SV_READ_ONLY | SV_NO_STORE},
        {"record_loss", loss, SV_READ_ONLY | SV_NO_STORE},
        {"record_shortage", shortage, SV_READ_ONLY | SV_NO_STORE},
    });
    if (safe_mode() != SAFE_MODE_OFF) {
        trouble.set("The unit is in safe mode");
        loss = int32_t(record_loss::all);
    }
}

void record_trouble_start() {
    watcher.start("RECTROUBLE", look);
    watcher.run_soon();
}
