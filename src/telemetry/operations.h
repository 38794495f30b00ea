#pragma once

// The operations of telemetry/manager.h that a camera does at once, each by its name, for keyboards and
// scripts

#include "telemetry/manager.h"

#include <span>

int tlm_select_monitor(camera_number camera, int source, int monitor);
int tlm_define_zone(camera_number camera, int source, int zone, int stage); // 0 begins it, 1 ends it
int tlm_set_alarm_state(camera_number camera, int source, int state);
int tlm_send_raw_command(camera_number camera, int source, int first, int second);
int tlm_aux_wash(camera_number camera, int source, int action); // of tlm_action
int tlm_aux_wipe(camera_number camera, int source, int action);
int tlm_aux_lamp(camera_number camera, int source, int action);

int tlm_auto_focus(camera_number camera, int source);
int tlm_auto_iris(camera_number camera, int source);
int tlm_colour_mono(camera_number camera, int source);
int tlm_reset_dome(camera_number camera, int source, int mode);

// The camera's own menu
int tlm_menu_activate(camera_number camera, int source);
int tlm_menu_exit(camera_number camera, int source);
int tlm_cursor_key(camera_number camera, int source, int key); // 2 down, 8 up, 4 left, 6 right
int tlm_menu_item_select(camera_number camera, int source, int item);
int tlm_numeric_key(camera_number camera, int source, int key);

// By a part of the picture: no protocol that has a driver can do it.
int tlm_zoom_relative(camera_number camera, int source, int percent);           // -99 to 99, not 0
int tlm_pan_tilt_relative(camera_number camera, int source, int pan, int tilt); // 0 to 100

// One protocol for each camera, from the first. The last failure
int tlm_set_all_protocols(int source, std::span<const int> protocols);
