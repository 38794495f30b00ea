#pragma once

// What modules ask to have called when the unit stops or goes back to its factory settings.

#include "os/notice.h"

using hook_function = void (*)();

// Called newest first, once, within a few seconds: write what must last and return.
void stop_hook_add(const char* name, hook_function hook);
void stop_hooks_run();

extern notice<> factory_reset;
