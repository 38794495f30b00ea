#pragma once

// The service "rtsp": players ask for camera 1 there and are told its multicast group.

void rtsp_server_init();
