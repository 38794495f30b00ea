#pragma once

// The event database, where the unit remembers what happened. Events are reported through unit/events.h; here
// they are found again. They go when their pictures go.

#include "logs/eventring.h"
#include "os/notice.h"

void dbase_sysvars_init();
void dbase_init(); // once the settings are read; it waits for its drive by itself

// The identifier of the event found, or 0
int64_t dbase_read_entry(int64_t id, event_record& event, event_search mode = event_search::exact);
int64_t dbase_read_by_time(event_stamp time, event_record& event, event_search mode);

// Oldest first, until the visitor returns false. All who report or look for events wait meanwhile.
void dbase_visit(const std::function<bool(const event_record&)>& visitor);

int dbase_expire_range(int32_t from, int32_t to); // events whose pictures were of these seconds; their number
void dbase_clean_up();                            // gives their room back

extern notice<const event_entry&> event_told; // by its reporter, once or bit by bit
