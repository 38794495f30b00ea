#pragma once

// What is sent to a camera on the network, or to the unit that has it, besides asking for pictures: above all
// to move it. Who calls never waits for the camera.

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

void camera_control_start();

// A path to ask the camera for, after those before it; no camera waits for another one. -1 for a camera that
// is not on the network. Of many that wait the oldest gives way. The kind, from 0 to 63, is the caller's own.
int ipcam_queue_tcp_out(int camera, const std::string& request, int kind = 0);

// The same for what takes several requests
int ipcam_queue_work(int camera, std::function<void()> work, int kind = 0);

void ipcam_forget_waiting(int camera, uint64_t kinds); // bit n: those of kind n
void ipcam_wait_until_sent(std::chrono::milliseconds longest);

// At once, with what the camera answers, of at most that many bytes
int ipcam_tcp_out_response(int camera, const std::string& request, std::string* answer = nullptr,
                           size_t most = 4096);
bool ipcam_answers(int camera); // false after a request without an answer

// One datagram to a port of the camera's host. Also for other programs: lines "CAMERA,PORT,TEXT" in
// "/tool/spipe/udptlm".
int ipcam_udp_telemetry_send(int camera, int port, const std::string& text);
