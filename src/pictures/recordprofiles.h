#pragma once

// What is recorded of each camera. The state of the site and the alarms say which cameras are recorded and
// how fast; a normal and an alarm profile say in which codec and bit rate.
//
// A recorder opens a seqcam with .recording set. Its pictures are those to be stored, in that order: the
// normal ones; during a camera's alarm those of the alarm profile; and in front of them, where normal
// recording is slower, the last seconds before the alarm. The header's flags tell the record_mode of each
// picture and where such a pre-trigger run begins and ends.
//
// A record profile with the settings of a transmission profile shares its encoding.

#include "base/mask64.h"
#include "pictures/imgrequest.h"

enum record_profile : int { RECORD_NORMAL = 0, RECORD_ALARM = 1 };

void record_profiles_init(); // registers the recording variables

void update_record_profiles(int site_state); // 0 unset, 1 set, 2 override
int get_site_state();                        // the same; 3 to 6 are changes under way
int get_recorded_state();                    // 0 to 2: whose settings hold now
void record_profiles_set_alarms(mask64 cameras);
void record_profiles_set_pretrigger(int seconds); // 2 at first

// A profile_setting of the state that the site is in; -1 for what isn't there.
int get_record_profile_setting(int setting, camera_number camera, int profile);

mask64 record_profiles_mask();                  // the cameras that are recorded now
mask64 record_profiles_mask_in(int site_state); // in this state: 0 to 2

// For consumers without a seqcam: what is recorded of these cameras. After the last call nobody calls the
// reader.
struct record_share;
record_share* profile_share_rec(mask64 cameras, picture_reader& reader);
void profile_share_set_cameras(record_share& share, mask64 cameras);
void profile_detach_share(record_share* share);
