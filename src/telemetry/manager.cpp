#include "telemetry/manager.h"

#include "alarms/alarmoutputs.h"
#include "alarms/vmd.h"
#include "base/format.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "netcams/cameracontrol.h"
#include "os/log.h"
#include "os/task.h"
#include "telemetry/protocols.h"
#include "telemetry/sender.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int VARIABLES = 64;      // the settings of as many cameras are kept
constexpr auto HELD = 1000ms;      // after the holder's last command
constexpr auto LOST = 2min;        // nobody holds a stick so long without a word
constexpr auto ALARM_WAITS = 1min; // for whoever moves the camera
constexpr auto SETTLING = 1000ms;
constexpr auto TRAVELLING = 10s; // to a preset
constexpr auto PARKS_AGAIN = 1min;
constexpr auto NEVER = os_clock::time_point::max();

enum activity : int { OFF_UNTIL_HOME, OFF_WHILE_MOVING, ALWAYS_ON };
std::atomic<int32_t> activity_mode = OFF_UNTIL_HOME;
sv_array<uint32_t, VARIABLES> home_presets, park_minutes, flags;
sv_array<int32_t, MAX_CAMERAS> fixed_zoom_speeds;
sv_text<256> address_of_domes;

// The position to which an alarm sends a camera, as soon as nobody keeps it from there
struct alarm_wish {
    int source = 0;
    int preset = 0;
    os_clock::time_point gives_up = NEVER;
    os_clock::time_point due = NEVER;
};

struct managed_camera : tlm_cam_t {
    managed_camera() : tlm_cam_t{.row = &tlm_protocols[0]} {}

    bool is_ready = false; // its driver has been told of it
    bool vmd_inhibited = false;
    os_clock::time_point vmd_resumes = NEVER;
    std::optional<os_clock::time_point> left; // by who used it last; none: it went home since
    os_clock::time_point parks = NEVER;
    alarm_wish alarm;
};

std::mutex commands; // one after the other, and all that follows
std::array<managed_camera, MAX_CAMERAS>& cameras = *new std::array<managed_camera, MAX_CAMERAS>;
std::array<mask64, TLM_PROTOCOLS> initialised_ports;
bool stopping = false; // the unit: nothing moves any more

soon_task& timer = *new soon_task;

constexpr uint64_t bit(tlm_op operation) {
    return uint64_t(1) << int(operation);
}

// What has become pointless, should it still wait
uint64_t outdated_by(tlm_op operation) {
    constexpr uint64_t SPEEDS = bit(tlm_op::pan_speed) | bit(tlm_op::tilt_speed);
    constexpr uint64_t MOVES = bit(tlm_op::stop_all) - bit(tlm_op::zoom_in);
    return operation == tlm_op::stop_all ? MOVES | SPEEDS
           : operation == tlm_op::goto_preset ||
                   (operation >= tlm_op::tilt_speed && operation <= tlm_op::focus_speed)
               ? bit(operation)
               : 0;
}

int call(managed_camera& camera, tlm_op operation, int first = 0, int second = 0) {
    camera.operation = operation;
    if (const uint64_t outdated = outdated_by(operation)) {
        tlm_forget_waiting(camera, outdated);
    }
    return camera.row->driver(camera, operation, first, second);
}

int log_failure(int result, const char* format, int camera) {
    if (result != TLM_SUCCESS) {
        log_printf(LOG_DEBUG, format, camera, tlm_status_text(result));
    }
    return result;
}

// Motion detection and parking

void inhibit_vmd(managed_camera& camera, bool off, os_clock::time_point until = NEVER) {
    camera.vmd_resumes = until;
    if (until != NEVER) {
        timer.run_within(0ms);
    }
    off = off && camera.row->driver;
    if (off != camera.vmd_inhibited) {
        log_printf(LOG_DEBUG, "TLM_MGR: %s VMD for camera %d\n", off ? "Inhibit" : "Resume",
                   camera.number.number());
        camera.vmd_inhibited = off;
        vmd_inhibit(camera.number, off);
    }
}

