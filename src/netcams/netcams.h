#pragma once

// Cameras on the network: "cam_mode" 3, with the address of their pictures in "ip_cam_url". Their pictures go
// as they are into the streams that are asked for; those of the cameras in "ipc_recode_mask", among which are
// all of RTSP, come in through the camera's own input and so have all sizes, kinds of video and motion
// detection.

#include "base/cameranumber.h"
#include "net/urllogin.h"

void netcams_init();
void netcams_start(); // once the settings are read

// Where requests for a camera go, and its log-in; without a host for one that isn't on the network.
url_profile netcam_server(camera_number camera); // with its port when it isn't the usual one
