#pragma once

// The one door through which cameras are moved, whoever wants it: guards, keyboards, alarms, scripts. Nobody
// waits here for a line or a camera. All commands return 0 or a tlm_status.
//
// A source is a priority, from 1 (the lowest) to 6, and 256 times the number of who it is. Who moves a camera
// holds it until nothing came from him for a second, or somebody of a higher priority takes it; he holds one
// at a time. Whoever loses a camera leaves it standing still, and so does who says nothing for two minutes.

#include "telemetry/driver.h"

#include <span>

enum tlm_source : int { TLM_BY_ALARM = 1, TLM_BY_PARKING = 3, TLM_BY_KEYS = 0x103, TLM_BY_SETTINGS = 6 };
constexpr int tlm_client(int number) { // 1 to 256: of the pipe; from 257 on: pages
    return 1 + 256 * number;
}

void telemetry_manager_init();  // registers the settings
void telemetry_manager_start(); // once they are read

// Starts what tlm_motion names, after the stops of this mask. The opposite of a lens movement that runs means
// that the camera shall do it by itself.
enum tlm_stop : uint32_t {
    TLM_STOP_PAN = 0x1,
    TLM_STOP_TILT = 0x2,
    TLM_STOP_FOCUS = 0x4, // and the iris
    TLM_STOP_ZOOM = 0x8,
    TLM_STOP_ALL = 0x10,
};
int motion_control(camera_number camera, int source, uint32_t mask); // 0: keeps holding the camera

enum tlm_speed_kind : int { TLM_PAN_SPEED, TLM_TILT_SPEED, TLM_ZOOM_SPEED, TLM_FOCUS_SPEED };
int tlm_speed_control(camera_number camera, int source, int kind, int speed); // 0 to 15; -1: the usual one

enum tlm_preset_action : int { TLM_GO_TO, TLM_STORE, TLM_CLEAR };
int tlm_preset(camera_number camera, int source, int preset, int action);

enum tlm_action : int { TLM_SWITCH_OFF, TLM_SWITCH_ON, TLM_TOGGLE, TLM_PULSE, TLM_PROGRAM = TLM_PULSE };
int tlm_patrol(camera_number camera, int source, int action, int sequence);
int tlm_autopan(camera_number camera, int source, int action, int sequence);
int tlm_aux_control(camera_number camera, int source, int action, int number); // 1 washer, 2 wiper, 3 lamp

// What is no more than one operation of the camera: monitors, zones, menus, automatic lenses
int tlm_operate(camera_number camera, int source, tlm_op operation, int first = 0, int second = 0);

int tlm_change_protocol(camera_number camera, int source, int protocol);

tlm_cam_t tlm_get_camera_state(camera_number camera);
int tlm_home_preset(camera_number camera);
bool tlm_is_vmd_inhibited(camera_number camera); // motion counts for nothing: it moves, or isn't home

// These stop the cameras that would no longer hear it afterwards.
int tlm_set_port(int port, int protocol); // a port (1: COM1) serves it from now on, or none (0)
void tlm_set_offset(int offset);          // "telm_offset"
