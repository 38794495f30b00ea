#pragma once

// Transmission profiles: the sizes, rates and codecs in which a camera can be watched. All viewers of a
// camera's profile share one encoding.

#include "base/mask64.h"
#include "pictures/imgrequest.h"

#include <memory>
#include <string_view>
#include <vector>

enum profile_setting : int {
    PROFILE_INTERVAL = 0,     // ms between pictures, 0 for every picture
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
int get_profile_setting(int setting, int camera_index, int profile);

// A consumer's queue on the same profile of several cameras
struct live_attachment {
    struct reader {
        int requester;
        attachment* handle;
    };
    std::vector<reader> readers;
};
std::unique_ptr<live_attachment> profile_attach_live(mask64 cameras, int profile, int queue,
                                                     attachment_notify notify, uintptr_t argument);
void profile_restart_live(live_attachment& live); // all its cameras begin again with a key picture
void profile_detach_live(std::unique_ptr<live_attachment> live);
