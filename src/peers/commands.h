#pragma once

// What this unit asks of another one. Each waits for the other unit, a few seconds at most; 0, or -1 when it
// couldn't be reached.

#include "peers/protocol.h"

#include <string>

peer_sender own_sender(); // this unit

// What the other unit tells of its camera
struct peer_camera {
    std::string capability; // empty when it has none, or refuses
    bool comes_from_here = false;
};
int ip_stream_request(const std::string& host, const stream_request_record& request, peer_camera& told);
int ip_stream_capability_request(const std::string& host, int camera, peer_camera& told);

// Their cameras count as at the other unit; the sender is filled in.
int ip_stream_set_activity(const std::string& host, peer_activity_setup setup);
int ip_stream_set_vmd(const std::string& host, peer_motion_setup setup);
int ip_stream_send_text(const std::string& host, int camera, std::string_view text);
