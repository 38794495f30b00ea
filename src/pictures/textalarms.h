#pragma once

// Alarms by text: what a channel says may set an input of the alarm zones for a while, and be written into
// the event database. The settings "ti_*" tell which words and values count.

#include "base/mask64.h"

#include <string_view>

void text_alarms_init(); // registers the settings

void text_keyword_alarm(int channel, std::string_view line); // channels from 0; evaluates the zones
bool text_event_wanted(int channel);                         // of what a channel says
bool text_alarms_expire();                                   // true while an input is set

mask64 text_zone_inputs(); // those that are set
