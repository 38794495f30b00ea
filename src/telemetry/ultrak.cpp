// Ultrak: packets of 6 bytes; what has no command of its own is typed into the dome's menus

#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int KEY_PRESSED = 600; // so long does the dome's menu want to see a movement
constexpr int SAVING = 1500;
constexpr int PRESETS = 99;
constexpr int MENU_SPEED = 7;

enum command_code : int {
    KEY = 0x4A,
    PROGRAM_PATTERN = 0x4B,
    GO_TO_PRESET = 0x50,
    PROGRAM_PRESET = 0x51,
    RUN_PATTERN = 0x53,
};
enum dome_preset : int { RUN_TOUR = 79, PROGRAM_TOUR = 82, END_TOUR = 86, OPEN_MENU = 90, AUTO_IRIS = 92 };
constexpr char ENTER = '\r', ESCAPE = 0x1B;

constexpr uint8_t STILL = 0x80;
struct camera_state {
    std::array<uint8_t, 4> motion{STILL, STILL, STILL, 0}; // pan, tilt, zoom, lens
    uint8_t outputs = 0;
    int programming = 0; // tour 1 to 3, pattern 4 to 13
};
std::array<camera_state, MAX_CAMERAS> states;

constexpr int PAN = 0, TILT = 1, ZOOM = 2, LENS = 3;
constexpr tlm_bits bits[] = {
    {tlm_op::focus_near, LENS, 0x18, 0x08}, {tlm_op::focus_far, LENS, 0x18, 0x10},
    {tlm_op::focus_stop, LENS, 0x18, 0},    {tlm_op::iris_open, LENS, 0x06, 0x02},
    {tlm_op::iris_close, LENS, 0x06, 0x04}, {tlm_op::iris_stop, LENS, 0x06, 0},
    {tlm_op::pan_stop, PAN, 0xFF, STILL},   {tlm_op::tilt_stop, TILT, 0xFF, STILL},
    {tlm_op::zoom_stop, ZOOM, 0xFF, STILL},
};

tlm_piece packet(const tlm_cam_t& camera, std::array<uint8_t, 5> b, int gap = 0) {
    const uint8_t first = b[0];
    const uint8_t address = uint8_t(tlm_address(camera));
    const uint16_t x = uint16_t((first ^ b[2]) << 2 ^ (address ^ b[3]) << 1 ^ b[1] ^ (b[4] & 0x1F));
    const int check = x ^ x >> 3 ^ x << 3 ^ x << 6;
    return {tlm_bytes({first, address, b[1], b[2], b[3], (b[4] & 0x1F) | (check & 0xE0)}), gap};
}

tlm_piece motion_piece(const tlm_cam_t& camera, int gap = 0) {
    const auto& motion = states[camera.number.index()].motion;
    return packet(camera, {0, motion[PAN], motion[TILT], motion[ZOOM], motion[LENS]}, gap);
}

tlm_piece command_piece(const tlm_cam_t& camera, int code, int argument, int gap = 0) {
    return packet(camera, {0xB0, uint8_t(code), uint8_t(argument), 0, 0}, gap);
}

int send(const tlm_cam_t& camera, const tlm_piece& piece) {
    return tlm_send(camera, {{piece}});
}

int go_to_preset(const tlm_cam_t& camera, int preset) {
    return preset < 0 || preset > PRESETS ? TLM_BAD_PARAMETER
                                          : send(camera, command_piece(camera, GO_TO_PRESET, preset));
}

void type(const tlm_cam_t& camera, std::vector<tlm_piece>& pieces, const std::string& keys) {
    for (const char key : keys) {
        pieces.push_back(command_piece(camera, KEY, key));
    }
}

int store_preset(const tlm_cam_t& camera, int preset) {
    if (preset < 0 || preset > PRESETS) {
        return TLM_BAD_PARAMETER;
    }
    const std::string digits{char('0' + preset / 10), char('0' + preset % 10)};
    std::vector<tlm_piece> pieces = {command_piece(camera, PROGRAM_PRESET, 0)};
    type(camera, pieces, digits + ENTER + "PS" + digits + char(' ' + preset % 10));
    pieces.back().gap_ms = SAVING;
    type(camera, pieces, std::string{ENTER, 'S'});
    return tlm_send(camera, {std::move(pieces)});
}

int clear_preset(const tlm_cam_t& camera, int preset) {
    if (preset < 0 || preset > PRESETS) {
        return TLM_BAD_PARAMETER;
    }
    std::vector<tlm_piece> pieces = {command_piece(camera, PROGRAM_PRESET, 0)};
    type(camera, pieces, {char('0' + preset / 10), char('0' + preset % 10), ENTER, ENTER, 'D', ESCAPE});
    return tlm_send(camera, {std::move(pieces)});
}

int control_aux(const tlm_cam_t& camera, int number, bool on) {
    constexpr int ALL = 0x3F;
    if (number < 1 || number > 6) {
        return TLM_BAD_PARAMETER;
    }
    uint8_t& outputs = states[camera.number.index()].outputs;
    const int bit = 1 << (number - 1);
    outputs = uint8_t(on ? outputs | bit : outputs & ~bit);
    return send(camera, packet(camera, {0xB0, 0xF5, outputs, uint8_t(ALL & ~outputs), 0}));
}

