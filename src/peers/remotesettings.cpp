#include "peers/remotesettings.h"

#include "base/number.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "os/task.h"
#include "peers/commands.h"
#include "pictures/addtext.h"
#include "sysvars/notify.h"
#include "video/cameras.h"

#include <algorithm>
#include <deque>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr size_t MOST_LINES = 1000; // that wait while a unit doesn't answer
constexpr auto PAUSE = 5s;

struct text_line {
    camera_number camera;
    std::string text;
};
std::mutex lock;
std::deque<text_line>& lines = *new std::deque<text_line>;
soon_task& text_sender = *new soon_task;
soon_task& settings_sender = *new soon_task;

// What a camera's unit was told last, with the unit and its camera's number
struct known_settings {
    std::string activity, motion;
};
std::atomic<bool> all_due = false;
std::array<known_settings, MAX_CAMERAS>& known = *new std::array<known_settings, MAX_CAMERAS>;

void take_line(int channel, std::string_view text) {
    const auto camera = camera_number::at(channel);
    if (get_cam_mode(camera) != CAMERA_REMOTE) {
        return;
    }
    std::lock_guard guard(lock);
    if (lines.size() < MOST_LINES) {
        lines.push_back({camera, std::string(text)});
        text_sender.run_soon();
    }
}

soon_task::duration send_lines() {
    for (;;) {
        text_line line;
        {
            std::lock_guard guard(lock);
            if (lines.empty()) {
                return soon_task::DONE;
            }
            line = std::move(lines.front());
            lines.pop_front();
        }
        ip_stream_send_text(camera_source_host(line.camera), get_camera_source(line.camera).number,
                            line.text);
    }
}

std::vector<uint32_t> numbers_of(const std::string& name) {
    std::string text;
    std::vector<uint32_t> numbers;
    if (echo_ssi_var(name.c_str(), text) == 0) {
        for (const std::string_view item : str_split(text, ",")) {
            numbers.push_back(leading_number<uint32_t>(item).value_or(0));
        }
    }
    return numbers;
}

uint32_t element(const std::vector<uint32_t>& numbers, camera_number camera) {
    return camera.index() < numbers.size() ? numbers[camera.index()] : 0;
}

// The numbers behind the first, which is that of the camera
template <class T> bool copy_settings(const std::string& name, T& to) {
    const std::vector<uint32_t> numbers = numbers_of(name);
    if (numbers.size() != to.size() + 1) {
        return false;
    }
    std::ranges::transform(numbers.begin() + 1, numbers.end(), to.begin(),
                           [](uint32_t number) { return typename T::value_type(number); });
    return true;
}

template <class SETUP>
bool send_if_new(camera_number camera, const SETUP& setup, std::string& last,
                 int (*send)(const std::string&, SETUP)) {
    const std::string host = camera_source_host(camera);
    const std::string now = host + std::string(reinterpret_cast<const char*>(&setup), sizeof setup);
    if (now == last) {
        return true;
    }
    const bool done = send(host, setup) == 0;
    last = done ? now : "";
    return done;
}

bool send_settings(camera_number camera) {
    const auto number = uint32_t(get_camera_source(camera).number);
    peer_activity_setup activity = {};
    activity.camera = number;
    activity.enable = element(numbers_of("act_actions"), camera) != 0 ? 1 : 0;
    activity.sensitivity = element(numbers_of("act_sensitivity"), camera);
    peer_motion_setup motion = {};
    motion.camera = number;
    motion.own_camera = uint32_t(camera.number());
    for (const char* wanted : {"vmd_enable", "ip_stream_vmd_enable"}) { // here, and where it is passed on to
        const std::vector<uint32_t> cameras = numbers_of(wanted);
        motion.enable |= cameras.empty() ? 0 : cameras[0] >> camera.index() & 1;
    }
    const std::string index = std::to_string(camera.number());
    known_settings& last = known[camera.index()];
    const bool has_grid = copy_settings("act_mask" + index, activity.mask);
    const bool has_zones = copy_settings("vmd_chan" + index, motion.zones);
    return (!has_grid || send_if_new(camera, activity, last.activity, ip_stream_set_activity)) &&
           (!has_zones || send_if_new(camera, motion, last.motion, ip_stream_set_vmd));
}

soon_task::duration send_all_settings() {
    if (all_due.exchange(false)) {
        known = {};
    }
    bool done = true;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (get_cam_mode(camera) == CAMERA_REMOTE && !camera_source_host(camera).empty()) {
            done = send_settings(camera) && done;
        }
    }
    return done ? soon_task::DONE : PAUSE;
}

} // namespace

void remote_settings_start() {
    text_sender.start("str_text", send_lines);
    text_shown.listen(take_line);
    settings_sender.start("ip_stream_svar", send_all_settings);
    const auto changed = [](sysvar&) { settings_sender.run_soon(); };
    for (const char* name : {"act_sensitivity", "act_actions", "vmd_enable", "ip_stream_vmd_enable"}) {
        sysvar_watch(name, changed);
    }
    std::string ignored;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        for (const std::string name : {"act_mask", "vmd_chan"}) {
            if (find_sysvar_value((name + std::to_string(camera.number())).c_str(), ignored) == 0) {
                sysvar_watch((name + std::to_string(camera.number())).c_str(), changed);
            }
        }
    }
    camera_source_changed.listen([] { settings_sender.run_soon(); });
}

void remote_settings_send_again() {
    all_due = true;
    settings_sender.run_soon();
}
