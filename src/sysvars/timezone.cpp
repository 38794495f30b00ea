#include "sysvars/timezone.h"

#include "base/encode.h"
#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/path.h"
#include "base/text.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "os/log.h"
#include "sysvars/clock.h"
#include "sysvars/forms.h"
#include "sysvars/zonefiles.h"
#include "unit/records.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int32_t DAY = 86400;
constexpr const char* ZONE_FOLDER = "/appdrive/etc/tz";
constexpr int32_t LONGEST_SUMMER = 250 * DAY;
constexpr const char* NO_ZONE = "nodst";
constexpr size_t MOST_FILES = 255;
constexpr size_t FILE_NAME_SIZE = 8;

struct zone_change {
    int32_t date; // local midnight, in seconds
    bool summer;
};

struct time_zone {
    int32_t offset = 0;
    int32_t extra = 3600;           // in summer
    int32_t standard_begins = 7200; // time of day
    int32_t summer_begins = 3600;
    std::string standard_name = "GMT";
    std::string summer_name = "BST";
    std::string description;
    std::vector<zone_change> changes; // by date
    bool found = false;

    // In UTC: the time of day counts in the local time before the change.
    int32_t moment(const zone_change& change) const {
        return change.summer ? change.date + summer_begins - offset
                             : change.date + standard_begins - offset - extra;
    }
};

std::recursive_mutex zone_lock;
time_zone zone;
bool summer_now;
int32_t said_expired; // the zone's last change, once the log has been told that no more follow

std::atomic<int32_t> current_dst;
std::atomic<uint32_t> zone_count;
sv_text<FILE_NAME_SIZE + 2, MOST_FILES + 1> zone_names;
sv_text<136, MOST_FILES + 1> zone_descriptions;
sv_text<FILE_NAME_SIZE + 1> chosen_zone;

int32_t seconds_of_minutes(const std::string& minutes) {
    return std::clamp(leading_number(minutes).value_or(0), -DAY / 60, DAY / 60) * 60;
}

void read_time_of_day(const std::string& text, int32_t& seconds) {
    int hours = 0;
    int minutes = 0;
    if (sscanf(text.c_str(), "%d:%d", &hours, &minutes) == 2 && hours >= 0 && hours < 24 && minutes >= 0 &&
        minutes < 60) {
        seconds = hours * 3600 + minutes * 60;
    }
}

void add_change(const std::string& text, bool summer, std::vector<zone_change>& changes) {
    tm date = {};
    if (sscanf(text.c_str(), "%d-%d-%d", &date.tm_mon, &date.tm_mday, &date.tm_year) != 3) {
        return;
    }
    date.tm_mon -= 1;
    date.tm_year += date.tm_year < 70 ? 100 : 0;
    date.tm_year -= date.tm_year > 1900 ? 1900 : 0;
    const time_t midnight = timegm(&date);
    if (midnight < 0 || midnight > INT32_MAX - 4 * DAY) { // beyond the unit's clock, or no date at all
        return;
    }
    const zone_change change = {int32_t(midnight), summer};
    const auto place =
        std::lower_bound(changes.begin(), changes.end(), change,
                         [](const zone_change& a, const zone_change& b) { return a.date < b.date; });
    if (place == changes.end() || place->date != change.date) {
        changes.insert(place, change);
    }
}

void read_setting(const std::string& section, const section_line& line, time_zone& read) {
    const bool summer = line.key == "summer";
    if (section == "dates") {
        add_change(line.value, summer, read.changes);
    } else if (section == "locale") {
        if (line.key == "offset") {
            read.offset = seconds_of_minutes(line.value);
        } else {
            (summer ? read.summer_name : read.standard_name) = line.value.substr(0, FILE_NAME_SIZE);
        }
    } else if (section == "time") {
        if (line.key == "offset") {
            read.extra = seconds_of_minutes(line.value);
        } else {
            read_time_of_day(line.value, summer ? read.summer_begins : read.standard_begins);
        }
    } else if (section == "desc" && read.description.empty()) {
        read.description = line.text;
    }
}

