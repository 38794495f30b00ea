#pragma once

// Analytics of pictures run elsewhere: in cameras, and in programs of the unit's owner. The unit keeps their
// settings, about which it knows nothing but their names, and passes on what they find.

#include "base/cameranumber.h"
#include "os/notice.h"

#include <cstdint>
#include <string>
#include <string_view>

void analytics_init(); // registers the settings

void analytics_run(); // asks the programs to start: "va_run"

// Events from a camera, as they came, for the script that handles them: it reads "/tool/pipe/va_events_00"
// (camera 1), and has set "va_script_running_00".
void analytics_events(camera_number camera, std::string_view data);

// The number plate of a car, and how sure the camera is, in percent: motion of its own kind (alarms/vmd.h)
void analytics_plate(camera_number camera, std::string_view plate, int confidence, uint32_t flags);

struct number_plate {
    camera_number camera;
    std::string text;
    int confidence;
    uint32_t flags;
};
extern notice<const number_plate&> plate_read;
