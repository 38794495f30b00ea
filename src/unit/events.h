#pragma once

// Reporting events: what happened, when, and at which camera. They are kept in the event database, which
// logs/eventbase.h reads. Nobody who reports waits for a disk.

#include <cstddef>
#include <cstdint>
#include <string_view>

enum event_type : uint32_t {
    EVENT_ZONE = 1, // an alarm
    EVENT_MOTION = 2,
    EVENT_GPS = 4,
    EVENT_SYSTEM = 8,
    EVENT_TEXT = 64,
    EVENT_USER = 128,
    EVENT_SECURITY = 256,
};

enum event_status : uint32_t {
    EVENT_PENDING = 1, // created, and nothing more
    EVENT_INITIALISED = 2,
    EVENT_CLOSED = 4,
    EVENT_ARCHIVED = 8,
};

enum event_archive : int32_t { ARCHIVE_NOT = 0, ARCHIVE_WANTED = 1 }; // larger: the time when it was archived

// As it is stored. The texts end with their field or with a zero (set_field in unit/eeprom.h).
struct event_entry {
    int32_t time;       // seconds since 1970 UTC
    int32_t utc_offset; // seconds
    uint32_t camera;    // from 1; 0: none
    char text[32];
    char text2[24];
    uint32_t sub_number; // the input or zone within the camera
    uint32_t type;       // event_type
    uint32_t after;      // seconds of pictures that belong to it
    uint32_t before;
    uint32_t status;  // event_status
    int32_t archived; // event_archive
};
static_assert(sizeof(event_entry) == 92 && offsetof(event_entry, sub_number) == 68 &&
              offsetof(event_entry, archived) == 88);

// An event that is told bit by bit: a new one has the current time and is pending. The identifier is 0 only
// while the database isn't open.
int64_t dbase_new_entry();

// What is not 0 or empty in the entry replaces what the event has; time and offset only when asked for. 0, or
// -1 without such an event.
int dbase_write_entry(int64_t id, const event_entry& entry, bool update_times = false);

// An event that is complete at once. Its identifier, or 0.
int64_t dbase_add_entry(const event_entry& entry, bool update_times = false);
int dbase_add_store_event(std::string_view text, uint32_t type); // of the recording store: 0 or -1

// The same as a line "time,offset,camera,"text","text2"" for "/tool/spipe/dbase", as scripts write
// it too. What could break the line becomes a blank. It may be sent before the database is open.
bool event_line_write(int32_t time, int camera, std::string_view text, std::string_view text2 = " ");
bool database_write(std::string_view text, int camera = 0); // of now