std::optional<time_zone> read_zone(const std::string& path) {
    std::vector<text_section> sections;
    if (!read_section_file(path.c_str(), sections)) {
        return {};
    }
    time_zone read;
    read.found = true;
    for (const text_section& section : sections) {
        for (const section_line& line : section.lines) {
            read_setting(section.name, line, read);
        }
    }
    return read;
}

struct catalogue_entry {
    int32_t offset;
    std::string name;
    std::string description;
    auto operator<=>(const catalogue_entry&) const = default;
};

std::vector<std::string> listed_files(const std::string& folder) {
    std::vector<std::string> names;
    sys::directory* open = sys::opendir(folder.c_str());
    for (sys::directory_entry entry; open && sys::readdir(open, &entry);) {
        const std::string name = entry.name;
        if (equal_without_case(path_extension(name), "ini")) {
            names.push_back(name);
        }
    }
    if (open) {
        sys::closedir(open);
    }
    log_printf(LOG_DEBUG, "CLOCK: found %zu timezone ini files\n", names.size());
    if (names.size() > MOST_FILES) {
        log_printf(LOG_DEBUG, "SYSTEM: exceeded max files count (%zu)\n", MOST_FILES);
        names.resize(MOST_FILES);
    }
    return names;
}

// Countries change their law: the files are written anew when the program brings others than last time. Until
// then changes on the card stay.
void renew_zone_files(const std::string& folder) {
    std::string all;
    for (const zone_file& zone : zone_files()) {
        all += zone.text;
    }
    const std::string mark = folder + "/written.md5";
    std::string written;
    read_whole_file(mark.c_str(), written);
    if (written == md5_hex(all)) {
        return;
    }
    fs_mktree(mark.c_str());
    const auto write = [&](const zone_file& zone) {
        return write_whole_file((folder + "/" + zone.name + ".ini").c_str(), zone.text);
    };
    if (!std::ranges::all_of(zone_files(), write) || !write_whole_file(mark.c_str(), md5_hex(all))) {
        log_printf(LOG_ERROR, "CLOCK: failed to write the time zones: %s\n", sys::error_text(sys::error()));
    }
}

void list_zones() {
    const std::string folder = ZONE_FOLDER;
    renew_zone_files(folder);
    std::vector<catalogue_entry> catalogue;
    for (const std::string& file : listed_files(folder)) {
        const std::string name = file.substr(0, file.size() - 4);
        if (const auto read = read_zone(folder + "/" + file)) {
            const std::string description =
                read->description.empty()
                    ? strprintf("%s timezone description (%d)", name.c_str(), read->offset / 3600)
                    : read->description;
            catalogue.push_back({read->offset, name, description});
        }
    }
    std::sort(catalogue.begin(), catalogue.end());
    zone_names.set(NO_ZONE, 0);
    zone_descriptions.set("No Daylight Savings", 0);
    for (size_t i = 0; i < catalogue.size(); ++i) {
        zone_names.set(catalogue[i].name, int(i + 1));
        zone_descriptions.set(catalogue[i].description, int(i + 1));
    }
    zone_count = uint32_t(catalogue.size() + 1);
}

// The name comes from a page or a command: it is a file's name and nothing more.
bool is_file_name(const std::string& name) {
    return std::all_of(name.begin(), name.end(),
                       [](char c) { return isalnum(uint8_t(c)) || c == '_' || c == '-' || c == '+'; });
}

time_zone find_zone(const std::string& name) {
    if (name.empty() || name == NO_ZONE || !is_file_name(name)) {
        log_printf(LOG_DEBUG, "CLOCK: timezone file not specified\n");
        return {};
    }
    for (const char* folder : {"/etc/tz", "/etc"}) {
        if (const auto read = read_zone(std::string("/appdrive") + folder + "/" + name + ".ini")) {
            return *read;
        }
        log_printf(LOG_DEBUG, "CLOCK: %s timezone file not found in %s\n", name.c_str(), folder);
    }
    return {};
}

