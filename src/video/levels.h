#pragma once

// What the pictures of each camera measure, and from where on that is an alarm.

#include "base/mask64.h"

void levels_init();

void safe_set_light_level(camera_number camera, int value);
void safe_set_contrast_level(camera_number camera, int value);
bool safe_contrast_alarm(camera_number camera);
bool safe_update_contrast_alarm(camera_number camera); // whether it has begun or ended since the last call
mask64 safe_get_low_contrast_mask();
mask64 safe_get_low_light_mask();
