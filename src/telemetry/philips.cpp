// Philips: packets of 8 bytes that say all that the camera does, and of 7 bytes for one command

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 20;
constexpr int GAP_AFTER_PREFIX = 250;

struct camera_state {
    // speeds of tilt and zoom; lens and pan speed; ways
    std::array<uint8_t, 3> motion{};
    int programmed_tour = 0; // 0: none
};
std::array<camera_state, MAX_CAMERAS> states;

constexpr int SPEEDS = 0, LENS = 1, WAYS = 2;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, WAYS, 0x30, 0x20},    {tlm_op::zoom_out, WAYS, 0x30, 0x10},
    {tlm_op::zoom_stop, WAYS, 0x30, 0},     {tlm_op::iris_open, LENS, 0x06, 0x04},
    {tlm_op::iris_close, LENS, 0x06, 0x02}, {tlm_op::iris_stop, LENS, 0x06, 0},
    {tlm_op::pan_left, WAYS, 0x03, 0x02},   {tlm_op::pan_right, WAYS, 0x03, 0x01},
    {tlm_op::pan_stop, WAYS, 0x03, 0},      {tlm_op::tilt_up, WAYS, 0x0C, 0x08},
    {tlm_op::tilt_down, WAYS, 0x0C, 0x04},  {tlm_op::tilt_stop, WAYS, 0x0C, 0},
    {tlm_op::focus_near, WAYS, 0x40, 0x40}, {tlm_op::focus_far, WAYS, 0x40, 0},
    {tlm_op::focus_stop, WAYS, 0x40, 0},
};

std::string packet(const tlm_cam_t& camera, int begin, int kind, std::string_view data) {
    const int address = tlm_address(camera);
    std::string bytes = tlm_bytes({begin, address >> 8, address, kind});
    bytes += data;
    return bytes += char(tlm_sum(bytes) & 0x7F);
}

tlm_piece command_piece(const tlm_cam_t& camera, int first, int second, int gap = GAP) {
    return {packet(camera, 0x86, 7, tlm_bytes({first, second})), gap};
}

int send(const tlm_cam_t& camera, std::vector<tlm_piece> pieces) {
    return tlm_send(camera, {std::move(pieces)});
}

uint8_t speeds_while_moving(const tlm_cam_t& camera) {
    const int zoom = camera.motion & TLM_ZOOM ? camera.zoom_speed / 2 : 0;
    return uint8_t(zoom << 4 | (camera.motion & TLM_TILT ? camera.tilt_speed : 0));
}

// What belongs to the axis is said again, and some of it clears the lens.
tlm_piece motion_piece(const tlm_cam_t& camera, tlm_op operation) {
    std::array<uint8_t, 3>& motion = states[camera.number.index()].motion;
    const uint8_t pan = uint8_t(camera.pan_speed << 3);
    const int zoom = camera.zoom_speed / 2 << 4;
    tlm_change_bits(bits, operation, motion);
    switch (operation) {
    case tlm_op::zoom_in:
    case tlm_op::zoom_out:
        motion = {uint8_t(camera.tilt_speed | zoom), pan, motion[WAYS]};
        break;
    case tlm_op::zoom_stop:
        motion = {uint8_t(camera.tilt_speed), pan, motion[WAYS]};
        break;
    case tlm_op::focus_near:
    case tlm_op::focus_stop:
        motion[LENS] &= 0xFE;
        break;
    case tlm_op::focus_far:
        motion[LENS] |= 1;
        break;
    case tlm_op::pan_left:
    case tlm_op::pan_right:
        motion[SPEEDS] = speeds_while_moving(camera);
        motion[LENS] = uint8_t((motion[LENS] & 7) | pan);
        break;
    case tlm_op::pan_stop:
        motion[LENS] &= 7;
        break;
    case tlm_op::tilt_up:
    case tlm_op::tilt_down:
        motion[SPEEDS] = uint8_t(camera.tilt_speed | (camera.motion & TLM_ZOOM ? zoom : 0));
        motion[LENS] = camera.motion & TLM_PAN ? pan : 0;
        break;
    case tlm_op::tilt_stop:
        motion[SPEEDS] &= 0x70;
        break;
    case tlm_op::stop_all:
        motion = {};
        break;
    case tlm_op::tilt_speed:
        motion[SPEEDS] = uint8_t(camera.tilt_speed | (camera.motion & TLM_ZOOM ? zoom : 0));
        break;
    case tlm_op::pan_speed:
        motion[LENS] = pan;
        break;
    case tlm_op::zoom_speed:
        motion[SPEEDS] = speeds_while_moving(camera);
        break;
    default:
        break;
    }
    return {packet(camera, 0x87, 5, tlm_bytes({motion[SPEEDS], motion[LENS], motion[WAYS]})), GAP};
}

