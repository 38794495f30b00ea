#pragma once

#include <cstdint>

// What is typed in a viewer of the monitor comes from the first keyboard (disks/keyboards.h).
void monitor_keys_start();

int key_of_symbol(uint32_t symbol); // X11's to Linux's, as on an American keyboard; 0: no key has it