void resume_vmd_soon(managed_camera& camera) {
    if (activity_mode == OFF_WHILE_MOVING && camera.motion == 0 && camera.vmd_inhibited) {
        inhibit_vmd(camera, true, os_clock::now() + SETTLING);
    }
}

void plan_parking(managed_camera& camera) {
    const uint32_t minutes = park_minutes[camera.number.index()];
    const bool stays = minutes == 0 || !camera.left || !camera.row->driver;
    camera.parks = stays ? NEVER : *camera.left + std::chrono::minutes(minutes);
    timer.run_within(0ms);
}

void restart_parking(managed_camera& camera) {
    camera.left = os_clock::now();
    plan_parking(camera);
}

void park_minutes_changed() {
    std::lock_guard guard(commands);
    std::ranges::for_each(cameras, plan_parking);
}

void activity_mode_changed() {
    std::lock_guard guard(commands);
    static int before = OFF_UNTIL_HOME;
    if (const int mode = activity_mode; std::exchange(before, mode) != mode) {
        for (managed_camera& camera : cameras) {
            inhibit_vmd(camera, mode == OFF_UNTIL_HOME);
        }
    }
}

// Movements

struct axis_stop {
    uint32_t stop;
    uint32_t moves;
    tlm_op operation;
};
constexpr axis_stop stops[] = {
    {TLM_STOP_PAN, TLM_PAN, tlm_op::pan_stop},     {TLM_STOP_TILT, TLM_TILT, tlm_op::tilt_stop},
    {TLM_STOP_ZOOM, TLM_ZOOM, tlm_op::zoom_stop},  {TLM_STOP_FOCUS, TLM_FOCUS, tlm_op::focus_stop},
    {TLM_STOP_FOCUS, TLM_IRIS, tlm_op::iris_stop},
};

struct axis_start {
    uint32_t way;
    uint32_t axis;
    tlm_op operation;
    tlm_op stop;
    tlm_op automatic; // when both ways are wanted; init: there is none
};
constexpr axis_start starts[] = {
    {TLM_PAN_LEFT, TLM_PAN, tlm_op::pan_left, tlm_op::pan_stop, tlm_op::init},
    {TLM_PAN_RIGHT, TLM_PAN, tlm_op::pan_right, tlm_op::pan_stop, tlm_op::init},
    {TLM_TILT_UP, TLM_TILT, tlm_op::tilt_up, tlm_op::tilt_stop, tlm_op::init},
    {TLM_TILT_DOWN, TLM_TILT, tlm_op::tilt_down, tlm_op::tilt_stop, tlm_op::init},
    {TLM_FOCUS_NEAR, TLM_FOCUS, tlm_op::focus_near, tlm_op::focus_stop, tlm_op::auto_focus},
    {TLM_FOCUS_FAR, TLM_FOCUS, tlm_op::focus_far, tlm_op::focus_stop, tlm_op::auto_focus},
    {TLM_IRIS_OPEN, TLM_IRIS, tlm_op::iris_open, tlm_op::iris_stop, tlm_op::auto_iris},
    {TLM_IRIS_CLOSE, TLM_IRIS, tlm_op::iris_close, tlm_op::iris_stop, tlm_op::auto_iris},
    {TLM_ZOOM_IN, TLM_ZOOM, tlm_op::zoom_in, tlm_op::zoom_stop, tlm_op::auto_zoom},
    {TLM_ZOOM_OUT, TLM_ZOOM, tlm_op::zoom_out, tlm_op::zoom_stop, tlm_op::auto_zoom},
};

int stop_all(managed_camera& camera) {
    camera.motion = 0;
    const int result = call(camera, tlm_op::stop_all);
    if (result != TLM_UNSUPPORTED) {
        return result;
    }
    for (const axis_stop& axis : stops) {
        call(camera, axis.operation);
    }
    return TLM_SUCCESS;
}

