#pragma once

// Alarm detectors, from 1: first the unit's own contacts, from 9 on the inputs of its I/O boards. Those that
// are enabled set off the zones, and tampering with one is reported to the receiving centres.

void detectors_init(); // registers "detector_enable" and "detector_state"

void detectors_update(); // before the zones look at them; one call at a time
bool detector_is_active(int detector);
