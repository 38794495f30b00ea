#include "alarms/vmd.h"

#include "base/format.h"
#include "board/media/ffmpeg.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/task.h"
#include "pictures/pictext.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"
#include "unit/records.h"
#include "video/cameras.h"
#include "video/capture.h"
#include "video/levels.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

notice<camera_number, mask64, const activity&> motion_found("motion found");
notice<const motion_trigger&> motion_triggered("motion triggered");
notice<camera_number, int, bool> motion_zone_changed("motion zone changed");

namespace {

using namespace std::chrono_literals;
using moment = os_clock::time_point;

constexpr auto PAUSE = 166ms;            // between two pictures of a camera
constexpr auto PAUSE_WITHOUT_INPUT = 1s; // until a camera is looked for again
constexpr auto SILENCE = 5s;             // of another unit, after which nothing is known
constexpr uint32_t ZONE_CHANGED = 2;     // the system event

// "vmd_chan1": the camera's number, then eight numbers for each zone. The last one applies them all.
constexpr int ZONE_WORDS = 8;
constexpr int CHANNEL_WORDS = 1 + MOTION_ZONES * ZONE_WORDS;

struct camera_settings {
    sv_array<int32_t, CHANNEL_WORDS> zones;
    sv_array<uint16_t, 1 + GRID_SIZE> cells; // "act_mask1": the camera's number, then the rows

    explicit camera_settings(camera_number camera) {
        zones[0] = camera.number();
        for (int zone = 0; zone < MOTION_ZONES; ++zone) {
            const int left = MOTION_WIDTH * (zone % 4) / 4;
            const int top = MOTION_HEIGHT * (zone / 4) / 4;
            const int values[ZONE_WORDS] = {left, top, left + 20, top | 14, MOTION_QUICK, 20, 20, 0};
            std::ranges::copy(values, &zones[size_t(1 + zone * ZONE_WORDS)]);
        }
        std::ranges::fill(cells, uint16_t(0xFFFF));
        cells[0] = uint16_t(camera.number());
    }

    motion_zone read_zone(int zone) const {
        const auto word = [&](int index, int least, int most) {
            return std::clamp(zones[size_t(1 + zone * ZONE_WORDS + index)].load(), least, most);
        };
        motion_zone read;
        read.left = word(0, 0, MOTION_WIDTH - 1);
        read.top = word(1, 0, MOTION_HEIGHT - 1);
        read.right = word(2, read.left, MOTION_WIDTH - 1);
        read.bottom = word(3, read.top, MOTION_HEIGHT - 1);
        read.mode = word(4, INT32_MIN, INT32_MAX);
        read.sensitivity = word(5, 1, 100);
        read.size = word(6, 1, 100);
        read.duration = word(7, 0, INT32_MAX);
        return read;
    }
};

sv_array<int32_t, MAX_CAMERAS> activity_alarms; // not 0: the grid's motion is an alarm
sv_array<uint32_t, MAX_CAMERAS> activity_levels;
sv_mask watched_cameras, cameras_for_units;
sv_mask moving_cameras, cameras_inhibited_by_zones;
soon_task& detector = *new soon_task;

int used_lines() {
    return cal_data_in_force().video_standard ? 60 : MOTION_HEIGHT;
}

class watched_camera : public capture_client, public std::enable_shared_from_this<watched_camera> {
  public:
    explicit watched_camera(camera_number number) : settings(number), camera(number) {}

    void frame_captured(captured frame) override {
        std::lock_guard guard(lock);
        answer = std::move(frame);
        state = request_state::answered;
        detector.run_soon();
    }

    void apply_zones() {
        std::lock_guard guard(lock);
        for (int zone = 0; zone < MOTION_ZONES; ++zone) {
            applied[size_t(zone)] = settings.read_zone(zone);
        }
    }

    void deliver(std::optional<mask64> zones_found, std::optional<activity> activity_found) {
        std::lock_guard guard(lock);
        zones_elsewhere = zones_found ? zones_found : zones_elsewhere;
        activity_elsewhere = activity_found ? activity_found : activity_elsewhere;
        detector.run_soon();
    }

    // On the detector's thread. Returns when it wants to be called again; an answer calls it earlier.
    moment go_on(moment now) {
        if (!is_local_camera(camera)) {
            return hear(now);
        }
        std::unique_lock guard(lock);
        if (state == request_state::answered) {
            state = request_state::none;
            due = now + PAUSE;
            const captured frame = std::exchange(answer, nullptr);
            guard.unlock();
            if (frame) {
                look(frame->view, now);
            } else {
                lose();
            }
            return due;
        }
        if (state == request_state::asked || now < due) {
            return state == request_state::asked ? now + PAUSE_WITHOUT_INPUT : due;
        }
        state = request_state::asked;
        guard.unlock();
        if (cgrab_request(camera, shared_from_this()) != 0) {
            guard.lock();
            state = request_state::none;
            due = now + PAUSE_WITHOUT_INPUT;
            guard.unlock();
            lose();
        }
        return now + PAUSE_WITHOUT_INPUT;
    }

