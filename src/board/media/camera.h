#pragma once

// The camera inputs of the box and the video port behind them. Each input's source (test picture, video file,
// V4L2 device, network address) keeps its own rhythm; a queued transfer takes the next frame of its input.

#include "base/cameranumber.h"
#include "board/media/frame.h"

#include <chrono>
#include <cstdint>
#include <span>
#include <string>

inline constexpr int CAMERA_MAX_INPUTS = 32;

// Takes the sources from the options, or as they were at the last start, and with them the number of inputs;
// adds the command "camera".
void cameras_start(int least_inputs = 4, int most_inputs = CAMERA_MAX_INPUTS);
int camera_inputs();
bool camera_is_missing(camera_number camera); // an input that nobody named, between others

struct camera_status {
    bool signal = false; // frames arrive
    int width = 0;       // of the latest frame
    int height = 0;
    int frame_rate = 25;
    std::string fault;                             // why there is no signal
    bool drawn = false;                            // no camera at all, but test pictures
    uint32_t frames = 0;                           // since it has this source
    std::chrono::steady_clock::duration silence{}; // since the latest one
};
camera_status camera_get_status(camera_number camera);

// An input whose pictures somebody else brings, as JPEG files: a camera on the network. It may be one above
// those that are there. Without pictures it tells the fault.
void camera_feed(camera_number camera, std::span<const uint8_t> jpeg, int frame_rate);
void camera_feed_fault(camera_number camera, const std::string& fault);
void camera_feed_end(camera_number camera); // the input has its own source again

// The same for an RTSP camera, which the input asks itself, or "none"
void camera_feed_from(camera_number camera, const std::string& address);

enum port_status : int { PORT_DONE = 0, PORT_TOO_SMALL = -4 };

// The record belongs to the caller and stays until done was called, on a thread of the port that must not
// wait. The frame's size is known only then; too small a buffer is told with the size that it needs.
struct port_transfer {
    int input = 0;
    uint8_t* buffer = nullptr;
    size_t capacity = 0;
    void (*done)(port_transfer* transfer, port_status status) = nullptr;
    frame_view frame; // out
    int age = 0;      // out: ms since it came
};

void port_queue(port_transfer* transfer);
