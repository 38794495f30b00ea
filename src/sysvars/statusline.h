#pragma once

// The short text that the unit shows about itself, in the variable img_status_msg. Messages take turns, a
// second each.

#include "hub/sysvar.h"

extern sv_text<256> img_status_msg;

void status_line_init();
void status_line_tick(); // every second
int add_message(const char* text,
                int seconds);    // below 0: until removed. It is shown next. Returns its number
void remove_message(int number); // one that is gone already is ignored
