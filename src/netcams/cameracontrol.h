#pragma once

// What is sent to a camera on the network, or to the unit that has it, besides asking for pictures: above all
// to move it. Who calls never waits for the camera.

#include "base/cameranumber.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

// Also takes lines "CAMERA,PORT,TEXT" of other programs in "/tool/spipe/udptlm": the text goes to that port
// of the camera's host as one datagram.
void camera_control_start();

// A path to ask the camera for, after those before it; no camera waits for another one. -1 for a camera that
// is not on the network.
//
// Requests about the same matter, a number above 0, say how the camera shall be, and the newest holds: it is
// sent again until the camera has heard it, however long that takes. One that answers but can't do it, or
// that takes too long to answer, is asked for two minutes. Others are sent once.
//
// What ends a movement is done only when the camera obeys: one that refuses it turns on.
int ipcam_queue_tcp_out(camera_number camera, const std::string& request, int matter = 0,
                        bool ends_movement = false);

// The same for what takes several requests, on the thread of the place where the camera is asked; true when
// nothing of it needs to be sent again
int ipcam_queue_work(camera_number camera, const std::function<bool()>& work, int matter = 0,
                     bool ends_movement = false);

// How the camera took a request
enum class ipcam_reaction { obeys, refuses, is_slow, is_silent };
ipcam_reaction ipcam_last_reaction(camera_number camera);

// For work that is under way: at once, with what the camera answers, of at most that many bytes
ipcam_reaction ipcam_tcp_out_response(const std::string& request, std::string& answer, size_t most);
bool ipcam_has_newer_work(); // about the same matter

// A camera is asked where the settings had it at the first request, until it is left: there only what ends a
// movement is still said, for two minutes, and the next request goes to where the settings have the camera.
void ipcam_leave(camera_number camera);
bool ipcam_is_elsewhere(camera_number camera); // by now, or it has its first place
int ipcam_number(camera_number camera);        // of the camera there; 0 without a place

void ipcam_wait_until_sent(std::chrono::milliseconds longest);
