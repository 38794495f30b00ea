#pragma once

// Profiles: the sizes, rates and codecs in which a camera's pictures can be had. Stream numbers 0 to 5 are
// the transmission profiles, for viewers; 6 and 7 the record profiles, see recordprofiles.h. All who take a
// camera's profile share one encoding.

#include "base/mask64.h"
#include "pictures/imgrequest.h"

#include <memory>
#include <string_view>
#include <vector>

enum profile_setting : int {
    PROFILE_INTERVAL = 0,     // ms between pictures
    PROFILE_TARGET_SIZE = 1,  // bytes of a JPEG picture of 704x576
    PROFILE_BIT_RATE = 2,     // kbit a second at 704x576
    PROFILE_KEY_INTERVAL = 3, // pictures
    PROFILE_RATE = 4,         // pictures a second
    PROFILE_RESOLUTION = 6,   // resolution code
    PROFILE_CODEC = 7,        // 0 JPEG, 1 or 3 MPEG-4, 4 H.264
};

void profiles_init(); // registers their settings

// "HI", "MED" and "LO" in any case; the MPEG set follows the JPEG set. -1 for another name.
int get_trans_profile_number(std::string_view name, bool mpeg);
int get_profile_setting(int setting, camera_number camera, int profile); // -1 for what isn't there

stream_request_record profile_request(camera_number camera, int stream); // 0 to 7

// The first stream number below the limit whose profile has the pictures that are asked for; -1 when none
// has.
int profile_find_alike(const stream_request_record& wanted, int limit);

// What the site's state says of a record profile
struct record_rates {
    int rate = 0;        // pictures a second
    int target_size = 0; // 0: that of the transmission profile "HI"
    int resolution = 0;  // code for a camera of 704x576: full, half or a quarter of any camera's size
};
void profile_set_record(int stream, const record_rates& rates);

// One reader of the same profile of several cameras
using live_attachment = std::vector<attachment*>;
std::unique_ptr<live_attachment> profile_attach_live(mask64 cameras, int profile, picture_reader& reader);
void profile_detach_live(std::unique_ptr<live_attachment> live);
