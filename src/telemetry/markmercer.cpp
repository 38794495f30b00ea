// MarkMercer: texts in brackets, such as "[@05TR35U]"

#include "base/format.h"
#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 20;
constexpr int PRESETS = 130;

// What moves, each with its speed, which stays when it stops
struct movement {
    char letter = 0;
    std::string speed = "";
};
using movements = std::array<movement, 5>;
std::array<movements, MAX_CAMERAS>& states = *new std::array<movements, MAX_CAMERAS>;
std::array<int, MAX_CAMERAS> programmed_tours;
bool second_zone_text = false;

enum axis : int { PAN, TILT, ZOOM, FOCUS, IRIS };
struct letter_row {
    tlm_op operation;
    axis moved;
    char letter;
};
constexpr letter_row letters[] = {
    {tlm_op::pan_left, PAN, 'L'},     {tlm_op::pan_right, PAN, 'R'},   {tlm_op::pan_stop, PAN, 0},
    {tlm_op::tilt_up, TILT, 'U'},     {tlm_op::tilt_down, TILT, 'D'},  {tlm_op::tilt_stop, TILT, 0},
    {tlm_op::zoom_in, ZOOM, 'I'},     {tlm_op::zoom_out, ZOOM, 'O'},   {tlm_op::zoom_stop, ZOOM, 0},
    {tlm_op::focus_near, FOCUS, 'N'}, {tlm_op::focus_far, FOCUS, 'F'}, {tlm_op::focus_stop, FOCUS, 0},
    {tlm_op::iris_open, IRIS, 'E'},   {tlm_op::iris_close, IRIS, 'C'}, {tlm_op::iris_stop, IRIS, 0},
};

int send(const tlm_cam_t& camera, const std::string& command) {
    return tlm_send(camera, strprintf("[@%02d%s]", tlm_address(camera), command.c_str()), GAP);
}

std::string with_three_digits(const tlm_cam_t& camera, const std::string& command) {
    return strprintf("[@%03d%s]", tlm_address(camera), command.c_str());
}

int send_long(const tlm_cam_t& camera, const std::string& command) {
    return tlm_send(camera, with_three_digits(camera, command), GAP);
}

int send_motion(const tlm_cam_t& camera) {
    if (camera.motion == 0) {
        return send(camera, "*");
    }
    std::string text;
    for (const movement& one : states[camera.number.index()]) {
        text += one.letter != 0 ? one.letter + one.speed : "";
    }
    return text.empty() ? TLM_SUCCESS : send(camera, 'T' + text);
}

int move(const tlm_cam_t& camera, tlm_op operation) {
    movements& all = states[camera.number.index()];
    for (const letter_row& row : letters) {
        if (row.operation == operation || operation == tlm_op::stop_all) {
            all[row.moved].letter = operation == tlm_op::stop_all ? 0 : row.letter;
        }
    }
    return send_motion(camera);
}

int set_speed(const tlm_cam_t& camera, axis moved, int speed) {
    constexpr int turns[] = {5, 5, 5, 10, 10, 15, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60};
    constexpr int zooms[] = {5, 5, 5, 5, 10, 10, 10, 15, 15, 15, 20, 20, 20, 25, 25, 30};
    movement& changed = states[camera.number.index()][moved];
    if (speed > 0) {
        changed.speed = strprintf("%02d", moved == ZOOM ? zooms[speed] : turns[speed]);
    } else {
        changed.letter = 0;
    }
    return send_motion(camera);
}

int store_preset(const tlm_cam_t& camera, int preset) {
    constexpr const char* flags[] = {"YNNN", "NYNN", "NNYN", "NNNY", "NNNN"};
    const int group = preset < 1 ? 0 : (preset - 1) / 30;
    return send(camera, strprintf("P%02d0103%s", preset, flags[group]));
}

int patrol(const tlm_cam_t& camera, int sequence) {
    constexpr int FIRST_TOUR_PRESET = 126, PATTERNS = 10;
    switch (sequence) {
    case 0:
        send_long(camera, "X8");
        return move(camera, tlm_op::stop_all);
    case 7:
    case 8:
        return send_long(camera, strprintf("L%03d", sequence + FIRST_TOUR_PRESET));
    case 11:
    case 12:
    case 14:
    case 15:
        return send(camera, strprintf("CP%d", sequence - PATTERNS));
    }
    return sequence < 1 || sequence > 6 ? TLM_BAD_PARAMETER : send(camera, strprintf("XP%d", sequence % 6));
}

int program(const tlm_cam_t& camera, int tour) {
    if (tour != 7 && tour != 8) {
        return TLM_BAD_PARAMETER;
    }
    programmed_tours[camera.number.index()] = tour;
    return send_long(camera, strprintf("P%03d", tour + 126));
}

int define_zone(const tlm_cam_t& camera, int stage) {
    constexpr int BETWEEN = 100;
    const std::string begins = with_three_digits(camera, "XMP0E");
    switch (stage) {
    case 0:
        return tlm_send(camera, {{{begins, BETWEEN}, {begins, GAP}}});
    case 1:
        return send_long(camera, "XMP0F");
    case 2:
        second_zone_text = !second_zone_text;
        return send_long(camera, second_zone_text ? "XMP00" : "XMP01");
    }
    return TLM_BAD_PARAMETER;
}

} // namespace

int markmercer_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    const bool is_preset = first >= 0 && first <= PRESETS;
    switch (operation) {
    case tlm_op::aux_control:
        return first != 3 ? TLM_BAD_PARAMETER : send(camera, second != 0 ? "X2" : "X3");
    case tlm_op::goto_preset:
        return is_preset ? send(camera, strprintf("L%02d", first)) : TLM_BAD_PARAMETER;
    case tlm_op::store_preset:
        return is_preset ? store_preset(camera, first) : TLM_BAD_PARAMETER;
    case tlm_op::clear_preset:
        return is_preset ? send(camera, strprintf("XE%d", first)) : TLM_BAD_PARAMETER;
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::tilt_speed:
        return set_speed(camera, TILT, first);
    case tlm_op::pan_speed:
        return set_speed(camera, PAN, first);
    case tlm_op::zoom_speed:
        return set_speed(camera, ZOOM, first);
    case tlm_op::menu_item_select:
        return std::exchange(programmed_tours[camera.number.index()], 0) != 0 ? send_long(camera, "X8")
                                                                              : TLM_BAD_CONTEXT;
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::define_zone:
        return define_zone(camera, second);
    case tlm_op::init:
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? move(camera, operation) : TLM_UNSUPPORTED;
    }
}
