#pragma once

// Alarm detectors, from 1: first the unit's own contacts, from 9 on the inputs of its I/O boards. Those that
// are enabled set off the zones. Tampering with one is told by mail, as an event and to the receiving
// centres, and so is an I/O board that stops answering.

void detectors_init(); // registers "detector_enable" and "detector_state"

void detectors_update(); // before the zones look at them; one call at a time
bool detector_is_active(int detector);
