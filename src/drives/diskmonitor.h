#pragma once

// Mounts every disk that comes and unmounts what goes, on a thread of its own.

#include "os/notice.h"

#include <string>

void disk_monitor_start();
bool disk_monitor_wait(int ms); // until every disk present has been dealt with; false when it took longer

// Asks for a disk to be mounted or unmounted as if it had been plugged or pulled.
void usb_mon_post_event(const std::string& device, bool mount);

// Who decides about USB drives: it gives the path of a device ("DU0") before it is mounted; empty: not at
// all.
using usb_path_chooser = std::string (*)(const std::string& device, const std::string& usual);
void usb_path_hook_set(usb_path_chooser choose);

extern notice<> drives_changed; // mounted or unmounted