int start(managed_camera& camera, const axis_start& row) {
    const bool runs_back = camera.motion & row.axis;
    camera.motion &= ~row.axis;
    if (runs_back && row.automatic != tlm_op::init) {
        call(camera, row.stop);
        return call(camera, row.automatic);
    }
    camera.motion |= row.way;
    const int result = call(camera, row.operation);
    if (result != TLM_SUCCESS) {
        camera.motion &= ~row.way;
    }
    return result;
}

int change_motion(managed_camera& camera, uint32_t mask) {
    constexpr uint32_t ALL_STARTS = 0xFFC0;
    const uint32_t before = camera.motion;
    int result = TLM_SUCCESS;
    const auto note = [&result](int one) { result = result == TLM_SUCCESS ? one : result; };
    restart_parking(camera);
    camera.patrol = camera.autopan = 0;
    for (const axis_stop& axis : stops) {
        if (mask & axis.stop && camera.motion & axis.moves) {
            camera.motion &= ~axis.moves;
            note(call(camera, axis.operation));
        }
    }
    if (mask & TLM_STOP_ALL) {
        note(stop_all(camera));
    }
    const uint32_t wanted = mask & ALL_STARTS & ~camera.motion;
    for (const axis_start& row : starts) {
        if (wanted & row.way) {
            note(start(camera, row));
        }
    }
    camera.preset = wanted ? -1 : camera.preset;
    if (before == 0 && camera.motion != 0 && activity_mode != ALWAYS_ON) {
        inhibit_vmd(camera, true);
    } else if (before != 0) {
        resume_vmd_soon(camera);
    }
    return result;
}

// Who holds a camera

void leave_menu(managed_camera& camera) {
    if (camera.menu_active) {
        call(camera, tlm_op::menu_exit);
        camera.menu_active = false;
    }
}

void leave_standing(managed_camera& camera) {
    if (camera.motion != 0) {
        camera.pan_speed = camera.tilt_speed = camera.zoom_speed = camera.focus_speed = 0;
        stop_all(camera);
        resume_vmd_soon(camera);
    }
    leave_menu(camera);
}

int claim(managed_camera& camera, int source) {
    const auto now = os_clock::now();
    if (camera.owner != source) {
        const auto other = std::ranges::find(cameras, source, &tlm_cam_t::owner);
        if (other != cameras.end()) {
            leave_standing(*other);
            other->owner = 0;
        }
        if (camera.owner != 0) {
            if ((camera.owner & 0xFF) >= (source & 0xFF) && now - camera.last_command < HELD) {
                return TLM_CAMERA_BUSY;
            }
            leave_standing(camera);
        }
    }
    camera.owner = source;
    camera.last_command = now;
    return TLM_SUCCESS;
}

bool is_source(int source) {
    const int priority = source & 0xFF;
    return priority >= 1 && priority <= 6;
}

void update_flags(const managed_camera& camera) {
    constexpr uint32_t PATROLS = 0x10, PANS_BY_ITSELF = 0x20;
    const uint32_t now = (camera.patrol ? PATROLS : 0) | (camera.autopan ? PANS_BY_ITSELF : 0);
    if (flags[camera.number.index()].exchange(now) != now) {
        sysvar_changed("tlm_flags");
    }
}

using camera_work = std::function<int(managed_camera&)>;

int serve(managed_camera& camera, int source, const camera_work& work) { // with the lock held
    if (stopping || !camera.row->driver) {
        return TLM_OFF;
    }
    const int claimed = claim(camera, source);
    const int result = claimed == TLM_SUCCESS ? work(camera) : claimed;
    update_flags(camera);
    return result;
}

int command(camera_number number, int source, const camera_work& work) {
    if (!is_source(source) || !number.is_valid()) {
        return TLM_BAD_PARAMETER;
    }
    std::lock_guard guard(commands);
    return serve(cameras[number.index()], source, work);
}

// Positions