void switch_to(bool summer, bool was_summer) {
    const char* line =
        summer ? "CLOCK: switching to Daylight Saving\n" : "CLOCK: switching out of Daylight Saving\n";
    if (summer == was_summer) {
        line = summer ? "CLOCK: already in Daylight Saving time\n" : "CLOCK: already in Standard time\n";
    }
    log_printf(LOG_DEBUG, "%s", line);
    current_dst = summer ? zone.extra : 0;
    sysvar_changed("current_dst");
    time_set_utc_offset_and_locale(zone.offset + current_dst,
                                   (summer ? zone.summer_name : zone.standard_name).c_str());
}

// The last change holds until the next one, but a summer that no change ends is over at some time.
bool summer_at(int64_t time) {
    const auto next = std::find_if(zone.changes.begin(), zone.changes.end(),
                                   [&](const zone_change& change) { return zone.moment(change) > time; });
    if (next != zone.changes.end()) {
        return !next->summer;
    }
    return !zone.changes.empty() && zone.changes.back().summer &&
           time - zone.moment(zone.changes.back()) < LONGEST_SUMMER;
}

void tell_expired(int32_t now) {
    if (!zone.changes.empty() && zone.moment(zone.changes.back()) <= now &&
        std::exchange(said_expired, zone.changes.back().date) != zone.changes.back().date) {
        log_printf(LOG_DEBUG, "CLOCK: DST list expired\n");
    }
}

// Without a zone the offset is what somebody sets by hand from now on.
void leave_zone() {
    current_dst = 0;
    sysvar_changed("current_dst");
    time_set_utc_offset_and_locale(0, time_zone().standard_name.c_str());
    summer_now = false;
}

int load_chosen_zone() {
    time_zone found = find_zone(chosen_zone.get());
    std::lock_guard guard(zone_lock);
    const bool had_zone = zone.found;
    zone = std::move(found);
    forms_lock_time_zone(zone.found);
    if (!zone.found) {
        if (had_zone) {
            leave_zone();
        }
        return 0;
    }
    log_printf(LOG_DEBUG, "CLOCK: offset from UTC %d\n", zone.offset);
    clock_check_dst(true);
    return !zone.changes.empty();
}

void zone_chosen() {
    const std::string name = chosen_zone.get();
    boot_data_edit([&](boot_data& boot) { // all 8 characters may be letters
        memset(boot.timezone, 0, sizeof boot.timezone);
        name.copy(boot.timezone, sizeof boot.timezone);
    });
    load_chosen_zone();
}

// A new unit has the clock of the machine on which it runs.
void take_hosts_zone() {
    const std::string place = " " + host_time_zone() + " ";
    const auto known = std::ranges::find_if(
        zone_files(), [&](const zone_file& file) { return file.places.find(place) != file.places.npos; });
    if (known != zone_files().end()) {
        chosen_zone.set(known->name);
        zone_chosen();
    }
}

// "london Europe/London Europe/Jersey ;newyork America/New_York ": what devices call the place where they are
std::string all_places() {
    std::string text;
    for (const zone_file& file : zone_files()) {
        text.append(text.empty() ? "" : ";").append(file.name).append(file.places);
    }
    return text;
}

// "0,3600;1774746000,7200;1792890000,3600": each offset behind the time from which it holds
std::string all_offsets() {
    std::lock_guard guard(zone_lock);
    std::vector<int64_t> times = {0};
    for (const zone_change& change : zone.changes) {
        times.push_back(zone.moment(change));
    }
    times.push_back(times.back() + LONGEST_SUMMER); // a summer that no change ends
    std::string text;
    for (const int64_t time : times) {
        text += (text.empty() ? "" : ";") + std::to_string(time) + "," + std::to_string(utc_offset_at(time));
    }
    return text;
}

