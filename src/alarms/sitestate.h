#pragma once

// Whether the site is set, because nobody should be there. A weekly schedule, a keyswitch and the operator of
// a control room ask for it; the last of them is followed. A zone that is its contact replaces the first two.
// Being set lasts 30 seconds, in which its alarms count already.
//
// An operator forces a state until a certain time; then the schedule holds again. All of it goes on over a
// restart. The state is the variable system_set, and says what is recorded (pictures/recordprofiles.h).

enum site_state : int {
    SITE_UNSET = 0,
    SITE_SET = 1,
    SITE_OVERRIDE = 2, // extra secure
    SITE_SET_IN_PROGRESS = 3,
    SITE_OVERRIDE_IN_PROGRESS = 5,
    SITE_UNKNOWN = 7, // until the unit has started
};

void site_state_init();
void site_state_start(); // once the settings are read

void site_state_follow_contact(site_state wanted); // SITE_UNKNOWN: no zone is the site's contact