int patrol(const tlm_cam_t& camera, int sequence) {
    if (sequence == 0) { // a short turn to the left ends it
        uint8_t& pan = states[camera.number.index()].motion[PAN];
        pan = 0x70;
        const tlm_piece turn = motion_piece(camera);
        pan = STILL;
        return tlm_send(camera, {{turn, motion_piece(camera)}});
    }
    return sequence < 0 || sequence > 13 ? TLM_BAD_PARAMETER
           : sequence <= 3               ? go_to_preset(camera, RUN_TOUR + sequence)
                                         : send(camera, command_piece(camera, RUN_PATTERN, sequence - 4));
}

int move(const tlm_cam_t& camera, int axis, int way, int speed) {
    const bool presses_key = camera.menu_active && axis != ZOOM && speed > 0;
    const int value = STILL + way * (speed * 17 / 2);
    states[camera.number.index()].motion[size_t(axis)] = uint8_t(!presses_key ? value
                                                                 : way > 0    ? 0xBB
                                                                              : 0x45);
    return send(camera, motion_piece(camera, presses_key ? KEY_PRESSED : 0));
}

int change_speed(const tlm_cam_t& camera, int axis, int speed, uint32_t forwards, uint32_t backwards) {
    const int used = camera.menu_active && axis != ZOOM && speed > 0 ? MENU_SPEED : speed;
    const int way = camera.motion & forwards ? 1 : camera.motion & backwards ? -1 : 0;
    if (way == 0) {
        return TLM_SUCCESS;
    }
    states[camera.number.index()].motion[size_t(axis)] = uint8_t(STILL + way * (used * 17 / 2));
    return send(camera, motion_piece(camera));
}

int press_iris(const tlm_cam_t& camera, tlm_op way) {
    auto& motion = states[camera.number.index()].motion;
    tlm_change_bits(bits, way, motion);
    const tlm_piece pressed = motion_piece(camera, KEY_PRESSED);
    tlm_change_bits(bits, tlm_op::iris_stop, motion);
    return tlm_send(camera, {{pressed, motion_piece(camera)}});
}

int press_keys(const tlm_cam_t& camera, const std::string& keys) {
    std::vector<tlm_piece> pieces;
    type(camera, pieces, keys);
    return tlm_send(camera, {std::move(pieces)});
}

int select_item(const tlm_cam_t& camera, int kind) {
    constexpr const char* keys[] = {"", "\r", "S\x1B", "\x1B"};
    if (kind < 0 || kind > 3) {
        return TLM_BAD_PARAMETER;
    }
    if (kind != 0) {
        return press_keys(camera, keys[kind]);
    }
    const int programmed = std::exchange(states[camera.number.index()].programming, 0);
    return programmed == 0   ? press_iris(camera, tlm_op::iris_open)
           : programmed <= 3 ? go_to_preset(camera, END_TOUR)
                             : press_keys(camera, "\rS\x1B");
}

int program(const tlm_cam_t& camera, int sequence) {
    if (sequence < 1 || sequence > 13) {
        return TLM_BAD_PARAMETER;
    }
    states[camera.number.index()].programming = sequence;
    if (sequence <= 3) {
        return go_to_preset(camera, PROGRAM_TOUR + sequence);
    }
    const char digit = char('0' + sequence - 4);
    std::vector<tlm_piece> pieces = {command_piece(camera, PROGRAM_PATTERN, 0)};
    type(camera, pieces, {digit, ENTER, 'V', 'S', digit, ' ', ENTER});
    return tlm_send(camera, {std::move(pieces)});
}

int change_motion(const tlm_cam_t& camera, tlm_op operation) {
    auto& motion = states[camera.number.index()].motion;
    if (!tlm_change_bits(bits, operation, motion)) {
        motion = camera_state().motion;
    }
    return send(camera, motion_piece(camera));
}

} // namespace

int ultrak_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::aux_control:
        return control_aux(camera, first, second != 0);
    case tlm_op::goto_preset:
        return go_to_preset(camera, first);
    case tlm_op::store_preset:
        return store_preset(camera, first);
    case tlm_op::clear_preset:
        return clear_preset(camera, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::zoom_in:
        return move(camera, ZOOM, 1, camera.zoom_speed);
    case tlm_op::zoom_out:
        return move(camera, ZOOM, -1, camera.zoom_speed);
    case tlm_op::pan_left:
        return move(camera, PAN, -1, camera.pan_speed);
    case tlm_op::pan_right:
        return move(camera, PAN, 1, camera.pan_speed);
    case tlm_op::tilt_up:
        return move(camera, TILT, -1, camera.tilt_speed);
    case tlm_op::tilt_down:
        return move(camera, TILT, 1, camera.tilt_speed);
    case tlm_op::tilt_speed:
        return change_speed(camera, TILT, first, TLM_TILT_DOWN, TLM_TILT_UP);
    case tlm_op::pan_speed:
        return change_speed(camera, PAN, first, TLM_PAN_RIGHT, TLM_PAN_LEFT);
    case tlm_op::zoom_speed:
        return change_speed(camera, ZOOM, first, TLM_ZOOM_IN, TLM_ZOOM_OUT);
    case tlm_op::auto_iris:
        return go_to_preset(camera, AUTO_IRIS);
    case tlm_op::menu_activate:
        return go_to_preset(camera, OPEN_MENU);
    case tlm_op::menu_exit:
        return press_iris(camera, tlm_op::iris_close);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? change_motion(camera, operation) : TLM_UNSUPPORTED;
    }
}
