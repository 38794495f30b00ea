#pragma once

// Tells receivers where a camera's pictures are and how to decode them (SDP, RFC 4566): every five seconds to
// all who listen for announcements (RFC 2974), and through zq_mcastdisplaypic.cgi, which has the cameras sent
// for as long as its client stays.

#include "base/cameranumber.h"

#include <cstdint>
#include <string>

std::string mcast_sdp(camera_number camera, int32_t session_time); // the time is its version

void mcast_announcer_start();
