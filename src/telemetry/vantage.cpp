// Vantage: frames of any length with signed speeds; presets above 160 are the dome's zones

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr char ESCAPE = 0x1B;
constexpr int PRESETS = 160, ZONES = 28;

struct camera_state {
    std::array<int, 3> speeds{};             // of pan, tilt and zoom; below 0: left, down, out
    std::array<uint8_t, 4> lens{2, 0, 2, 0}; // mode and value of focus and iris; 2: automatic
    int programmed_tour = 0;
};
std::array<camera_state, MAX_CAMERAS> states;
constexpr int PAN = 0, TILT = 1, ZOOM = 2, FOCUS = 0, IRIS = 2;

std::string frame(const tlm_cam_t& camera, std::string_view command) {
    const int address = tlm_address(camera);
    std::string bytes = tlm_bytes({0x41, 0x20 | (address >> 8 & 15), address});
    bytes += command;
    bytes += char(-int(command.size() + 4 + tlm_sum(bytes)));
    std::string escaped;
    for (const char byte : bytes) {
        escaped += byte;
        escaped += byte == ESCAPE ? "\x03" : "";
    }
    return escaped + ESCAPE + '\0';
}

int send(const tlm_cam_t& camera, std::initializer_list<int> command) {
    return tlm_send(camera, frame(camera, tlm_bytes(command)));
}

int send(const tlm_cam_t& camera, std::initializer_list<int> first, std::initializer_list<int> second) {
    return tlm_send(camera, {{{frame(camera, tlm_bytes(first))}, {frame(camera, tlm_bytes(second))}}});
}

int send_motion(const tlm_cam_t& camera) {
    const auto& speeds = states[camera.number.index()].speeds;
    return send(camera, {0x02, 0x40, speeds[PAN], speeds[TILT], speeds[ZOOM]});
}

int move(const tlm_cam_t& camera, int axis, int way, int speed) {
    const int used = speed > 0 ? speed : camera.row->default_speed;
    states[camera.number.index()].speeds[size_t(axis)] = way * (used * 17 / 2);
    return send_motion(camera);
}

int change_speed(const tlm_cam_t& camera, int axis, int speed, uint32_t forwards, uint32_t backwards) {
    const int way = camera.motion & forwards ? 1 : camera.motion & backwards ? -1 : 0;
    return speed == 0 || way != 0 ? move(camera, axis, speed == 0 ? 0 : way, speed) : TLM_SUCCESS;
}

int set_lens(const tlm_cam_t& camera, int part, int mode, int value) {
    auto& lens = states[camera.number.index()].lens;
    lens[size_t(part)] = uint8_t(mode);
    lens[size_t(part) + 1] = uint8_t(value);
    return send(camera, {0x03, 0x40, lens[0], lens[1], lens[2], lens[3]});
}

// The lens too, which would run to its end
int stop_all(const tlm_cam_t& camera) {
    camera_state& state = states[camera.number.index()];
    state.speeds = {};
    if (state.lens[FOCUS + 1] != 0 || state.lens[IRIS + 1] != 0) {
        state.lens[IRIS + 1] = 0;
        set_lens(camera, FOCUS, state.lens[FOCUS], 0);
    }
    return send_motion(camera);
}

int define_zone(const tlm_cam_t& camera, int zone, int stage) {
    constexpr int codes[] = {1, 5, 2};
    return zone < 1 || zone > ZONES || stage < 0 || stage > 2
               ? TLM_BAD_PARAMETER
               : send(camera, {0x40, 0x07, codes[stage], zone >> 8, zone});
}

int send_preset(const tlm_cam_t& camera, int preset, int code, int stage) {
    return preset > PRESETS ? define_zone(camera, preset - PRESETS, stage)
           : preset < 0     ? TLM_BAD_PARAMETER
           : code == 0      ? TLM_UNSUPPORTED
                            : send(camera, {0x40, 0x04, code, preset >> 8, preset});
}

