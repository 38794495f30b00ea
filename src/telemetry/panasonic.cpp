// Panasonic WV-CS600 and WV-CS850: texts between STX and ETX

#include "base/format.h"
#include "telemetry/drivers.h"
#include "telemetry/sender.h"

#include <array>
#include <utility>

namespace {

constexpr int GAP = 20;
constexpr int REPEAT = 1000;
constexpr int PRESETS = 256; // as two digits hold

std::array<bool, MAX_CAMERAS> programming;

bool is_cs600(const tlm_cam_t& camera) {
    return camera.protocol == TLM_PANASONIC_CS600;
}

std::string frame(const tlm_cam_t& camera, const std::string& command) {
    return strprintf("\x02"
                     "AD%02d;%s\x03",
                     tlm_address(camera), command.c_str());
}

int send(const tlm_cam_t& camera, const std::string& command, bool repeats = false) {
    return tlm_send(camera, frame(camera, command), GAP, repeats ? REPEAT : -1);
}

// Each kind of camera has its own words.
int send(const tlm_cam_t& camera, const char* cs600, const char* cs850) {
    return send(camera, is_cs600(camera) ? cs600 : cs850);
}

std::string pan_tilt_text(const tlm_cam_t& camera) {
    const uint32_t way = camera.motion >> 8 & 15;
    if (is_cs600(camera)) {
        constexpr char speeds[] = "0111223344556677";
        return strprintf("GCF:202136%c:2022%c%c0", "48C4A9B4EFD44444"[way], speeds[camera.pan_speed],
                         speeds[camera.tilt_speed]);
    }
    const int zoom = camera.motion & TLM_ZOOM_IN    ? camera.zoom_speed / 4
                     : camera.motion & TLM_ZOOM_OUT ? 4 + camera.zoom_speed / 4
                                                    : 8;
    return strprintf("GC7:902%d%c%X%X", zoom, "18C1A9B1EFD11111"[way], camera.pan_speed, camera.tilt_speed);
}

std::string lens_text(const tlm_cam_t& camera) {
    if (is_cs600(camera)) {
        return strprintf("GC7:202122%c", "4EA48F94CDB44444"[camera.motion >> 12 & 15]);
    }
    const int focus = camera.motion & TLM_FOCUS_NEAR  ? camera.focus_speed / 4
                      : camera.motion & TLM_FOCUS_FAR ? 4 + camera.focus_speed / 4
                                                      : 8;
    return strprintf("GC7:903400%d", focus);
}

int send_pan_tilt(const tlm_cam_t& camera) {
    const uint32_t carried = TLM_PAN | TLM_TILT | (is_cs600(camera) ? 0u : TLM_ZOOM);
    return send(camera, pan_tilt_text(camera), camera.motion & carried);
}

int send_lens(const tlm_cam_t& camera) {
    const uint32_t carried = TLM_FOCUS | (is_cs600(camera) ? TLM_ZOOM : 0u);
    return send(camera, lens_text(camera), camera.motion & carried);
}

constexpr const char* IRIS_STOP = "GC7:0021004";

int stop_all(const tlm_cam_t& camera) {
    return tlm_send(camera, {{{frame(camera, pan_tilt_text(camera)), GAP},
                              {frame(camera, lens_text(camera)), GAP},
                              {frame(camera, IRIS_STOP), GAP}}});
}

int go_to_preset(const tlm_cam_t& camera, int preset) {
    return preset < 1 || preset > PRESETS
               ? TLM_BAD_PARAMETER
               : send(camera,
                      strprintf(is_cs600(camera) ? "GCF:2021400:2022%02X" : "GC7:90300%02X", preset - 1));
}

int store_preset(const tlm_cam_t& camera, int preset) {
    return preset < 1 || preset > 64 ? TLM_BAD_PARAMETER
           : is_cs600(camera) ? send(camera, strprintf("GCV:2021540:2022%02X0:2021542:2021543", preset - 1))
                              : send(camera, strprintf("GC7:90300%02X", preset + 99));
}

int patrol(const tlm_cam_t& camera, int sequence) {
    switch (sequence) {
    case 0:
        return camera.patrol == 2 || camera.patrol == 3 ? send(camera, "GC7:2021431", "GC7:9030046")
                                                        : send(camera, "GC7:2021491", "GC7:90300A5");
    case 1:
        return send(camera, "GC7:2021490", "GC7:90300A4");
    case 2:
        return send(camera, "GC7:2021437", "GC7:9030047");
    case 3:
        return send(camera, "GC7:2021438", "GC7:9030048");
    }
    return TLM_BAD_PARAMETER;
}

int program(const tlm_cam_t& camera, int sequence) {
    if (sequence != 1) {
        return TLM_BAD_PARAMETER;
    }
    programming[camera.number.index()] = !is_cs600(camera);
    return send(camera, "GC7:2021494", "GC7:90300A6");
}

int select_item(const tlm_cam_t& camera, int kind) {
    if (kind < 0 || kind > 3) {
        return TLM_BAD_PARAMETER;
    }
    if (kind == 0 && std::exchange(programming[camera.number.index()], false)) {
        return patrol(camera, 0);
    }
    return send(camera, strprintf("GC7:002194%c", 'A' + kind));
}

// With the camera's menu open the directions are its keys.
int move(const tlm_cam_t& camera, const char* key) {
    return camera.menu_active ? send(camera, key) : send_pan_tilt(camera);
}

constexpr const char* KEY_1 = "GC7:0021942";
constexpr const char* KEY_2 = "GC7:0021944";
constexpr const char* KEY_LEFT = "GC7:0021945";
constexpr const char* KEY_RIGHT = "GC7:0021943";

} // namespace

