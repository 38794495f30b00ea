#pragma once

// Archiving: copies recordings to an FTP server, a disc or a drive, by itself or at somebody's wish. One task
// does one archive after the other. What fails for want of a server, a drive or a blank disc waits, and goes
// on when that is there.

#include "archive/job.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

void archiver_init();  // settings
void archiver_start(); // once the settings are read

void archive_wake();                       // there may be something to do
void archive_trigger(archive_place place); // all events that wait go there now

bool archive_is_ready();                                     // the recordings are known
void archive_request(const std::vector<user_event>& wanted); // one request, whose turn will come

struct archive_now {
    archive_place place;
    uint32_t id;
    int percent;
};
std::optional<archive_now> archive_running();

enum class archive_state { unknown, waits, runs, ended };
struct archive_report {
    archive_state state = archive_state::unknown;
    int result = ARCHIVE_DONE; // why it waits or doesn't get on, or how it has ended
    int percent = 0;
};
archive_report archive_report_of(uint32_t id);

// Stops an archive to the FTP server (0: whichever runs), or one that only waits. False when there is none.
bool archive_abort(uint32_t id);
bool archive_forget(
    archive_place place); // what waits for it without an id: all events, and a script's stretches
