// Vista PD 485: packets of 9 bytes, one kind for all that the camera does and one for commands

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>

namespace {

enum command_code : int {
    GO_TO_PRESET = 0x81,
    STORE_PRESET = 0x82,
    COLOUR_MONO = 0x85,
    AUTO_IRIS = 0x86,
    KEY = 0x87,
    TOUR = 0x8F,
    LATER_TOUR = 0x90,
    AUTOPAN = 0x91,
    AUTO_FOCUS = 0x92,
};
constexpr int ENTER = 0x0D, ESCAPE = 0x1B;

// Ways, lens, pan speed, tilt speed
using motion_bytes = std::array<uint8_t, 4>;
std::array<motion_bytes, MAX_CAMERAS> motions;

constexpr int WAYS = 0, LENS = 1, PAN_SPEED = 2, TILT_SPEED = 3;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, LENS, 0x0C, 0x08},   {tlm_op::zoom_out, LENS, 0x0C, 0x04},
    {tlm_op::zoom_stop, LENS, 0x0C, 0},    {tlm_op::focus_near, LENS, 0x30, 0x10},
    {tlm_op::focus_far, LENS, 0x30, 0x20}, {tlm_op::focus_stop, LENS, 0x30, 0},
    {tlm_op::iris_open, LENS, 0x03, 0x02}, {tlm_op::iris_close, LENS, 0x03, 0x01},
    {tlm_op::iris_stop, LENS, 0x03, 0},    {tlm_op::pan_left, WAYS, 0x03, 0x01},
    {tlm_op::pan_right, WAYS, 0x03, 0x02}, {tlm_op::pan_stop, WAYS, 0x03, 0},
    {tlm_op::tilt_up, WAYS, 0x0C, 0x04},   {tlm_op::tilt_down, WAYS, 0x0C, 0x08},
    {tlm_op::tilt_stop, WAYS, 0x0C, 0},
};

tlm_piece packet(const tlm_cam_t& camera, int first, int second, int third, int fourth) {
    const std::string bytes = tlm_bytes({tlm_address(camera), first, second, third, fourth});
    return {"\xAA\x02" + bytes + tlm_bytes({tlm_sum(bytes), 3})};
}

tlm_piece packet(const tlm_cam_t& camera, const motion_bytes& motion) {
    return packet(camera, motion[0], motion[1], motion[2], motion[3]);
}

int command(const tlm_cam_t& camera, int code, int first = 0, int second = 0) {
    return tlm_send(camera, {{packet(camera, code, first, second, 0)}});
}

int send_preset(const tlm_cam_t& camera, int code, int preset) {
    return preset < 0 || preset > 255 ? TLM_BAD_PARAMETER : command(camera, code, preset);
}

// A short turn to the left ends a tour.
int end_patrol(const tlm_cam_t& camera) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[PAN_SPEED] = 0x33;
    tlm_change_bits(bits, tlm_op::pan_left, motion);
    const tlm_piece turn = packet(camera, motion);
    motion = {};
    return tlm_send(camera, {{turn, packet(camera, motion)}});
}

int patrol(const tlm_cam_t& camera, int tour) {
    return tour < 0 || tour > 259 ? TLM_BAD_PARAMETER
           : tour == 0            ? end_patrol(camera)
           : tour <= 4            ? command(camera, TOUR, tour)
                                  : command(camera, LATER_TOUR, tour - 4);
}

int program(const tlm_cam_t& camera, int tour) {
    return tour < 1 || tour > 259 ? TLM_BAD_PARAMETER
           : tour <= 4
               ? command(camera, TOUR, tour, 1)
               : tlm_send(camera,
                          {{packet(camera, LATER_TOUR, tour - 4, 1, 0), packet(camera, KEY, ENTER, 0, 0)}});
}

// The numbers stand for functions of the dome.
int clear_preset(const tlm_cam_t& camera, int number) {
    switch (number) {
    case 5:
    case 6:
    case 7:
        return program(camera, number);
    case 10:
        return command(camera, 0x83);
    case 11:
        return command(camera, COLOUR_MONO);
    case 12:
        return command(camera, AUTO_IRIS);
    case 13:
        return command(camera, AUTO_FOCUS);
    case 30:
    case 31:
        return command(camera, STORE_PRESET, number + 97);
    }
    return TLM_BAD_PARAMETER;
}

int select_item(const tlm_cam_t& camera, int kind) {
    return kind < 0 || kind > 2 ? TLM_UNSUPPORTED : command(camera, KEY, kind == 1 ? ESCAPE : ENTER);
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[PAN_SPEED] = uint8_t(camera.pan_speed * 17); // forgotten when all was stopped
    motion[TILT_SPEED] = uint8_t(camera.tilt_speed * 17);
    if (!tlm_change_bits(bits, operation, motion)) {
        motion = {};
    }
    return tlm_send(camera, {{packet(camera, motion)}});
}

int set_speed(const tlm_cam_t& camera, int axis, int speed) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[size_t(axis)] = uint8_t(speed * 17);
    return tlm_send(camera, {{packet(camera, motion)}});
}

} // namespace

int vista_driver(const tlm_cam_t& camera, tlm_op operation, int first, int) {
    switch (operation) {
    case tlm_op::goto_preset:
        return send_preset(camera, GO_TO_PRESET, first);
    case tlm_op::store_preset:
        return send_preset(camera, STORE_PRESET, first);
    case tlm_op::clear_preset:
        return clear_preset(camera, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return set_speed(camera, TILT_SPEED, first);
    case tlm_op::pan_speed:
        return set_speed(camera, PAN_SPEED, first);
    case tlm_op::release:
        motions[camera.number.index()] = {};
        return TLM_SUCCESS;
    case tlm_op::autopan:
        return command(camera, AUTOPAN, first != 0);
    case tlm_op::auto_focus:
        return command(camera, AUTO_FOCUS);
    case tlm_op::auto_iris:
        return command(camera, AUTO_IRIS);
    case tlm_op::menu_activate:
        return command(camera, KEY, 'M');
    case tlm_op::menu_exit:
        return command(camera, KEY, ESCAPE);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::init:
    case tlm_op::alarm_state:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