void note_journey(managed_camera& camera, int source, int preset) {
    const bool is_home = preset == tlm_home_preset(camera.number);
    if (activity_mode != ALWAYS_ON) {
        const bool ends = is_home || activity_mode == OFF_WHILE_MOVING;
        inhibit_vmd(camera, true, ends ? os_clock::now() + TRAVELLING : NEVER);
    }
    if (source != TLM_BY_PARKING) {
        restart_parking(camera);
    } else {
        camera.left.reset();
        const bool answers = camera.row->link == tlm_link::ip; // so that it shows whether it went
        camera.parks = answers ? os_clock::now() + PARKS_AGAIN : NEVER;
    }
}

int use_preset(managed_camera& camera, int source, int preset, tlm_op operation) {
    camera.patrol = camera.autopan = 0;
    int done = call(camera, operation, preset);
    if (done == TLM_SUCCESS && camera.row->link != tlm_link::ip) {
        done = tlm_line_status(camera.protocol); // it is said once: nobody may have heard it
    }
    if (done != TLM_SUCCESS || operation == tlm_op::clear_preset) {
        return done;
    }
    camera.preset = preset;
    if (operation == tlm_op::goto_preset) {
        note_journey(camera, source, preset);
    }
    return done;
}

int serve_preset(managed_camera& camera, int source, int preset, int action) { // with the lock held
    constexpr std::pair<const char*, tlm_op> actions[] = {
        {"Goto", tlm_op::goto_preset}, {"Store", tlm_op::store_preset}, {"Clear", tlm_op::clear_preset}};
    const auto& [name, operation] = actions[action];
    const int result = serve(camera, source,
                             [&](managed_camera& own) { return use_preset(own, source, preset, operation); });
    if (result != TLM_SUCCESS) {
        log_printf(LOG_DEBUG, "TLM_MGR: Camera %d, %s Preset, %d failed, Reason: %s\n",
                   camera.number.number(), name, preset, tlm_status_text(result));
    } else if (tlm_get_debug()) {
        log_printf(LOG_DEBUG, "TLM_MGR: Camera %d, %s Preset, %d\n", camera.number.number(), name, preset);
    }
    return result;
}

// Sequences that a camera runs by itself

struct sequence_kind {
    tlm_op run;
    tlm_op program;
    int tlm_cam_t::*running;
    const char* started;
    const char* failed;
};
constexpr sequence_kind patrols = {tlm_op::patrol, tlm_op::patrol_program, &tlm_cam_t::patrol,
                                   "TLM_MGR: Camera %d, New Patrol sequence %d, (state = %s)\n",
                                   "TLM_MGR: Patrol select failure on camera %d, Reason: %s\n"};
constexpr sequence_kind autopans = {tlm_op::autopan, tlm_op::autopan_program, &tlm_cam_t::autopan,
                                    "TLM_MGR: Camera %d, New Autopan sequence %d, (state = %s)\n",
                                    "TLM_MGR: Autopan select failure on camera %d, Reason: %s\n"};

int run_sequence(managed_camera& camera, const sequence_kind& kind, const sequence_kind& other, int action,
                 int sequence) {
    const bool is_start =
        sequence > 0 && (action == TLM_SWITCH_ON || (action == TLM_TOGGLE && camera.*kind.running == 0));
    const bool programs = action == TLM_PROGRAM;
    if (camera.*other.running != 0 && (is_start || programs)) {
        if (programs) {
            call(camera, other.run, 0);
        }
        camera.*other.running = 0;
    }
    const int wanted = is_start ? sequence : 0;
    int result = call(camera, kind.run, wanted);
    camera.preset = -1;
    if (result == TLM_SUCCESS) {
        camera.*kind.running = wanted;
        if (tlm_get_debug()) {
            log_printf(LOG_DEBUG, kind.started, camera.number.number(), wanted, is_start ? "ON" : "OFF");
        }
    }
    if (programs) {
        result = call(camera, kind.program, sequence);
    }
    if (is_start && result == TLM_SUCCESS && activity_mode != ALWAYS_ON) {
        inhibit_vmd(camera, true);
    } else if (!is_start) {
        restart_parking(camera);
        resume_vmd_soon(camera);
    }
    return log_failure(result, kind.failed, camera.number.number());
}

