#pragma once

// What this unit asks of another one. Each waits for the other unit, a few seconds at most; 0, or -1 when it
// couldn't be reached.

#include "peers/protocol.h"

#include <string>

peer_sender own_sender(); // this unit

// The capability is what the other unit tells of its camera: empty when it has none, or refuses.
int ip_stream_request(const std::string& host, const stream_request_record& request, std::string& capability);
int ip_stream_capability_request(const std::string& host, int camera, std::string& capability);

// Their cameras count as at the other unit; the sender is filled in.
int ip_stream_set_activity(const std::string& host, peer_activity_setup setup);
int ip_stream_set_vmd(const std::string& host, peer_motion_setup setup);
int ip_stream_send_text(const std::string& host, int camera, std::string_view text);
