#pragma once

// What a segment shows, as people and pages write it:
//
//     localhost/imgtext.cgi?cam=3                        a camera of this unit
//     localhost/replay_pic.cgi?control=play&time=T&cam=3 its recordings
//     10.0.0.7/display_pic.cgi?res=med&cam=3             a camera of another unit
//     slaveip=10.0.0.7;user;password,res=med&cam=3       the same, with a log-in

#include "display/sources.h"

#include <optional>
#include <string>
#include <string_view>

struct segment_source {
    source_type type = SOURCE_NONE;
    std::string url;  // host, "/" and what is asked for there, without the camera
    int camera = 0;   // 0: whatever it sends
    std::string user; // who logs in there
};

// The command is what other units are asked when only their address is given. Nothing when the text makes no
// sense.
std::optional<segment_source> dissect_connection(std::string_view text, std::string_view command, int monitor,
                                                 int segment);

// Whose log-in a connection names, and where its password stands in the text. Nothing without one.
struct named_login {
    std::string_view host;
    std::string_view user;
    std::string_view password;
};
std::optional<named_login> connection_login(std::string_view text);
