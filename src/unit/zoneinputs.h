#pragma once

// Inputs of the alarm zones that the unit itself drives: the variable "system_zone_input_mask".

#include "hub/sysvar.h"
#include "os/notice.h"

enum zone_input : int {
    ZONE_INPUT_DISK = 6,       // one has failed
    ZONE_INPUT_PROTECTION = 7, // too many recordings are protected
    ZONE_INPUT_SECURITY = 8,
};

void system_zone_inputs_init();

extern sv_mask system_zone_inputs;
void system_zone_input_set(zone_input input, bool on); // callable from anywhere that may wait
extern std::atomic<uint32_t> zones_in_alarm;           // those in alarm, a bit each
extern sv_mask alm_active;                             // the detectors that are

// After any input of the zones has changed; callable like system_zone_input_set
extern notice<> zones_changed;
void zones_evaluate(); // tells it
