#pragma once

// Carries the messages of all protocols on serial lines. Each port has a thread that keeps the line's speed
// and silences, and repeats what a moving camera must hear again and again: who sends never waits.

#include "base/mask64.h"
#include "os/notice.h"
#include "telemetry/driver.h"

#include <chrono>
#include <string>
#include <vector>

struct tlm_piece {
    std::string bytes;
    int gap_ms = 0; // least silence on the line after it
    bool operator==(const tlm_piece&) const = default;
};

struct tlm_message {
    std::vector<tlm_piece> pieces;
    int repeat_ms = -1;  // the last piece again after this silence; -1: once, 0: as soon as it has left
    bool shared = false; // one repetition for all cameras; else each has its own, which its next message ends
    bool complete = false; // names all that the camera does: of such that wait only the latest stays
};

// To every port that serves the camera's protocol. 0, TLM_NO_PORT, TLM_COMMS_FAILURE while they are not open,
// TLM_QUEUE_FULL
int tlm_send(const tlm_cam_t& camera, tlm_message message);
int tlm_send(const tlm_cam_t& camera, std::string bytes, int gap_ms = 0, int repeat_ms = -1);

// Drops what waits and was sent for one of these operations. Bit n: operation n
void tlm_forget_waiting(const tlm_cam_t& camera, uint64_t operations);

// Ports count from 1 (COM1).
bool tlm_may_use(int port);   // by its settings
bool tlm_open_port(int port); // false while somebody else uses it, or it is for something else
void tlm_close_port(int port);
mask64 tlm_open_ports();
extern notice<int> tlm_port_is_back; // its cameras have missed something while it was unplugged
int tlm_line_status(int protocol);   // 0: somebody hears what its cameras are told; or as of tlm_send()
bool tlm_port_write(int port, std::string bytes); // for who looks for faults

void tlm_serve_protocol(int port, int protocol, bool serves);
mask64 tlm_ports_of(int protocol);

void tlm_wait_until_sent(std::chrono::milliseconds longest); // all that waited when it was called

void tlm_set_debug(bool on); // all packets go into the debug log
bool tlm_get_debug();