int sequence_command(camera_number number, int source, const sequence_kind& kind, const sequence_kind& other,
                     int action, int sequence) {
    if (action < TLM_SWITCH_OFF || action > TLM_PROGRAM || sequence < 0) {
        return TLM_BAD_PARAMETER;
    }
    return command(number, source, [&](managed_camera& camera) {
        return run_sequence(camera, kind, other, action, sequence);
    });
}

void stop_sequences(managed_camera& camera) {
    for (const sequence_kind& kind : {patrols, autopans}) {
        if (std::exchange(camera.*kind.running, 0) != 0) {
            call(camera, kind.run, 0);
            resume_vmd_soon(camera);
        }
    }
}

// Which protocol a camera speaks

void unbind(managed_camera& camera) {
    if (std::exchange(camera.is_ready, false)) {
        stop_sequences(camera);
        camera.pan_speed = camera.tilt_speed = camera.zoom_speed = camera.focus_speed = 0;
        stop_all(camera);
        leave_menu(camera);
        call(camera, tlm_op::release);
        ipcam_leave(camera.number); // what the next protocol wants there replaces no stop of this one
    }
    const int old = std::exchange(camera.protocol, 0);
    camera.row = &tlm_protocols[0];
    if (std::ranges::find(cameras, old, &tlm_cam_t::protocol) == cameras.end()) {
        initialised_ports[size_t(old)] = {};
    }
}

int initialise(managed_camera& camera) {
    mask64 new_ports;
    if (camera.row->link != tlm_link::ip) {
        mask64& known = initialised_ports[size_t(camera.protocol)];
        const mask64 ports = tlm_ports_of(camera.protocol) & tlm_open_ports();
        if (ports.empty()) {
            return TLM_NO_PORT;
        }
        new_ports = ports & ~known;
        known = ports;
        for (const int port : new_ports) {
            log_printf(LOG_DEBUG, "%s, Serial Port %d initialised for %s telemetry - OK\n", camera.row->tag,
                       port, camera.row->name);
        }
    }
    return call(camera, tlm_op::init, int(new_ports.low));
}

// Before something changes on their way, since they wouldn't hear a later stop: whoever moves them, or they
// themselves
void stop_cameras_at(mask64 ports) {
    for (managed_camera& camera : cameras) {
        if ((tlm_ports_of(camera.protocol) & ports).empty()) {
            continue;
        }
        leave_standing(camera);
        stop_sequences(camera);
        update_flags(camera);
    }
}

// However the camera moved, it stands still afterwards.
int bind(managed_camera& camera, int protocol) {
    constexpr int SILENCE = 50;
    camera.protocol = protocol;
    camera.row = &tlm_protocols[size_t(protocol)];
    plan_parking(camera);
    if (!camera.row->driver) {
        inhibit_vmd(camera, false);
        return TLM_SUCCESS;
    }
    if (const int result = initialise(camera); result != TLM_SUCCESS) {
        return result;
    }
    camera.is_ready = true;
    stop_all(camera);
    call(camera, tlm_op::patrol, 0);
    call(camera, tlm_op::autopan, 0);
    camera.patrol = camera.autopan = 0;
    if (camera.row->link != tlm_link::ip) {
        tlm_send(camera, "", SILENCE);
    }
    stop_all(camera);
    return TLM_SUCCESS;
}

// What turns at the old address hears its stop there. It may be the same camera that is at the new one.
void follow_network_cameras() {
    std::lock_guard guard(commands);
    for (managed_camera& camera : cameras) {
        if (camera.row->link == tlm_link::ip && ipcam_is_elsewhere(camera.number)) {
            leave_standing(camera);
            ipcam_leave(camera.number);
            bind(camera, camera.protocol);
        }
    }
}