    mask64 triggered_zones() {
        std::lock_guard guard(lock);
        return triggered;
    }

    std::string text() {
        std::lock_guard guard(lock);
        if (!present) {
            return "";
        }
        std::string lines;
        for (const int zone : triggered) {
            const motion_zone& at = applied[size_t(zone - 1)];
            lines += strprintf("Vmdzone:%d,%d,%d,%d,%d\n", zone, at.left, at.top, at.right, at.bottom);
        }
        return lines + activity_text(os_clock::now());
    }

    camera_settings settings;

  private:
    enum class request_state { none, asked, answered };

    void look(const frame_view& frame, moment now) {
        if (!shrink(frame)) {
            return;
        }
        measure();
        motion_zone_list wanted = {};
        if (watched_cameras.has(camera) || cameras_for_units.has(camera)) {
            std::lock_guard guard(lock);
            wanted = applied;
        }
        zones.set(wanted);
        grid_mask cells;
        std::copy(settings.cells.begin() + 1, settings.cells.end(), cells.begin());
        grid.set(int(activity_levels[camera.index()]), cells);

        const activity active = grid.look(image);
        keep(active.fired, now);
        const mask64 found = zones.look(image, now);
        tell_zones(found);
        tell_activity(active.seen && activity_alarms[camera.index()] != 0);
        tell_units(found, active);
    }

    moment hear(moment now) {
        std::unique_lock guard(lock);
        const auto triggered_there = std::exchange(zones_elsewhere, {});
        const auto found = std::exchange(activity_elsewhere, {});
        guard.unlock();
        if (triggered_there) {
            last_triggered_there = *triggered_there;
            tell_zones(watched_cameras.has(camera) ? *triggered_there : mask64());
        }
        if (found) {
            keep(found->fired, now);
            tell_activity(found->seen && activity_alarms[camera.index()] != 0);
            tell_units(last_triggered_there, *found);
        }
        if (triggered_there || found) {
            heard = now;
        } else if (now - heard > SILENCE) {
            lose();
        }
        return now + PAUSE_WITHOUT_INPUT;
    }

    bool is_inhibited() const { return moving_cameras.has(camera) || cameras_inhibited_by_zones.has(camera); }

    void lose() {
        zones.restart();
        grid.restart();
        tell_zones({});
        tell_activity(false);
        std::lock_guard guard(lock);
        present = false;
    }

    // The whole frame, averaged: picked pixels would flicker with the noise of the night.
    bool shrink(const frame_view& frame) {
        const frame_view small{scaled.data(), MOTION_WIDTH, lines};
        if (!scaler.scale(frame, small)) {
            return false;
        }
        for (int line = 0; line < lines; ++line) {
            std::copy_n(small.data + line * small.pitch(), MOTION_WIDTH, image[size_t(line)].begin());
        }
        return true;
    }

    // The contrast's level rises as the picture gets flatter: from its threshold on the lens may be covered.
    void measure() const {
        int64_t sum = 0, squares = 0;
        const int64_t count = int64_t(MOTION_WIDTH) * lines;
        for (int line = 0; line < lines; ++line) {
            for (const int pixel : image[size_t(line)]) {
                sum += pixel;
                squares += pixel * pixel;
            }
        }
        const double mean = double(sum) / double(count);
        const double deviation = std::sqrt(std::max(double(squares) / double(count) - mean * mean, 0.0));
        safe_set_light_level(camera, int(std::lround(mean)));
        safe_set_contrast_level(camera, 255 - int(std::lround(2 * deviation)));
    }

    void keep(const grid_mask& fired, moment now) {
        std::lock_guard guard(lock);
        present = true;
        if (is_inhibited()) {
            return;
        }
        for (size_t row = 0; row < GRID_SIZE; ++row) {
            for (size_t column = 0; column < GRID_SIZE; ++column) {
                if (fired[row] & (0x8000 >> column)) {
                    fired_at[row][column] = now;
                }
            }
        }
    }

    void tell_zones(mask64 now) {
        now = is_inhibited() ? mask64() : now;
        mask64 before;
        {
            std::lock_guard guard(lock);
            before = std::exchange(triggered, now);
        }
        for (const int zone : before ^ now) {
            motion_zone_changed.tell(camera, zone, now.has(zone));
        }
        if (!now.empty() && watched_cameras.has(camera)) {
            alarm_zone = std::bit_width(now.bits());
            tell_motion();
        }
    }

    void tell_activity(bool now) {
        now = now && !is_inhibited();
        if (now && !activity_alarm) {
            alarm_zone = ACTIVITY_ZONE;
        }
        activity_alarm = now;
        if (now) {
            tell_motion();
        }
    }

    void tell_units(mask64 found, const activity& active) const {
        if (activity_alarms[camera.index()] != 0 || cameras_for_units.has(camera)) {
            is_inhibited() ? motion_found.tell(camera, {}, {}) : motion_found.tell(camera, found, active);
        }
    }

    void tell_motion() { vmd_trigger({.camera = camera, .zone = alarm_zone}); }

