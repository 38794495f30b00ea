#include "archive/userevents.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "os/log.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <utility>

namespace {

constexpr const char* FILE_PATH = "/SAFE_UPD/datadrive/dload/userevents.ini";

constexpr int32_t DROPPED = 1;

std::mutex lock;
std::vector<user_event> events;

// Or they may come back with a disk
bool has_pictures(const user_event& event) {
    return event.start <= fs_away_until() ||
           !fs_partitions_between(domain_selector::any, event.start, event.end()).empty();
}

// With the lock held. What was archived is remembered as long as its pictures are there: the file that asked
// for it may be read again.
void save() {
    std::erase_if(events, [](const user_event& event) { return event.archived && !has_pictures(event); });
    std::string text;
    for (const user_event& event : events) {
        text += user_event_text(event) + strprintf("archived=%d\r\narchived_to=%s\r\nleft=", event.archived,
                                                   event.archived_to.c_str());
        for (const std::string& recording : event.left) {
            text += recording + " ";
        }
        text += "\r\n";
    }
    fs_mktree(FILE_PATH);
    if (!write_whole_file(FILE_PATH, text)) {
        log_printf(LOG_ERROR, "DOWNLOAD: %s could not be written\n", FILE_PATH);
    }
}

// What waits doesn't any more.
void settle(const std::function<bool(const user_event&)>& is_meant, int32_t archived,
            const std::string& to = "") {
    std::lock_guard guard(lock);
    bool has_changed = false;
    for (user_event& event : events) {
        if (event.archived == 0 && is_meant(event)) {
            event.archived = archived;
            event.archived_to = to;
            has_changed = true;
        }
    }
    if (has_changed) {
        save();
    }
}

// Names on the target: nobody leaves the archive's folder with them.
bool is_folder_name(std::string_view text) {
    const auto parts = str_split(text, "/\\");
    return std::ranges::none_of(parts, [](std::string_view part) { return part == ".."; }) &&
           std::ranges::none_of(text, is_control);
}

void read_line(const section_line& line, user_event& event) {
    const auto number = [&] { return leading_number<int64_t>(line.value).value_or(0); };
    unsigned low = 0;
    unsigned high = 0;
    if (line.has("start_time")) {
        event.start = int32_t(number());
    } else if (line.has("duration")) {
        event.duration = int32_t(std::clamp<int64_t>(number(), -1, INT32_MAX));
    } else if (line.has("cameras")) {
        const bool some = std::sscanf(line.value.c_str(), "%x,%x", &low, &high) == 2;
        event.cameras = some ? mask64(low, high) : mask64();
    } else if (line.has("event_title_directory")) {
        event.folder = line.value;
    } else if (line.has("destination")) {
        event.place = archive_place(std::clamp<int64_t>(number(), 0, ARCHIVE_PLACES - 1));
    } else if (line.has("request_id")) {
        event.id = uint32_t(number());
    } else if (line.has("options")) {
        event.options = uint32_t(number());
    } else if (line.has("archived_to")) {
        event.archived_to = line.value;
    } else if (line.has("archived")) {
        event.archived = int32_t(number());
    } else if (line.has("left") || (line.has("next") && number() > 0)) { // once only the first one's time
        for (std::string_view rest = line.value; !str_trimmed(rest).empty();) {
            event.left.emplace(str_take_word(rest));
        }
    }
}

std::string cameras_text(const user_event& event) {
    const mask64 cameras = event.chosen_cameras();
    return cameras.empty() ? "All cameras" : "Cams " + mask64_to_list(cameras);
}

void list_user_events(tn_session&) {
    std::string list;
    std::unique_lock guard(lock);
    for (const user_event& event : events) {
        list += strprintf("Event: %s, Sub-directory: %s, %s %s (+%d Seconds) (UTC)\r\n", event.name.c_str(),
                          event.folder.c_str(), cameras_text(event).c_str(),
                          utc_time_text(event.start, "%c").c_str(), event.duration);
        if (event.archived > DROPPED) {
            list += strprintf("\tArchived at %s (UTC) to %s\r\n", utc_time_text(event.archived, "%c").c_str(),
                              event.archived_to.c_str());
        }
    }
    guard.unlock();
    console_printf("%s", list.c_str());
}

} // namespace

bool user_event::is_same(const user_event& other) const {
    return name == other.name && start == other.start && duration == other.duration &&
           cameras == other.cameras && place == other.place && id == other.id;
}

