// Pelco D and Pelco P: packets that say all that the camera does, again and again while it moves

#include "os/log.h"
#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <numeric>
#include <utility>

namespace {

constexpr int GAP = 40;
constexpr int GAP_BEFORE_STOP = 100; // of Pelco D
constexpr int REPEAT = 500;

enum extended_code : int {
    STORE_PRESET = 0x03,
    CLEAR_PRESET = 0x05,
    GO_TO_PRESET = 0x07,
    SET_AUX = 0x09,
    CLEAR_AUX = 0x0B,
    ZONE_START = 0x11,
    ZONE_END = 0x13,
    RECORD_PATTERN = 0x1F,
    STOP_PATTERN = 0x21,
    RUN_PATTERN = 0x23,
    ZOOM_SPEED = 0x25,
    FOCUS_SPEED = 0x27,
};
constexpr int OPEN_MENU = 95, END_AUTOPAN = 96, START_AUTOPAN = 99; // presets

constexpr uint8_t speeds[] = {0, 5, 9, 17, 25, 33, 41, 45, 49, 51, 53, 55, 57, 59, 61, 63};

std::array<int, MAX_CAMERAS> recording; // the pattern that a camera records; 0: none
std::array<int, MAX_CAMERAS> zones;     // whose start was defined last; 0: none

bool is_d(const tlm_cam_t& camera) {
    return camera.protocol == TLM_PELCO_D;
}

std::string packet(const tlm_cam_t& camera, int first, int second, int third, int fourth) {
    if (is_d(camera)) {
        std::string bytes = tlm_bytes({tlm_address(camera), first, second, third, fourth});
        bytes += char(tlm_sum(bytes));
        return '\xFF' + bytes;
    }
    std::string bytes = tlm_bytes({0xA0, tlm_address(camera), first, second, third, fourth, 0xAF});
    return bytes += std::accumulate(bytes.begin(), bytes.end(), '\0', std::bit_xor<char>());
}

// The first two bytes of a packet while the camera moves so
struct motion_bits {
    uint32_t motion;
    int of_d;
    int of_p;
};
constexpr motion_bits bits[] = {
    {TLM_FOCUS_FAR, 0x0080, 0x0100},  {TLM_FOCUS_NEAR, 0x0100, 0x0200}, {TLM_IRIS_OPEN, 0x0200, 0x0400},
    {TLM_IRIS_CLOSE, 0x0400, 0x0800}, {TLM_PAN_LEFT, 0x04, 0x04},       {TLM_PAN_RIGHT, 0x02, 0x02},
    {TLM_TILT_UP, 0x08, 0x08},        {TLM_TILT_DOWN, 0x10, 0x10},      {TLM_ZOOM_IN, 0x20, 0x20},
    {TLM_ZOOM_OUT, 0x40, 0x40},
};

std::string motion_packet(const tlm_cam_t& camera, uint32_t motion) {
    int word = 0;
    for (const motion_bits& row : bits) {
        word |= motion & row.motion ? (is_d(camera) ? row.of_d : row.of_p) : 0;
    }
    const int pan = motion & TLM_PAN ? speeds[camera.pan_speed] : 0;
    const int tilt = motion & TLM_TILT ? speeds[camera.tilt_speed] : 0;
    return packet(camera, word >> 8, word, pan, tilt);
}

int send_motion(const tlm_cam_t& camera) {
    constexpr uint32_t REPEATED = TLM_PAN | TLM_TILT | TLM_FOCUS;
    const bool turns = (camera.motion & TLM_PAN && camera.pan_speed > 0) ||
                       (camera.motion & TLM_TILT && camera.tilt_speed > 0);
    const int before = is_d(camera) && !turns ? GAP_BEFORE_STOP : 0;
    return tlm_send(camera, {{{"", before}, {motion_packet(camera, camera.motion), GAP}},
                             camera.motion & REPEATED ? REPEAT : -1});
}

int send(const tlm_cam_t& camera, int code, int argument) {
    return tlm_send(camera, packet(camera, 0, code, 0, argument), GAP);
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 1 || preset > 255 ? TLM_BAD_PARAMETER : send(camera, code, preset);
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    constexpr int numbers_of_d[] = {0, 1, 3, 2}, numbers_of_p[] = {0, 2, 1, 3};
    if (number < 1 || number > 8) {
        return TLM_BAD_PARAMETER;
    }
    const int sent = number > 3 ? number : is_d(camera) ? numbers_of_d[number] : numbers_of_p[number];
    return send(camera, on ? SET_AUX : CLEAR_AUX, sent);
}

int set_zoom_speed(const tlm_cam_t& camera, int speed) {
    if (camera.fixed_zoom_speed == -1) {
        log_printf(LOG_DEBUG, "TLM_PEL: cam %d - fixed zoom speed function disabled\n",
                   camera.number.number());
        return TLM_SUCCESS;
    }
    return send(camera, ZOOM_SPEED, camera.fixed_zoom_speed ? camera.fixed_zoom_speed : speed / 4);
}

int select_item(const tlm_cam_t& camera, int kind) {
    constexpr int PULSE = 200;
    if (int& pattern = recording[camera.number.index()]; pattern != 0) {
        return send(camera, STOP_PATTERN, std::exchange(pattern, 0));
    }
    if (kind != 0 && kind != 1) {
        return TLM_BAD_PARAMETER;
    }
    return tlm_send(camera, {{{motion_packet(camera, kind == 0 ? TLM_IRIS_OPEN : TLM_IRIS_CLOSE), PULSE},
                              {motion_packet(camera, 0), GAP}}});
}

int define_zone(const tlm_cam_t& camera, int zone, int stage) {
    int& started = zones[camera.number.index()];
    if (zone < 1 || zone > 8 || stage < 0 || stage > 1) {
        return TLM_BAD_PARAMETER;
    }
    if (stage == 1 && zone != started) {
        return TLM_BAD_CONTEXT;
    }
    started = stage == 0 ? zone : 0;
    return send(camera, stage == 0 ? ZONE_START : ZONE_END, zone);
}

} // namespace

int pelco_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return send_preset(camera, GO_TO_PRESET, first);
    case tlm_op::store_preset:
        return send_preset(camera, STORE_PRESET, first);
    case tlm_op::clear_preset:
        return send_preset(camera, CLEAR_PRESET, first);
    case tlm_op::patrol:
        return first > 120  ? TLM_BAD_PARAMETER
               : first == 0 ? send(camera, STOP_PATTERN, 0)
                            : send(camera, RUN_PATTERN, first);
    case tlm_op::tilt_speed:
        return first != 0 && !(camera.motion & TLM_TILT) ? TLM_SUCCESS : send_motion(camera);
    case tlm_op::pan_speed:
        return first != 0 && !(camera.motion & TLM_PAN) ? TLM_SUCCESS : send_motion(camera);
    case tlm_op::zoom_speed:
        return set_zoom_speed(camera, first);
    case tlm_op::focus_speed:
        return send(camera, FOCUS_SPEED, first / 4);
    case tlm_op::autopan:
        return send(camera, GO_TO_PRESET, first != 0 ? START_AUTOPAN : END_AUTOPAN);
    case tlm_op::menu_activate:
        return send(camera, STORE_PRESET, OPEN_MENU);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::patrol_program:
        recording[camera.number.index()] = first;
        return send(camera, RECORD_PATTERN, first);
    case tlm_op::define_zone:
        return define_zone(camera, first, second);
    case tlm_op::init:
    case tlm_op::select_monitor:
    case tlm_op::release:
    case tlm_op::menu_exit:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? send_motion(camera) : TLM_UNSUPPORTED;
    }
}