    // All cells that fired since the last text. The pictures of a viewer have this text too, so that a cell
    // stays until the recorder has had its next one.
    std::string activity_text(moment now) {
        const int interval = get_record_profile_setting(PROFILE_INTERVAL, camera, RECORD_NORMAL);
        const moment since = std::min(last_text, now - std::chrono::milliseconds(interval) - PAUSE);
        last_text = now;
        std::string line = "Actmask:";
        for (const auto& row : fired_at) {
            unsigned cells = 0;
            for (const moment fired : row) {
                cells = cells << 1 | (fired > since);
            }
            line += strprintf("0x%04X,", cells);
        }
        line.back() = '\n';
        return line;
    }

    const camera_number camera;
    const int lines = used_lines();

    std::mutex lock; // for these
    request_state state = request_state::none;
    captured answer;
    moment due = {};
    motion_zone_list applied = {};
    mask64 triggered;
    bool present = false;
    std::array<std::array<moment, GRID_SIZE>, GRID_SIZE> fired_at = {};
    moment last_text = {};
    std::optional<mask64> zones_elsewhere;
    std::optional<activity> activity_elsewhere;

    // The detector's thread alone
    frame_scaler scaler;
    std::vector<uint8_t> scaled = std::vector<uint8_t>(frame_view{nullptr, MOTION_WIDTH, lines}.size());
    motion_image image = {};
    motion_zones zones;
    activity_grid grid{lines};
    int alarm_zone = ACTIVITY_ZONE;
    bool activity_alarm = false;
    moment heard = {}; // of another unit
    mask64 last_triggered_there;
};

std::vector<std::shared_ptr<watched_camera>>& cameras = *new std::vector<std::shared_ptr<watched_camera>>;

watched_camera* find(camera_number camera) {
    return camera.index() < cameras.size() ? cameras[camera.index()].get() : nullptr;
}

soon_task::duration detect() {
    moment next = os_clock::now() + PAUSE_WITHOUT_INPUT;
    for (const auto& camera : cameras) {
        next = std::min(next, camera->go_on(os_clock::now()));
    }
    return std::max(std::chrono::ceil<soon_task::duration>(next - os_clock::now()), soon_task::duration(0));
}

} // namespace

void vmd_init() {
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    const int count = config.recorder ? MAX_CAMERAS : 1; // whatever comes from the network, too
    create_sysvars<SV_VMD>({
        {"act_actions", sv_part(activity_alarms, 0, count)},
        {"act_sensitivity", sv_part(activity_levels, 0, count), 2, sv_within(0, activity_grid::LEVELS - 1)},
        {"vmd_channels", sv_get([=] { return uint32_t(count); }), shown},
        {"vmd_width", sv_get([] { return uint32_t(MOTION_WIDTH); }), shown},
        {"vmd_height", sv_get([] { return uint32_t(used_lines()); }), shown},
        {"vmd_zones", sv_get([] { return uint32_t(MOTION_ZONES); }), shown},
    });
    for (int number = 1; number <= count; ++number) {
        cameras.push_back(std::make_shared<watched_camera>(camera_number(number)));
        watched_camera& camera = *cameras.back();
        create_sysvar(SV_VMD, {"act_mask" + std::to_string(number), camera.settings.cells});
        create_sysvar(SV_VMD, {"vmd_chan" + std::to_string(number), camera.settings.zones, [&](int index) {
                                   if (index == CHANNEL_WORDS - 1) {
                                       camera.apply_zones();
                                   }
                               }});
    }
}

void vmd_start() {
    for (const auto& camera : cameras) {
        camera->apply_zones();
    }
    add_pic_text_callback([](camera_number camera) {
        watched_camera* watched = find(camera);
        return picture_addition{watched ? watched->text() : ""};
    });
    detector.start("VMD", detect);
    detector.run_soon();
}

void vmd_set_cameras(mask64 wanted) {
    watched_cameras = wanted;
}

void vmd_set_cameras_for_units(mask64 wanted) {
    cameras_for_units = wanted;
}

void vmd_inhibit(camera_number camera, bool moves) {
    moving_cameras.put(camera, moves);
}

void vmd_inhibit_for_zones(mask64 inhibited) {
    cameras_inhibited_by_zones = inhibited;
}

void vmd_deliver_zones(camera_number camera, mask64 triggered) {
    if (watched_camera* watched = find(camera)) {
        watched->deliver(triggered, {});
    }
}

void vmd_deliver_activity(camera_number camera, const activity& found) {
    if (watched_camera* watched = find(camera)) {
        watched->deliver({}, found);
    }
}

bool vmd_zone_alarm(camera_number camera, int zone) {
    watched_camera* watched = find(camera);
    const mask64 triggered = watched ? watched->triggered_zones() : mask64();
    return zone == 0 ? !triggered.empty() : triggered.has(zone);
}

bool vmd_trigger(const motion_trigger& trigger) {
    constexpr motion_kind kinds[] = {MOTION_SEEN, MOTION_PLATE, MOTION_ANALYTICS, MOTION_TEXT};
    if (!find(trigger.camera) || std::ranges::find(kinds, trigger.kind) == std::end(kinds)) {
        return false;
    }
    motion_triggered.tell(trigger);
    return true;
}