int end_patrol(const tlm_cam_t& camera) {
    const int running = camera.patrol;
    return running >= 4   ? send(camera, {0x40, 0x05, 0x01, running - 3})
           : running >= 1 ? send(camera, {0x40, 0x12, 0x06, running})
                          : send(camera, {0x40, 0x05, 0x01, 0}, {0x40, 0x12, 0x06, 0});
}

int patrol(const tlm_cam_t& camera, int sequence) {
    return sequence < 0 || sequence > 8 ? TLM_BAD_PARAMETER
           : sequence == 0              ? end_patrol(camera)
           : sequence <= 3              ? send(camera, {0x40, 0x12, 0x03, sequence})
                                        : send(camera, {0x40, 0x05, 0x02, sequence - 3});
}

int program(const tlm_cam_t& camera, int tour) {
    if (tour < 1 || tour > 3) {
        return TLM_BAD_PARAMETER;
    }
    states[camera.number.index()].programmed_tour = tour;
    return send(camera, {0x40, 0x12, 0x01, tour});
}

int end_programming(const tlm_cam_t& camera) {
    const int tour = std::exchange(states[camera.number.index()].programmed_tour, 0);
    return tour == 0 ? TLM_SUCCESS : send(camera, {0x40, 0x12, 0x02, tour});
}

} // namespace

int vantage_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::init:
        return send(camera, {0x40, 0x0B, 0x02, 0, 0, 0, 0, 0}, {0x40, 0x15, 0x02});
    case tlm_op::goto_preset:
        return send_preset(camera, first, 2, 2);
    case tlm_op::store_preset:
        return send_preset(camera, first, 1, 0);
    case tlm_op::clear_preset:
        return send_preset(camera, first, 0, 1);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::zoom_in:
        return move(camera, ZOOM, 1, camera.zoom_speed);
    case tlm_op::zoom_out:
        return move(camera, ZOOM, -1, camera.zoom_speed);
    case tlm_op::zoom_stop:
        return move(camera, ZOOM, 0, 0);
    case tlm_op::focus_near:
        return set_lens(camera, FOCUS, 1, 0xC0);
    case tlm_op::focus_far:
        return set_lens(camera, FOCUS, 1, 0x40);
    case tlm_op::focus_stop:
        return set_lens(camera, FOCUS, 1, 0);
    case tlm_op::iris_open:
        return set_lens(camera, IRIS, 1, 0x40);
    case tlm_op::iris_close:
        return set_lens(camera, IRIS, 1, 0xC0);
    case tlm_op::iris_stop:
        return set_lens(camera, IRIS, 1, 0);
    case tlm_op::pan_left:
        return move(camera, PAN, -1, camera.pan_speed);
    case tlm_op::pan_right:
        return move(camera, PAN, 1, camera.pan_speed);
    case tlm_op::pan_stop:
        return move(camera, PAN, 0, 0);
    case tlm_op::tilt_up:
        return move(camera, TILT, 1, camera.tilt_speed);
    case tlm_op::tilt_down:
        return move(camera, TILT, -1, camera.tilt_speed);
    case tlm_op::tilt_stop:
        return move(camera, TILT, 0, 0);
    case tlm_op::stop_all:
        return stop_all(camera);
    case tlm_op::tilt_speed:
        return change_speed(camera, TILT, first, TLM_TILT_UP, TLM_TILT_DOWN);
    case tlm_op::pan_speed:
        return change_speed(camera, PAN, first, TLM_PAN_RIGHT, TLM_PAN_LEFT);
    case tlm_op::zoom_speed:
        return change_speed(camera, ZOOM, first, TLM_ZOOM_IN, TLM_ZOOM_OUT);
    case tlm_op::auto_focus:
        return set_lens(camera, FOCUS, 2, 0);
    case tlm_op::auto_iris:
        return set_lens(camera, IRIS, 2, 0);
    case tlm_op::menu_item_select:
        return end_programming(camera);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::define_zone:
        return define_zone(camera, first, second);
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return TLM_UNSUPPORTED;
    }
}
