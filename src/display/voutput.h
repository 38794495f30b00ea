#pragma once

// What the monitors show: a layout each, and a source for each of its segments, as the variables "layouts"
// and "connections" tell. Sources run only while somebody watches.

#include "base/cameranumber.h"
#include "os/notice.h"

#include <cstdint>
#include <string>
#include <string_view>

void init_voutput(int monitors); // registers the settings, with a new unit's own cameras on the first monitor
void start_voutput();            // once they are read

// What people type while they look at the monitor: the key's number in X11, and whether it is down
extern notice<uint32_t, bool> monitor_key_pressed;

// The first of the unit's own cameras that the monitor shows live, or none
extern notice<camera_number> monitor_live_camera;

// Somebody has named this unit in the settings, as what the monitor shows or among the other units.
bool voutput_knows_unit(std::string_view address);

// Shows this in a segment of the first monitor for as long as the object lives. -1: nowhere.
class shown_meanwhile {
  public:
    shown_meanwhile(int segment, const std::string& connection);
    ~shown_meanwhile();
    shown_meanwhile(const shown_meanwhile&) = delete;
    shown_meanwhile& operator=(const shown_meanwhile&) = delete;

  private:
    const int segment;
};
