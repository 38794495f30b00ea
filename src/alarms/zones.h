#pragma once

// Alarm zones. Each combines sources (contacts, motion, texts, what happens to the unit) by their numbers
// into one alarm, which counts in the states of the site that it is armed for. What happens then:
// alarms/zonealarms.h.
//
//     1 to 32     detectors: the unit's contacts first
//     33 to 48    motion at the cameras 1 to 16, and 81 to 96 at those from 17 on (alarms/vmd.h); 113 to 128
//                 are the first 16 once more
//     65 to 80    the unit's own inputs (unit/zoneinputs.h)
//     97 to 112   module 15 of alarms/alarmio.h
//     129 to 160  texts (pictures/textalarms.h)
//
// One zone may be the contact that sets and unsets the site. zones_evaluate() of unit/zoneinputs.h is called
// after any source has changed.

void zones_init();
void zones_start(); // once the settings are read, and before the state of the site is known
