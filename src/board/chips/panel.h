#pragma once

// The front of the box: a display of a few lines, a buzzer, and the contact that tells of a fault. "panel" in
// board.sock shows them.

#include <string>

void panel_start();
void panel_set_line(int line, const std::string& text); // from 1; an empty one goes dark
void panel_set_buzzer(bool on);
void panel_set_fault(bool closed);
