// AXIS-IP: requests that say how fast the camera shall turn

#include "base/format.h"
#include "netcams/cameracontrol.h"
#include "telemetry/drivers.h"

#include <array>

namespace {

constexpr int CAMERAS = 16;
enum matter : int { ONCE, TURNING, ZOOMING };

struct camera_speeds {
    int pan = 0;
    int tilt = 0;
    int zoom = 0;
};
std::array<camera_speeds, MAX_CAMERAS> speeds;

int ask(const tlm_cam_t& camera, matter about, const std::string& request, bool ends_movement = false) {
    const int number = ipcam_number(camera.number);
    if (number < 1 || number > CAMERAS) {
        return TLM_BAD_PARAMETER;
    }
    return ipcam_queue_tcp_out(camera.number,
                               strprintf("axis-cgi/com/ptz.cgi?%s&camera=%d", request.c_str(), number), about,
                               ends_movement);
}

int signed_speed(const tlm_cam_t& camera, int speed, uint32_t forwards, uint32_t backwards) {
    return camera.motion & forwards ? speed : camera.motion & backwards ? -speed : 0;
}

int turn(const tlm_cam_t& camera) {
    const camera_speeds& of = speeds[camera.number.index()];
    return ask(camera, TURNING,
               strprintf("continuouspantiltmove=%d,%d",
                         signed_speed(camera, of.pan, TLM_PAN_RIGHT, TLM_PAN_LEFT),
                         signed_speed(camera, of.tilt, TLM_TILT_UP, TLM_TILT_DOWN)),
               !(camera.motion & (TLM_PAN | TLM_TILT)));
}

int zoom(const tlm_cam_t& camera) {
    const int speed = speeds[camera.number.index()].zoom;
    return ask(camera, ZOOMING,
               strprintf("continuouszoommove=%d", signed_speed(camera, speed, TLM_ZOOM_IN, TLM_ZOOM_OUT)),
               !(camera.motion & TLM_ZOOM));
}

int set_speed(const tlm_cam_t& camera, int& kept, int speed, uint32_t moves, int (*send)(const tlm_cam_t&)) {
    kept = speed * 100 / 15;
    return kept != 0 && camera.motion & moves ? send(camera) : TLM_SUCCESS;
}

} // namespace

int axis_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    camera_speeds& kept = speeds[camera.number.index()];
    switch (operation) {
    case tlm_op::pan_left:
    case tlm_op::pan_right:
    case tlm_op::pan_stop:
    case tlm_op::tilt_up:
    case tlm_op::tilt_down:
    case tlm_op::tilt_stop:
        return turn(camera);
    case tlm_op::zoom_in:
    case tlm_op::zoom_out:
    case tlm_op::zoom_stop:
        return zoom(camera);
    case tlm_op::stop_all:
        zoom(camera);
        return turn(camera);
    case tlm_op::pan_speed:
        return set_speed(camera, kept.pan, first, TLM_PAN, turn);
    case tlm_op::tilt_speed:
        return set_speed(camera, kept.tilt, first, TLM_TILT, turn);
    case tlm_op::zoom_speed:
        return set_speed(camera, kept.zoom, first, TLM_ZOOM, zoom);
    case tlm_op::goto_preset:
        return ask(camera, TURNING, strprintf("gotodevicepreset=%d", first));
    case tlm_op::store_preset:
        return ask(camera, ONCE, strprintf("setdevicepreset=%d", first));
    default:
        return camera.number.number() > CAMERAS ? TLM_BAD_PARAMETER : tlm_accept(operation, first, second);
    }
}
