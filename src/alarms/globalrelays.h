#pragma once

// Relays that tell what is going on at the unit as a whole. Each of ten conditions can have any relay, also
// one together with others: it is on as long as one of them holds. "global_relay_mask" says which are used.

enum global_output : int {
    GRELAY_ZONE_ALARM,
    GRELAY_MOTION,
    GRELAY_CAMERA_FAILED,
    GRELAY_SITE_SET, // blinks while people leave
    GRELAY_REPORTING,
    GRELAY_SITE_OVERRIDE, // as well
    GRELAY_CAMERA_MASKED,
    GRELAY_RECORDING,
    GRELAY_NOT_RECORDING,
    GRELAY_DRIVE_FAILED, // before this start
    GLOBAL_OUTPUTS,
};

void grelay_init();
void grelay_start(); // once the settings are read

void grelay_set(global_output output, bool on);
void grelay_set_state(int site_state); // every second
