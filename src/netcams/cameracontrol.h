#pragma once

// What is sent to a camera on the network, or to the unit that has it, besides asking for pictures: above all
// to move it. Who calls never waits for the camera.

#include <string>

void camera_control_start();

// A path to ask the camera for, after those before it. -1 for a camera that nobody is connected to.
int ipcam_queue_tcp_out(int camera, const std::string& request);

// The same at once; with what the camera answers, of at most that many bytes.
int ipcam_tcp_out_response(int camera, const std::string& request, std::string* answer = nullptr,
                           size_t most = 4096);

// One datagram to a port of the camera's host. Also for other programs: lines "CAMERA,PORT,TEXT" in
// "/tool/spipe/udptlm".
int ipcam_udp_telemetry_send(int camera, int port, const std::string& text);
