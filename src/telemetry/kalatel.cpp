// Kalatel: one wheel of ten commands for all cameras, sent without a pause. A movement stays in it until it
// ends.

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <algorithm>
#include <array>
#include <optional>

namespace {

struct command {
    uint8_t address = 0;
    uint8_t code = 0x80; // an empty place
    uint8_t data = 0;
    bool operator==(const command&) const = default;
};
using command_wheel = std::array<command, 10>;
command_wheel wheel;

enum command_code : uint8_t {
    PAN_RIGHT = 0x81,
    STORE_PRESET = 0x82,
    GO_TO_PRESET = 0x83,
    TILT_UP = 0x88,
    TILT_DOWN = 0x8A,
    AUTOPAN = 0x8B,
    PATROL = 0x8C,
    PAN_LEFT = 0x91,
    AUTO_FOCUS = 0x9C,
    MENU_KEY = 0x9E,
    ZOOM_OUT = 0xA0,
    FOCUS_FAR = 0xA1,
    IRIS_CLOSE = 0xA2,
    ZOOM_IN = 0xA8,
    FOCUS_NEAR = 0xA9,
    IRIS_OPEN = 0xAA,
};
enum menu_key : uint8_t {
    KEY_DOWN = 0x21,
    KEY_UP = 0x22,
    KEY_RIGHT = 0x23,
    KEY_LEFT = 0x24,
    KEY_EXIT = 0x2F
};
constexpr int END_TOUR = 4; // data of a short pan to the left

tlm_piece piece_of(const command_wheel& commands) {
    std::string bytes;
    for (const command& one : commands) {
        bytes += tlm_bytes({one.address, one.code, one.data, 0});
    }
    return {bytes};
}

int turn(const tlm_cam_t& camera, std::vector<tlm_piece> before = {}) {
    before.push_back(piece_of(wheel));
    return tlm_send(camera, {std::move(before), 0, true});
}

uint8_t address_of(const tlm_cam_t& camera) {
    return uint8_t(tlm_address(camera));
}

// Each goes around once, one after the other.
int press(const tlm_cam_t& camera, std::initializer_list<command> commands) {
    std::vector<tlm_piece> pieces;
    for (command one : commands) {
        command_wheel with = wheel;
        const auto place = std::ranges::find(with, command());
        if (place == with.end()) {
            return TLM_QUEUE_FULL;
        }
        one.address = address_of(camera);
        *place = one;
        pieces.push_back(piece_of(with));
    }
    return turn(camera, std::move(pieces));
}

int press(const tlm_cam_t& camera, uint8_t code, int data) {
    return press(camera, {{0, code, uint8_t(data)}});
}

int press_key(const tlm_cam_t& camera, int key) {
    return press(camera, MENU_KEY, key);
}

int keep(const tlm_cam_t& camera, uint8_t code, int speed = 0) {
    const uint8_t address = address_of(camera);
    auto place = std::ranges::find_if(
        wheel, [=](const command& one) { return one.address == address && one.code == code; });
    place = place != wheel.end() ? place : std::ranges::find(wheel, command());
    if (place == wheel.end()) {
        return TLM_QUEUE_FULL;
    }
    *place = {address, code, uint8_t((speed & 15) << 1)};
    return turn(camera);
}

// Without codes all of the camera
int remove(const tlm_cam_t& camera, std::initializer_list<uint8_t> codes = {}) {
    const auto is_meant = [&](const command& one) {
        return one.address == address_of(camera) &&
               (codes.size() == 0 || std::ranges::find(codes, one.code) != codes.end());
    };
    std::ranges::replace_if(wheel, is_meant, command());
    return turn(camera);
}

int change_speed(const tlm_cam_t& camera, int speed, uint32_t way, uint8_t code, uint32_t back,
                 uint8_t code_back) {
    if (speed == 0) {
        return remove(camera, {code, code_back});
    }
    return camera.motion & way    ? keep(camera, code, speed)
           : camera.motion & back ? keep(camera, code_back, speed)
                                  : TLM_SUCCESS;
}

int move(const tlm_cam_t& camera, menu_key key, uint8_t code, int speed) {
    if (camera.menu_active) {
        press_key(camera, key);
    }
    return keep(camera, code, speed);
}

int select_item(const tlm_cam_t& camera, int kind) {
    constexpr int keys[] = {0x26, 0x28, 0x27, 0x2D, 0x20};
    return kind < 0 || kind >= int(std::size(keys)) ? TLM_BAD_PARAMETER : press_key(camera, keys[kind]);
}

int send_preset(const tlm_cam_t& camera, uint8_t code, int preset) {
    return preset < 0 || preset > 63 ? TLM_BAD_PARAMETER : press(camera, code, preset);
}

} // namespace