std::vector<user_event> read_user_events(std::string_view text, archive_place place) {
    std::vector<user_event> found;
    for (const text_section& section : read_sections(text)) {
        user_event event;
        event.name = section.name;
        event.place = place;
        for (const section_line& line : section.lines) {
            read_line(line, event);
        }
        const bool makes_sense = !event.name.empty() && event.start > 0 && event.duration >= 0 &&
                                 event.duration <= INT32_MAX - event.start;
        if (makes_sense && is_folder_name(event.name) && is_folder_name(event.folder)) {
            found.push_back(std::move(event));
        } else {
            log_printf(LOG_DEBUG, "DOWNLOAD: event %s makes no sense\n", section.name.c_str());
        }
    }
    return found;
}

std::string user_event_text(const user_event& event) {
    const std::string cameras =
        event.cameras.empty() ? "0" : strprintf("0x%08X,0x%08X", event.cameras.low, event.cameras.high);
    std::string text = strprintf("[%s]\r\nstart_time=%u\r\nduration=%u\r\ncameras=%s\r\n", event.name.c_str(),
                                 unsigned(event.start), unsigned(event.duration), cameras.c_str());
    if (!event.folder.empty()) {
        text += "event_title_directory=" + event.folder + "\r\n";
    }
    return text + strprintf("destination=%d\r\nrequest_id=%u\r\noptions=%u\r\n", int(event.place), event.id,
                            event.options);
}

void user_events_init() {
    tn_cmd_add_exact("USER EVENTS", list_user_events, "List the events that are kept for the archive");
    std::string text;
    if (read_whole_file(FILE_PATH, text)) {
        std::lock_guard guard(lock);
        events = read_user_events(text, archive_place::ftp);
    }
}

void user_events_add(const std::vector<user_event>& added,
                     const std::function<std::set<std::string>(const user_event&)>& recordings_of) {
    std::lock_guard guard(lock);
    const size_t known = events.size();
    for (const user_event& event : added) {
        const char* name = event.name.c_str();
        if (std::ranges::any_of(events, [&](const user_event& old) { return old.is_same(event); })) {
            log_printf(LOG_DEBUG, "DOWNLOAD: user event %s is already in the database.\n", name);
        } else if (!has_pictures(event)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: event %s not on disk\n", name);
        } else {
            log_printf(LOG_DEBUG, "DOWNLOAD: user event %s added to the database.\n", name);
            events.push_back(event);
            events.back().left = recordings_of(event);
        }
    }
    if (events.size() != known) {
        save();
    }
}

std::vector<user_event> user_events_waiting(archive_place place) {
    std::lock_guard guard(lock);
    std::vector<user_event> waiting;
    const int32_t now = time_current_secs();
    std::ranges::copy_if(events, std::back_inserter(waiting), [&](const user_event& event) {
        const bool goes_on = event.start <= now && event.end() > now;
        return event.archived == 0 && event.place == place && !goes_on;
    });
    return waiting;
}

std::optional<int> user_events_result(uint32_t id) {
    std::lock_guard guard(lock);
    const auto is_done = [&](const user_event& event) { return event.id != id || event.archived > DROPPED; };
    const auto lacks_some = [&](const user_event& event) { return event.id == id && !event.left.empty(); };
    if (std::ranges::count(events, id, &user_event::id) == 0 || !std::ranges::all_of(events, is_done)) {
        return {};
    }
    return std::ranges::any_of(events, lacks_some) ? ARCHIVE_INCOMPLETE : ARCHIVE_DONE;
}

void user_event_done(const user_event& event, const std::string& to) {
    settle([&](const user_event& known) { return known.is_same(event); },
           std::max(time_current_secs(), DROPPED + 1), to);
}

void user_event_dropped(const user_event& event) {
    settle([&](const user_event& known) { return known.is_same(event); }, DROPPED);
}

void user_event_goes_on(const user_event& event, std::set<std::string> left) {
    std::lock_guard guard(lock);
    const auto known =
        std::ranges::find_if(events, [&](const user_event& one) { return one.is_same(event); });
    if (known == events.end()) {
        return;
    }
    if (known->left.contains(user_event::LOST)) { // also since this attempt has begun
        left.insert(user_event::LOST);
    }
    if (std::exchange(known->left, left) != left) {
        save();
    }
}

void user_events_drop(uint32_t id, std::optional<archive_place> place) {
    settle(
        [&](const user_event& known) { return known.id == id && known.place == place.value_or(known.place); },
        DROPPED);
}
