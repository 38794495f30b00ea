#pragma once

// The short text that the unit shows about itself, in the variable img_status_msg. Messages take turns, a
// second each.

#include "platform/sysvar.h"

extern sv_text<256> img_status_msg;

struct status_message;

void status_line_init();
void status_line_tick();                                    // every second
status_message* add_message(const char* text, int seconds); // below 0: until removed. It is shown next.
void remove_message(status_message* message);               // one that is gone already is ignored