// What comes with time

void stop_of_the_lost(managed_camera& camera) {
    log_printf(LOG_DEBUG, "TLM_MGR: camera %d stops: nothing more came from who moved it\n",
               camera.number.number());
    leave_standing(camera);
}

void go_home(managed_camera& camera) {
    if (!camera.left && ipcam_last_reaction(camera.number) == ipcam_reaction::obeys) {
        camera.parks = NEVER; // it went there
        return;
    }
    const int preset = tlm_home_preset(camera.number);
    camera.parks = os_clock::now() + PARKS_AGAIN; // unless it goes
    log_printf(LOG_DEBUG, "TLM_MGR: cam %d going to park preset %d\n", camera.number.number(), preset);
    serve_preset(camera, TLM_BY_PARKING, preset, TLM_GO_TO);
    camera.owner = 0; // who wants it now needn't wait
}

void ask_for_alarm(managed_camera& camera, os_clock::time_point now) {
    const alarm_wish wish = camera.alarm;
    const bool is_busy = serve_preset(camera, wish.source, wish.preset, TLM_GO_TO) == TLM_CAMERA_BUSY;
    camera.alarm.due = is_busy && now < wish.gives_up ? now + HELD : NEVER;
}

void take_alarm(alarm_kind kind, camera_number number, int preset) {
    const int source = kind == alarm_kind::motion ? TLM_BY_KEYS : TLM_BY_ALARM;
    const auto now = os_clock::now();
    std::lock_guard guard(commands);
    cameras[number.index()].alarm = {source, preset, now + ALARM_WAITS, now};
    timer.run_within(0ms);
}

// Returns when something is due next.
os_clock::time_point look_at(managed_camera& camera) {
    const auto now = os_clock::now();
    if (camera.vmd_resumes <= now) {
        log_printf(LOG_DEBUG, "TLM_MGR: temporary VMD inhibit timer expired for Camera %d\n",
                   camera.number.number());
        inhibit_vmd(camera, false);
    }
    if (camera.motion != 0 && camera.last_command + LOST <= now) {
        stop_of_the_lost(camera);
    }
    if (camera.alarm.due <= now) {
        ask_for_alarm(camera, now);
    }
    if (camera.parks <= now) {
        go_home(camera);
    }
    const auto lost = camera.motion != 0 ? camera.last_command + LOST : NEVER;
    return std::min({camera.vmd_resumes, lost, camera.alarm.due, camera.parks});
}

soon_task::duration look_at_all() {
    std::lock_guard guard(commands);
    auto next = NEVER;
    for (managed_camera& camera : cameras) {
        next = std::min(next, look_at(camera));
    }
    const auto now = os_clock::now();
    return next == NEVER ? soon_task::DONE
                         : std::chrono::ceil<std::chrono::milliseconds>(std::max(next, now) - now);
}

// Its bytes have left, and cameras on the network have answered, when it returns.
void stop_moving_cameras() {
    constexpr auto LONGEST = 2000ms;
    {
        std::lock_guard guard(commands);
        stopping = true;
        for (managed_camera& camera : cameras) {
            if (camera.motion != 0) {
                stop_all(camera);
            }
        }
    }
    tlm_wait_until_sent(LONGEST);
    ipcam_wait_until_sent(LONGEST);
}

} // namespace

void telemetry_manager_init() {
    for (size_t i = 0; i < cameras.size(); ++i) {
        cameras[i].number = camera_number::at(i);
    }
    const auto take_fixed_speeds = [](int) {
        std::lock_guard guard(commands);
        for (managed_camera& camera : cameras) {
            camera.fixed_zoom_speed = fixed_zoom_speeds[camera.number.index()];
        }
    };
    create_sysvars<SV_TELEM>({
        {"activity_mode", activity_mode, OFF_UNTIL_HOME, sv_within(OFF_UNTIL_HOME, ALWAYS_ON),
         activity_mode_changed},
        {"telm_park_preset", home_presets, 1},
        {"telm_park_timeout", park_minutes, 0, sv_within(0, 1440), park_minutes_changed},
        {"tlm_ip", address_of_domes, SV_NO_STORE},
        {"tlm_flags", flags, SV_READ_ONLY},
    });
    if (config.recorder) {
        create_sysvar(SV_TELEM, {"tlm_fixed_zoom_speed", fixed_zoom_speeds, take_fixed_speeds});
    }
}

