#pragma once

// The stretches of recordings that people want archived. They come as sections of a text file,
// "download.ini", and are remembered until their pictures are gone, with the place where each is wanted.

#include "archive/target.h"
#include "base/mask64.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

enum archive_option : uint32_t {
    ARCHIVE_WITH_WATERMARK = 1,
    ARCHIVE_ENDS_PROTECTION = 2,
    ARCHIVE_VERIFIED = 4,
    ARCHIVE_EJECTED = 0x10,
    ARCHIVE_WITH_VIEWER = 0x20,
};

struct user_event {
    std::string name;   // "USER_101500_00"
    std::string folder; // on the target; empty: its name
    mask64 cameras;     // empty, or full: all
    int32_t start = 0;
    int32_t duration = 0;
    archive_place place = archive_place::ftp;
    uint32_t id = 0; // of the request
    uint32_t options = ARCHIVE_WITH_WATERMARK;
    int32_t archived = 0; // 0: waits; 1: not wanted any more; else when it was done
    std::string archived_to;
    std::set<std::string> left; // "time/file" of its recordings without a copy: at the end they are lost

    static constexpr const char* LOST = "1"; // among them: nobody knows what, and it won't come back

    int32_t end() const { return start + duration; }
    mask64 chosen_cameras() const { return cameras == ~mask64() ? mask64() : cameras; } // empty: all
    bool is_same(const user_event& other) const;
};

// A file that a person wrote names no place: it then is for the archive that reads it.
std::vector<user_event> read_user_events(std::string_view text, archive_place place);
std::string user_event_text(const user_event& event);

void user_events_init(); // reads what waits, and registers the console's list
// Those that it hasn't, with their recordings
void user_events_add(const std::vector<user_event>& added,
                     const std::function<std::set<std::string>(const user_event&)>& recordings_of);
std::vector<user_event> user_events_waiting(archive_place place); // that are over
std::optional<int> user_events_result(uint32_t id); // an archive_result, once all of that request are done
void user_event_done(const user_event& event, const std::string& to);
void user_event_dropped(const user_event& event); // its pictures are gone
void user_event_goes_on(const user_event& event, std::set<std::string> left);
// Those of a request that wait, for one place or all
void user_events_drop(uint32_t id, std::optional<archive_place> place = {});
