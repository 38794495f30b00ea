#pragma once

// Events that come as lines through "/tool/spipe/dbase": time,offset,camera,"text","text2" and perhaps ,type

#include "unit/events.h"

#include <string_view>

void event_pipe_open();  // early at the start: from here on the pipe keeps what is reported
void event_pipe_start(); // once the database is open

bool event_from_line(std::string_view line, event_entry& entry); // false: no event line