void telemetry_manager_start() {
    timer.start("TLM_TIMER", look_at_all);
    activity_mode_changed(); // it was read
    {
        std::lock_guard guard(commands);
        for (managed_camera& camera : cameras) {
            restart_parking(camera);
        }
    }
    alarm_preset_wanted.listen(take_alarm);
    camera_source_changed.listen(follow_network_cameras);
    stop_hook_add("telemetry", stop_moving_cameras);
}

void tlm_set_offset(int offset) {
    std::lock_guard guard(commands);
    if (offset != telm_offset) {
        stop_cameras_at(tlm_open_ports());
        telm_offset = offset;
    }
}

int motion_control(camera_number number, int source, uint32_t mask) {
    const int result =
        command(number, source, [&](managed_camera& camera) { return change_motion(camera, mask); });
    if (result != TLM_SUCCESS) {
        log_printf(LOG_DEBUG, "TLM_MGR: Motion control failure Reason: %s\n", tlm_status_text(result));
    }
    return result;
}

int tlm_speed_control(camera_number number, int source, int kind, int speed) {
    struct kind_row {
        const char* name;
        int tlm_cam_t::*speed;
        tlm_op operation;
    };
    constexpr kind_row kinds[] = {{"Pan", &tlm_cam_t::pan_speed, tlm_op::pan_speed},
                                  {"Tilt", &tlm_cam_t::tilt_speed, tlm_op::tilt_speed},
                                  {"Zoom", &tlm_cam_t::zoom_speed, tlm_op::zoom_speed},
                                  {"Focus", &tlm_cam_t::focus_speed, tlm_op::focus_speed}};
    if (kind < TLM_PAN_SPEED || kind > TLM_FOCUS_SPEED) {
        return TLM_BAD_PARAMETER;
    }
    const kind_row& row = kinds[kind];
    const int result = command(number, source, [&](managed_camera& camera) {
        camera.*row.speed = std::clamp(speed == -1 ? camera.row->default_speed : speed, 0, 15);
        return call(camera, row.operation, camera.*row.speed);
    });
    if (result != TLM_SUCCESS) {
        log_printf(LOG_DEBUG, "TLM_MGR: Camera %d, %s speed failure, Reason: %s\n", number.number(), row.name,
                   tlm_status_text(result));
    }
    return result;
}

int tlm_preset(camera_number number, int source, int preset, int action) {
    if (!is_source(source) || !number.is_valid() || preset < 0 || action < TLM_GO_TO || action > TLM_CLEAR) {
        return TLM_BAD_PARAMETER;
    }
    std::lock_guard guard(commands);
    return serve_preset(cameras[number.index()], source, preset, action);
}

int tlm_patrol(camera_number camera, int source, int action, int sequence) {
    return sequence_command(camera, source, patrols, autopans, action, sequence);
}

int tlm_autopan(camera_number camera, int source, int action, int sequence) {
    return sequence_command(camera, source, autopans, patrols, action, sequence);
}

int tlm_aux_control(camera_number number, int source, int action, int output) {
    if (action < TLM_SWITCH_OFF || action > TLM_PULSE || output < 1 || output > 15) {
        return TLM_BAD_PARAMETER;
    }
    const int result = command(number, source, [&](managed_camera& camera) {
        const uint32_t own = 1u << output;
        const bool on = action == TLM_TOGGLE ? !(camera.aux & own) : action != TLM_SWITCH_OFF;
        int done = call(camera, tlm_op::aux_control, output, on);
        if (done == TLM_SUCCESS && action == TLM_PULSE) {
            done = call(camera, tlm_op::aux_control, output, 0);
        }
        if (done == TLM_SUCCESS) {
            camera.aux = on && action != TLM_PULSE ? camera.aux | own : camera.aux & ~own;
        }
        return done;
    });
    return log_failure(result, "TLM_MGR: Aux control failure on camera %d, Reason: %s\n", number.number());
}