int panasonic_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    switch (operation) {
    case tlm_op::init:
        return first != 0 ? tlm_send(camera,
                                     "\x02"
                                     "ADZZ:RON:7\x03",
                                     GAP)
                          : TLM_SUCCESS;
    case tlm_op::aux_control:
        return first < 1 || first > 2 ? TLM_BAD_PARAMETER
                                      : send(camera, strprintf("GC7:202116%X", first * 2 - (second ? 2 : 1)));
    case tlm_op::goto_preset:
        return go_to_preset(camera, first);
    case tlm_op::store_preset:
        return store_preset(camera, first);
    case tlm_op::patrol:
        return patrol(camera, first);
    case tlm_op::autopan:
        return first != 0 ? send(camera, "GC7:2021300", "GC7:9030040")
                          : send(camera, "GC7:2021301", "GC7:9030041");
    case tlm_op::patrol_program:
        return program(camera, first);
    case tlm_op::menu_item_select:
        return select_item(camera, first);
    case tlm_op::zoom_in:
    case tlm_op::zoom_out:
    case tlm_op::zoom_stop:
    case tlm_op::zoom_speed:
        return is_cs600(camera) ? send_lens(camera) : send_pan_tilt(camera);
    case tlm_op::focus_near:
    case tlm_op::focus_far:
    case tlm_op::focus_stop:
    case tlm_op::focus_speed:
        return send_lens(camera);
    case tlm_op::pan_left:
        return move(camera, KEY_LEFT);
    case tlm_op::pan_right:
        return move(camera, KEY_RIGHT);
    case tlm_op::tilt_up:
        return move(camera, KEY_1);
    case tlm_op::tilt_down:
        return move(camera, KEY_2);
    case tlm_op::pan_stop:
    case tlm_op::tilt_stop:
    case tlm_op::pan_speed:
    case tlm_op::tilt_speed:
        return send_pan_tilt(camera);
    case tlm_op::iris_open:
        return send(camera, "GC7:0021002", true);
    case tlm_op::iris_close:
        return send(camera, "GC7:0021003", true);
    case tlm_op::iris_stop:
        return send(camera, IRIS_STOP);
    case tlm_op::stop_all:
        return stop_all(camera);
    case tlm_op::auto_focus:
        return send(camera, "GC7:0021A06");
    case tlm_op::auto_iris:
        return send(camera, "GC7:0021005");
    case tlm_op::menu_activate:
        return send(camera, "GC7:0021940");
    case tlm_op::menu_exit:
        return send(camera, "GC7:0021941");
    case tlm_op::define_zone:
        return first < 1 || first > 8 || second < 0 || second > 1 ? TLM_BAD_PARAMETER : TLM_SUCCESS;
    case tlm_op::release:
        return TLM_SUCCESS;
    default:
        return TLM_UNSUPPORTED;
    }
}