time_zone copy_of_zone() {
    std::lock_guard guard(zone_lock);
    return zone;
}

void print_zone(tn_session&) {
    const time_zone shown = copy_of_zone();
    console_printf("Timezone information\r\n====================\r\n");
    console_printf("Standard timezone:         %s\r\n", shown.standard_name.c_str());
    console_printf("Daylight Savings timezone: %s\r\n", shown.summer_name.c_str());
    console_printf("Offset from GMT (minutes): %d\r\n\n", shown.offset / 60);
    console_printf("Change to standard time at %02d:%02d\r\n", shown.standard_begins / 3600,
                   shown.standard_begins / 60 % 60);
    console_printf("Change to DST at %02d:%02d\r\n", shown.summer_begins / 3600,
                   shown.summer_begins / 60 % 60);
    console_printf("Daylight savings offset (minutes): %d\r\n\n", shown.extra / 60);
    const int32_t today = time_current_secs() / DAY * DAY;
    for (const zone_change& change : shown.changes) {
        if (change.date >= today) {
            console_printf("%s time on %s\r\n%s", change.summer ? "Daylight saving" : "Standard",
                           utc_time_text(change.date, "%x").c_str(), change.summer ? "" : "\r\n");
        }
    }
    if (!shown.found) {
        console_printf("Timezone file not found\r\n");
    }
    console_printf("Current locale:           %s\r\n", safe_get_locale().c_str());
    console_printf("Current offset (minutes): %d\r\n", utc_offset / 60);
}

void register_zone() {
    tn_cmd_add("TIMEZONE", print_zone, "Show timezone data\r\n");
    chosen_zone.set(field_text(boot_data_in_force().timezone));
    records_defaulted.listen([] {
        chosen_zone.set(field_text(boot_data_in_force().timezone));
        sysvar_changed("timezone_data");
        load_chosen_zone();
    });
    const sv_test known_zone = {
        [](const std::string& name) { return name.empty() || name == NO_ZONE || find_zone(name).found; }};
    create_sysvars<SV_SYSTEM>({
        {"current_dst", current_dst, SV_READ_ONLY},
        {"utc_offsets", sv_get_text(all_offsets), SV_NO_STORE},
    });
    create_sysvars<SV_CONFIG>({
        {"timezone_name", zone_names, SV_READ_ONLY},
        {"timezone_desc", zone_descriptions, SV_READ_ONLY},
        {"timezones", zone_count, SV_READ_ONLY},
        {"timezone_places", sv_get_text(all_places), SV_NO_STORE},
        {"timezone_data", chosen_zone, SV_NO_STORE, known_zone, zone_chosen},
    });
}

} // namespace

int clock_init_timezones() {
    static std::once_flag once;
    std::call_once(once, register_zone);
    list_zones();
    if (options.new_folder && chosen_zone.get().empty()) {
        take_hosts_zone();
    }
    return load_chosen_zone();
}

void clock_check_dst(bool force) {
    std::lock_guard guard(zone_lock);
    if (!zone.found) {
        return;
    }
    const int32_t now = time_current_secs();
    const bool summer = summer_at(now);
    tell_expired(now);
    if (force) {
        log_printf(LOG_DEBUG, "CLOCK: force DST check\n");
    }
    if (force || summer != summer_now) {
        switch_to(summer, std::exchange(summer_now, summer));
    }
}

int32_t clock_summer_offset() {
    return current_dst;
}

int32_t utc_offset_at(int64_t seconds) {
    std::lock_guard guard(zone_lock);
    return utc_offset - current_dst + (summer_at(seconds) ? zone.extra : 0);
}

int64_t utc_of_local(int64_t local) {
    std::lock_guard guard(zone_lock);
    const int64_t standard = local - (utc_offset - current_dst);
    return summer_at(standard - zone.extra) ? standard - zone.extra : standard;
}
