#pragma once

// Cameras that move: which protocol each of them speaks, and which serial ports speak it.
//
// Every saved change is in force at once. A port that somebody else uses is taken as soon as he has left it:
// some leave it only when the unit stops.

void add_telem_sysvars();
void telemetry_init(); // once the settings are read
