#pragma once

// Cameras of other units as cameras of this one: "cam_mode" 4, with the other unit in "ip_cam_url" and the
// camera's number there in "ip_cam_number".

#include "base/cameranumber.h"
#include "peers/commands.h"

#include <string>

void remote_cameras_init();
void remote_cameras_start(); // once the settings are read

// What another unit has told of its camera, which this unit knows by this number
void remote_camera_learnt(camera_number camera, const peer_camera& told);

// The other unit has agreed to send datagrams, and none has come: its cameras go on over TCP.
void remote_cameras_without_datagrams(const std::string& host);