int tlm_operate(camera_number number, int source, tlm_op operation, int first, int second) {
    const std::pair<tlm_op, const char*> failures[] = {
        {tlm_op::menu_activate, "TLM_MGR: Camera %d, Menu activation failure, Reason: %s\n"},
        {tlm_op::auto_focus, "TLM_MGR: Auto Focus failure on camera %d, Reason: %s\n"},
        {tlm_op::auto_iris, "TLM_MGR: Auto Iris failure on camera %d, Reason: %s\n"},
        {operation, "TLM_MGR: Camera %d, command failed, Reason: %s\n"},
    };
    const bool is_menu = operation == tlm_op::menu_activate || operation == tlm_op::menu_exit;
    const int result = command(number, source, [&](managed_camera& camera) {
        if (is_menu && !camera.row->has_menu) {
            return int(TLM_UNSUPPORTED);
        }
        const int done = call(camera, operation, first, second);
        if (is_menu) {
            camera.menu_active = operation == tlm_op::menu_activate && done == TLM_SUCCESS;
        }
        return done;
    });
    const auto failure = std::ranges::find(failures, operation, &std::pair<tlm_op, const char*>::first);
    return log_failure(result, failure->second, number.number());
}

int tlm_change_protocol(camera_number number, int source, int protocol) {
    if (!is_source(source) || !number.is_valid() || protocol < 0 || protocol >= TLM_PROTOCOLS) {
        return TLM_BAD_PARAMETER;
    }
    std::lock_guard guard(commands);
    managed_camera& camera = cameras[number.index()];
    if (const int refused = claim(camera, source); refused != TLM_SUCCESS) {
        return refused;
    }
    unbind(camera);
    const int result = bind(camera, protocol);
    camera.owner = 0; // it can be tried at once
    update_flags(camera);
    log_printf(LOG_DEBUG, "TLM_MGR, Camera %d telemetry prototcol changed to type %s result %s\n",
               number.number(), camera.row->name, tlm_status_text(result));
    return log_failure(result, "TLM_MGR : Error initialising camera %d telemetry, Reason: %s\n",
                       number.number());
}

int tlm_set_port(int port, int protocol) {
    if (port < 1 || port > 64 || protocol < 0 || protocol >= TLM_PROTOCOLS) {
        return TLM_BAD_PARAMETER;
    }
    if (protocol != 0 && !tlm_open_ports().has(port)) {
        if (!tlm_open_port(port)) {
            return TLM_NO_PORT;
        }
        sysvar_changed("telm_open_ports");
    }
    std::lock_guard guard(commands);
    stop_cameras_at(mask64::only(port));
    tlm_release_port(port);
    for (mask64& known : initialised_ports) {
        known.remove(port);
    }
    if (protocol == 0) {
        return TLM_SUCCESS;
    }
    tlm_assign_port(port, protocol);
    for (managed_camera& camera : cameras) {
        if (camera.protocol == protocol) {
            unbind(camera);
            bind(camera, protocol);
        }
    }
    return TLM_SUCCESS;
}

tlm_cam_t tlm_get_camera_state(camera_number number) {
    std::lock_guard guard(commands);
    return number.is_valid() ? cameras[number.index()] : tlm_cam_t{.row = &tlm_protocols[0]};
}

int tlm_home_preset(camera_number camera) {
    return int(home_presets[camera.index()]);
}

bool tlm_is_vmd_inhibited(camera_number number) {
    std::lock_guard guard(commands);
    return number.is_valid() && cameras[number.index()].vmd_inhibited;
}
