// BBV RS485: packets of 8 bytes that end in an exclusive or; special presets open menus and run tours

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <functional>
#include <numeric>

namespace {

enum command_code : int {
    STORE_PRESET = 0x03,
    CLEAR_PRESET = 0x05,
    GO_TO_PRESET = 0x07,
    AUX_ON = 0x09,
    AUX_OFF = 0x0B,
    MENU = 0x0F,
    ZOOM_SPEED = 0x25,
};
enum dome_preset : int { SELECT = 33, BACK = 94, OPEN_MENU = 95, TOUR = 96, AUTOPAN = 99 };

// Lens, ways, pan speed, tilt speed
using motion_bytes = std::array<uint8_t, 4>;
std::array<motion_bytes, MAX_CAMERAS> motions;

constexpr int LENS = 0, WAYS = 1, PAN_SPEED = 2, TILT_SPEED = 3;
constexpr tlm_bits bits[] = {
    {tlm_op::zoom_in, WAYS, 0, 0x20},   {tlm_op::zoom_out, WAYS, 0, 0x40},
    {tlm_op::zoom_stop, WAYS, 0x60, 0}, {tlm_op::focus_near, LENS, 0, 0x01},
    {tlm_op::focus_far, LENS, 0, 0x02}, {tlm_op::focus_stop, LENS, 0x03, 0},
    {tlm_op::iris_open, LENS, 0, 0x04}, {tlm_op::iris_close, LENS, 0, 0x08},
    {tlm_op::iris_stop, LENS, 0x0C, 0}, {tlm_op::pan_left, WAYS, 0, 0x04},
    {tlm_op::pan_right, WAYS, 0, 0x02}, {tlm_op::pan_stop, WAYS, 0x06, 0},
    {tlm_op::tilt_up, WAYS, 0, 0x08},   {tlm_op::tilt_down, WAYS, 0, 0x10},
    {tlm_op::tilt_stop, WAYS, 0x18, 0},
};

tlm_piece packet(const tlm_cam_t& camera, int first, int second, int third, int fourth) {
    std::string bytes = tlm_bytes({0xB0, tlm_address(camera), first, second, third, fourth, 0xBF});
    return {bytes += std::accumulate(bytes.begin(), bytes.end(), '\0', std::bit_xor<char>())};
}

tlm_piece packet(const tlm_cam_t& camera, const motion_bytes& motion) {
    return packet(camera, motion[0], motion[1], motion[2], motion[3]);
}

int command(const tlm_cam_t& camera, int code, int argument) {
    return argument < 0 || argument > 255 ? TLM_BAD_PARAMETER
                                          : tlm_send(camera, {{packet(camera, 0, code, 0, argument)}});
}

uint8_t speed_byte(int speed) {
    return uint8_t((17 * speed + 1) / 4);
}

// A short turn to the left
int end_tour(const tlm_cam_t& camera) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[PAN_SPEED] = speed_byte(1);
    const tlm_piece slow = packet(camera, motion);
    tlm_change_bits(bits, tlm_op::pan_left, motion);
    const tlm_piece turn = packet(camera, motion);
    motion = {};
    return tlm_send(camera, {{slow, turn, packet(camera, motion)}});
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    const int sent = number == 1 ? 3 : number == 3 ? 1 : number;
    return number < 1 || number > 8 ? TLM_BAD_PARAMETER : command(camera, on ? AUX_ON : AUX_OFF, sent);
}

int patrol(const tlm_cam_t& camera, int tour) {
    return tour == 0              ? end_tour(camera)
           : tour < 0 || tour > 2 ? TLM_BAD_PARAMETER
                                  : command(camera, GO_TO_PRESET, TOUR + tour);
}

int select_item(const tlm_cam_t& camera, int kind) {
    switch (kind) {
    case 0:
        return command(camera, STORE_PRESET, OPEN_MENU);
    case 1:
        return command(camera, GO_TO_PRESET, SELECT);
    case 2:
        return command(camera, GO_TO_PRESET, BACK);
    case 3:
        return command(camera, MENU, 0);
    }
    return TLM_SUCCESS;
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[PAN_SPEED] = speed_byte(camera.pan_speed); // forgotten when all was stopped
    motion[TILT_SPEED] = speed_byte(camera.tilt_speed);
    if (!tlm_change_bits(bits, operation, motion)) {
        motion = {};
    }
    return tlm_send(camera, {{packet(camera, motion)}});
}

int set_speed(const tlm_cam_t& camera, int axis, int speed) {
    motion_bytes& motion = motions[camera.number.index()];
    motion[size_t(axis)] = speed_byte(speed);
    return tlm_send(camera, {{packet(camera, motion)}});
}

} // namespace

int bbv_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return command(camera, GO_TO_PRESET, first);
    case tlm_op::store_preset:
        return command(camera, STORE_PRESET, first);
    case tlm_op::clear_preset:
        return command(camera, CLEAR_PRESET, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return set_speed(camera, TILT_SPEED, first);
    case tlm_op::pan_speed:
        return set_speed(camera, PAN_SPEED, first);
    case tlm_op::zoom_speed:
        return command(camera, ZOOM_SPEED, first / 5);
    case tlm_op::autopan:
        return first != 0 ? command(camera, GO_TO_PRESET, AUTOPAN) : end_tour(camera);
    case tlm_op::menu_activate:
        return command(camera, STORE_PRESET, OPEN_MENU);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
