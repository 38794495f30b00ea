#pragma once

// The console's commands for the monitor: what it shows as a file, test pictures, boxes and zoom.

#include <functional>

// Called around commands that need pictures though nobody may be watching.
void display_commands_init(std::function<void(bool wanted)> want_pictures);
