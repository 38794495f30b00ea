// SONY-IP: requests that say where the camera shall turn, over both axes at once

#include "base/format.h"
#include "netcams/cameracontrol.h"
#include "telemetry/drivers.h"

#include <algorithm>
#include <array>

namespace {

struct lens_state {
    int zoom_speed = 0;
    int focus_speed = 0;
    bool zooms = true; // until it was told to stop: it may have begun before the unit knew it
    bool focuses = true;
};
std::array<lens_state, MAX_CAMERAS> lenses;

enum matter : int { ONCE, TURNING, ZOOMING, FOCUSING };

int ask(const tlm_cam_t& camera, matter about, const std::string& request, bool ends_movement = false) {
    return ipcam_queue_tcp_out(camera.number, "command/ptzf.cgi?" + request, about, ends_movement);
}

int scaled(int speed, int most) { // a speed that was set is never 0
    return speed == 0 ? 0 : std::clamp(speed * most / 15, 1, most);
}

// An axis that starts much faster than the other one moves goes alone: both have one speed.
int turn(const tlm_cam_t& camera, uint32_t started) {
    const uint32_t motion = camera.motion & (TLM_PAN | TLM_TILT);
    const int pan = motion & TLM_PAN ? scaled(camera.pan_speed, 24) : 0;
    const int tilt = motion & TLM_TILT ? scaled(camera.tilt_speed, 24) : 0;
    const int speed = std::max(pan, tilt);
    const bool alone = speed > 2 * (started & TLM_PAN ? tilt : pan);
    const uint32_t shown = alone ? motion & started : motion;
    std::string way = shown & TLM_TILT_UP ? "up" : shown & TLM_TILT_DOWN ? "down" : "";
    if (shown & TLM_PAN) {
        way += way.empty() ? "" : "-";
        way += shown & TLM_PAN_LEFT ? "left" : "right";
    }
    return ask(camera, TURNING, strprintf("Move=%s,%d", way.c_str(), speed));
}

// It stops both axes: the other one goes on.
int stop(const tlm_cam_t& camera, uint32_t other) {
    const int result = ask(camera, TURNING, "Move=stop,motor", true);
    return camera.motion & other ? turn(camera, other) : result;
}

int zoom(const tlm_cam_t& camera) {
    lens_state& lens = lenses[camera.number.index()];
    lens.zooms = camera.motion & TLM_ZOOM;
    return ask(camera, ZOOMING,
               !lens.zooms
                   ? "Move=stop,zoom"
                   : strprintf("Move=%s,%d", camera.motion & TLM_ZOOM_IN ? "tele" : "wide", lens.zoom_speed),
               !lens.zooms);
}

int focus(const tlm_cam_t& camera) {
    lens_state& lens = lenses[camera.number.index()];
    lens.focuses = camera.motion & TLM_FOCUS;
    return ask(camera, FOCUSING,
               !lens.focuses ? "Move=stop,focus"
                             : strprintf("Move=%s,%d", camera.motion & TLM_FOCUS_NEAR ? "near" : "far",
                                         lens.focus_speed),
               !lens.focuses);
}

// The request for it leaves the lens running.
int stop_all(const tlm_cam_t& camera) {
    const lens_state lens = lenses[camera.number.index()];
    if (lens.zooms) {
        zoom(camera);
    }
    if (lens.focuses) {
        focus(camera);
    }
    return ask(camera, TURNING, "Cancel=on", true);
}

} // namespace

int sonyip_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    lens_state& lens = lenses[camera.number.index()];
    switch (operation) {
    case tlm_op::init:
        lens.zooms = lens.focuses = true;
        return TLM_SUCCESS;
    case tlm_op::pan_left:
    case tlm_op::pan_right:
        return turn(camera, TLM_PAN);
    case tlm_op::tilt_up:
    case tlm_op::tilt_down:
        return turn(camera, TLM_TILT);
    case tlm_op::pan_stop:
        return stop(camera, TLM_TILT);
    case tlm_op::tilt_stop:
        return stop(camera, TLM_PAN);
    case tlm_op::stop_all:
        return stop_all(camera);
    case tlm_op::zoom_in:
    case tlm_op::zoom_out:
    case tlm_op::zoom_stop:
        return zoom(camera);
    case tlm_op::focus_near:
    case tlm_op::focus_far:
    case tlm_op::focus_stop:
        return focus(camera);
    case tlm_op::pan_speed:
        return camera.motion & TLM_PAN ? turn(camera, TLM_PAN) : TLM_SUCCESS;
    case tlm_op::tilt_speed:
        return camera.motion & TLM_TILT ? turn(camera, TLM_TILT) : TLM_SUCCESS;
    case tlm_op::zoom_speed:
        lens.zoom_speed = std::max(scaled(first, 8), 1);
        return camera.motion & TLM_ZOOM ? zoom(camera) : TLM_SUCCESS;
    case tlm_op::focus_speed:
        lens.focus_speed = std::max(scaled(first, 8), 1);
        return camera.motion & TLM_FOCUS ? focus(camera) : TLM_SUCCESS;
    case tlm_op::store_preset:
        return ask(camera, ONCE, strprintf("PresetSet=%d,preset%d", first, first));
    case tlm_op::goto_preset:
        return ask(camera, TURNING, strprintf("PresetCall=%d,24", first));
    case tlm_op::clear_preset:
        return ask(camera, ONCE, strprintf("PresetClear=%d", first));
    default:
        return tlm_accept(operation, first, second);
    }
}
