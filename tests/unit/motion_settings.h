#pragma once

// Motion detection and its alarms, with all whose settings they follow

#include "alarms/vmd.h"
#include "alarms/vmdalarms.h"
#include "pictures/imgrequest.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"
#include "video/cameras.h"

inline void register_motion_settings() {
    cameras_init();
    imgrequest_init();
    profiles_init();
    record_profiles_init();
    vmd_init();
    vmd_alarms_init();
}
