#pragma once

// When archives begin by themselves, and which recordings continuous archiving has yet to copy.

#include "archive/job.h"

#include <cstdint>

// Whether events should go to the FTP server now, by "ftp_timed".
bool events_are_due(int64_t last_archive);
void schedule_was_set();   // the time of today's archive isn't made up for
void schedule_begins();    // with the unit: what came due while it was off is due now
bool has_automatic_mode(); // or only what is asked for goes

// Whether an event goes by itself now. It waits for a while for its recordings to be full: what is closed
// before stays half empty.
bool is_ready(const archive_item& event);

bool archives_continuously();
void pause_continuous();                     // or go on
std::vector<archive_item> next_continuous(); // the oldest partitions that were never copied
