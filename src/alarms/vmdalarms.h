#pragma once

// What motion does: it is an alarm of its camera while the state of the site wants it, and stays one for some
// seconds after the last motion. "vmd_mode" tells for each camera when it counts and what happens then.

#include "base/mask64.h"

void vmd_alarms_init();  // registers the settings
void vmd_alarms_start(); // once they are read

mask64 cameras_in_alarm(); // now, also those of zones
