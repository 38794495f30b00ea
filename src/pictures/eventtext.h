#pragma once

// The next picture of a camera carries what happened there in its header text, so that a recording tells it
// by itself.

#include "unit/events.h"

#include <string>

void event_text_init();

std::string event_picture_line(const event_entry& entry); // "DbaseEntry:..."
