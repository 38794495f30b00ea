#pragma once

// Events as text, for the console and for files

#include "logs/eventfile.h"

#include <string>

void event_list_init(); // the command DATABASE

std::string event_text(const event_record& event); // several lines

struct event_report {
    std::string text;      // one line
    std::string date;      // "05Mar2012", of the event
    std::string file_name; // "140309_2.txt": its time and camera
};
bool dbase_print_event(int64_t id, event_report& report); // false without such an event