int kalatel_driver(const tlm_cam_t& camera, tlm_op operation, int first, int) {
    switch (operation) {
    case tlm_op::init:
        return turn(camera);
    case tlm_op::goto_preset:
        return send_preset(camera, GO_TO_PRESET, first);
    case tlm_op::store_preset:
        return send_preset(camera, STORE_PRESET, first);
    case tlm_op::patrol:
        return first != 0 ? press(camera, PATROL, first) : press(camera, PAN_LEFT, END_TOUR);
    case tlm_op::autopan:
        return first != 0 ? press(camera, AUTOPAN, first) : press(camera, PAN_LEFT, END_TOUR);
    case tlm_op::zoom_in:
        return keep(camera, ZOOM_IN, camera.zoom_speed);
    case tlm_op::zoom_out:
        return keep(camera, ZOOM_OUT, camera.zoom_speed);
    case tlm_op::zoom_stop:
        return remove(camera, {ZOOM_IN, ZOOM_OUT});
    case tlm_op::focus_near:
        return keep(camera, FOCUS_NEAR);
    case tlm_op::focus_far:
        return keep(camera, FOCUS_FAR);
    case tlm_op::focus_stop:
        return remove(camera, {FOCUS_NEAR, FOCUS_FAR});
    case tlm_op::iris_open:
        return keep(camera, IRIS_OPEN);
    case tlm_op::iris_close:
        return keep(camera, IRIS_CLOSE);
    case tlm_op::iris_stop:
        return remove(camera, {IRIS_OPEN, IRIS_CLOSE});
    case tlm_op::pan_left:
        return move(camera, KEY_LEFT, PAN_LEFT, camera.pan_speed);
    case tlm_op::pan_right:
        return move(camera, KEY_RIGHT, PAN_RIGHT, camera.pan_speed);
    case tlm_op::pan_stop:
        return remove(camera, {PAN_LEFT, PAN_RIGHT});
    case tlm_op::tilt_up:
        return move(camera, KEY_DOWN, TILT_UP, camera.tilt_speed);
    case tlm_op::tilt_down:
        return move(camera, KEY_UP, TILT_DOWN, camera.tilt_speed);
    case tlm_op::tilt_stop:
        return remove(camera, {TILT_UP, TILT_DOWN});
    case tlm_op::stop_all:
    case tlm_op::release:
        return remove(camera);
    case tlm_op::tilt_speed:
        return change_speed(camera, first, TLM_TILT_UP, TILT_UP, TLM_TILT_DOWN, TILT_DOWN);
    case tlm_op::pan_speed:
        return change_speed(camera, first, TLM_PAN_LEFT, PAN_LEFT, TLM_PAN_RIGHT, PAN_RIGHT);
    case tlm_op::zoom_speed:
        return change_speed(camera, first, TLM_ZOOM_IN, ZOOM_IN, TLM_ZOOM_OUT, ZOOM_OUT);
    case tlm_op::auto_focus:
        remove(camera, {FOCUS_NEAR, FOCUS_FAR});
        return press(camera, AUTO_FOCUS, 0);
    case tlm_op::menu_activate:
        return press(camera, {{0, MENU_KEY, 0x2B}, {0, MENU_KEY, 0x3A}, {0, MENU_KEY, 0x28}});
    case tlm_op::menu_exit:
        return press_key(camera, KEY_EXIT);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    default:
        return TLM_UNSUPPORTED;
    }
}