int send_motion(const tlm_cam_t& camera, tlm_op first, tlm_op second) {
    const tlm_piece begin = motion_piece(camera, first); // in this order
    return send(camera, {begin, motion_piece(camera, second)});
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 1 || preset > 1023
               ? TLM_BAD_PARAMETER
               : send(camera, {command_piece(camera, (preset >> 3 & 0x70) | code, preset & 0x7F)});
}

int do_special(const tlm_cam_t& camera, int function) {
    return send(camera, {command_piece(camera, 2, 90, GAP_AFTER_PREFIX), command_piece(camera, 1, function)});
}

int patrol(const tlm_cam_t& camera, int tour) {
    constexpr int codes[] = {0, 50, 52, 8};
    return tour == 0              ? send_motion(camera, tlm_op::pan_left, tlm_op::stop_all) // that ends it
           : tour < 0 || tour > 3 ? TLM_BAD_PARAMETER
                                  : send(camera, {command_piece(camera, 1, codes[tour])});
}

int autopan(const tlm_cam_t& camera, bool on) {
    return on ? send(camera, {command_piece(camera, 1, 2)})
              : send(camera, {command_piece(camera, 2, 2), motion_piece(camera, tlm_op::stop_all)});
}

int select_item(const tlm_cam_t& camera, int kind) {
    if (camera.menu_active) {
        return kind == 0   ? send_motion(camera, tlm_op::focus_far, tlm_op::focus_stop)
               : kind == 1 ? send_motion(camera, tlm_op::iris_open, tlm_op::iris_stop)
                           : TLM_SUCCESS;
    }
    const int tour = std::exchange(states[camera.number.index()].programmed_tour, 0);
    return tour == 0 ? TLM_BAD_CONTEXT : send(camera, {command_piece(camera, 2, tour + 99)});
}

int program(const tlm_cam_t& camera, int tour) {
    if (tour != 1 && tour != 2) {
        return TLM_BAD_PARAMETER;
    }
    states[camera.number.index()].programmed_tour = tour;
    return send(camera, {command_piece(camera, 1, tour + 99)});
}

} // namespace

int philips_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::goto_preset:
        return send_preset(camera, 5, first);
    case tlm_op::store_preset:
        return send_preset(camera, 4, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::autopan:
        return autopan(camera, first != 0);
    case tlm_op::auto_focus:
        return do_special(camera, 4);
    case tlm_op::auto_iris:
        return do_special(camera, 3);
    case tlm_op::menu_activate:
        return do_special(camera, 46);
    case tlm_op::menu_exit:
        return camera.menu_active ? send_motion(camera, tlm_op::iris_open, tlm_op::iris_stop) : TLM_SUCCESS;
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::define_zone:
        return second == 0 ? do_special(camera, 86) : second == 1 ? do_special(camera, 63) : TLM_SUCCESS;
    case tlm_op::tilt_speed:
    case tlm_op::pan_speed:
    case tlm_op::zoom_speed:
        return send(camera, {motion_piece(camera, operation)});
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? send(camera, {motion_piece(camera, operation)}) : TLM_UNSUPPORTED;
    }
}
