#pragma once

// Events that come as lines through "/tool/spipe/dbase": time,offset,camera,"text","text2" and perhaps ,type;
// and what other units report by text message, through "/tool/spipe/csv_sms": "TIMED","Van
// 7",time,latitude,longitude,speed,course,"place","more"

#include "unit/events.h"

#include <string_view>

void event_pipe_open();  // early at the start: from here on the pipes keep what is reported
void event_pipe_start(); // once the database is open

bool event_from_line(std::string_view line, event_entry& entry); // false: no event line
bool event_from_report(std::string_view line, event_entry& entry);
