#include "websrv/eventcgi.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/text.h"
#include "base/utf8.h"
#include "hub/cgi.h"
#include "logs/eventbase.h"
#include "pictures/textmatch.h"
#include "recording/textsearch.h"
#include "unit/eeprom.h"
#include "unit/unitclock.h"
#include "video/cameras.h"
#include "websrv/textcgi.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

constexpr int MOST_LISTED = 100000;

constexpr web_argument listing[] = {
    {"time", "0"},          {"range", "2147483647"}, {"format", "js"},      {"listlength", "100"},
    {"cammask", "0"},       {"almmask", "0"},        {"vmdmask", "0"},      {"gpsmask", "0"},
    {"sysmask", "0"},       {"usermask", "0"},       {"secmask", "0"},      {"text"},
    {"report_no_cam", "0"}, {"textmask", "3ffff"},   {"textmode", "event"}, {"keymask", "0"},
    {"keepalive", "0"},     {"excepop1", "0"},       {"excepval1", "0"},    {"excepstr1"},
    {"excepjoin1", "0"},    {"excepop2", "0"},       {"excepval2", "0"},    {"excepstr2"},
    {"excepjoin2", "0"},    {"excepop3", "0"},       {"excepval3", "0"},    {"excepstr3"},
};

// Which events are asked for, and which of them the client may see
struct event_filter {
    int64_t from;
    int64_t to;
    mask64 cameras; // with events of any type
    struct {
        uint32_t type;
        mask64 cameras;
    } types[7];
    bool without_camera;
    std::string text;               // lower case
    std::array<text_term, 3> terms; // for the texts of tills and other devices
    bool sees_all;
    mask64 allowed;

    bool wants_all() const {
        return cameras.empty() &&
               std::ranges::all_of(types, [](const auto& row) { return row.cameras.empty(); });
    }
    bool wants(const event_entry& entry) const {
        const auto has = [&](mask64 mask) {
            return entry.camera ? mask.has(int(entry.camera)) : without_camera && !mask.empty();
        };
        return wants_all() || has(cameras) || std::ranges::any_of(types, [&](const auto& row) {
                   return entry.type & row.type && has(row.cameras);
               });
    }
    bool has_text(std::string_view within) const {
        return text.empty() || !std::ranges::search(within, text, {}, lower_case).empty();
    }
    bool has_text(const event_entry& entry) const {
        const auto within = [](const auto& field) {
            return std::string_view(field, strnlen(field, sizeof field));
        };
        return has_text(within(entry.text)) || has_text(within(entry.text2));
    }
    bool wants_device_texts() const {
        return !text.empty() ||
               std::ranges::any_of(terms, [](const text_term& term) { return !term.pattern.empty(); });
    }
    bool shows(const event_entry& entry) const {
        const bool may_see = sees_all || allowed.has(int(entry.camera));
        return may_see && entry.time >= from && entry.time <= to && wants(entry) && has_text(entry);
    }
};

event_filter filter_of(const web_query<listing>& ask, const web_client& client) {
    const int64_t from = ask.number("time", INT32_MIN, INT32_MAX);
    return {
        .from = from,
        .to = from + ask.number("range", 0, INT32_MAX),
        .cameras = ask.mask("cammask"),
        .types = {{EVENT_ZONE, ask.mask("almmask")},
                  {EVENT_MOTION, ask.mask("vmdmask")},
                  {EVENT_GPS, ask.mask("gpsmask")},
                  {EVENT_SYSTEM, ask.mask("sysmask")},
                  {EVENT_TEXT, ask.given("textmask") ? ask.mask("textmask") : mask64()},
                  {EVENT_USER, ask.mask("usermask")},
                  {EVENT_SECURITY, ask.mask("secmask")}},
        .without_camera = ask.number("report_no_cam") != 0,
        .text = str_copy_lower(ask["text"]),
        .terms = {{{ask["excepstr1"], int(ask.number("excepop1", 0, 5)), ask["excepval1"],
                    ask.number("excepjoin1") != 0},
                   {ask["excepstr2"], int(ask.number("excepop2", 0, 5)), ask["excepval2"],
                    ask.number("excepjoin2") != 0},
                   {ask["excepstr3"], int(ask.number("excepop3", 0, 5)), ask["excepval3"]}}},
        .sees_all = client.sees_all,
        .allowed = client.live_cameras | client.replay_cameras,
    };
}

template <size_t SIZE> std::string shown(const char (&field)[SIZE]) {
    std::string text = field_text(field);
    str_trim_right(text);
    return text;
}

struct listed_event {
    event_record event;
    std::string text; // which may be longer than that of the event
};

constexpr const char* SCRIPT_START =
    "var event_data = new event_data_array();\r\n"
    "function event_data_entry(id, camera, text, text2, time, utc_offset, sub_number, type, after, before, "
    "status, archived )\r\n"
    "{\r\n this.id = id;\r\n this.camera = camera;\r\n this.text = text;\r\n this.text2 = text2;\r\n"
    " this.time = time;\r\n this.utc_offset = utc_offset;\r\n this.sub_number = sub_number;\r\n"
    " this.type = type;\r\n this.after = after;\r\n this.before = before;\r\n this.status = status;\r\n"
    " this.archived = archived;\r\n return this;\r\n}\r\n"
    "function event_data_array()\r\n{\r\n\tthis.length = 0;\r\n";

std::string script_of(const std::vector<listed_event>& events) {
    std::string script = SCRIPT_START;
    int number = 0;
    for (const auto& [event, text] : events) {
        const event_entry& entry = event.entry;
        script += strprintf(
            "\tthis[%d] = new event_data_entry(%u, %u, \"%s\", \"%s\", %d, %d, %u, %u, %u, %u, %u, %d );\r\n",
            ++number, uint32_t(event.id), entry.camera, script_encode(text).c_str(),
            script_encode(shown(entry.text2)).c_str(), entry.time, entry.utc_offset, entry.sub_number,
            entry.type, entry.after, entry.before, entry.status, entry.archived);
    }
    return script + strprintf("\tthis.length = %d;\r\n\treturn this;\r\n}\r\n", number);
}

// The first five fields are those of a line of stored text.
std::string lines_of(const std::vector<listed_event>& events) {
    std::string lines;
    int number = 0;
    for (const auto& [event, text] : events) {
        const event_entry& entry = event.entry;
        lines += strprintf("%d, %u, %s, %d, %d, %u, %s, %u, %u, %u, %u, %u, %d\n", ++number, entry.camera,
                           list_encode(text).c_str(), entry.time, entry.utc_offset, uint32_t(event.id),
                           list_encode(shown(entry.text2)).c_str(), entry.sub_number, entry.type, entry.after,
                           entry.before, entry.status, entry.archived);
    }
    return lines;
}

// What tills and other devices have said, as events without an identifier
void add_device_texts(std::vector<listed_event>& events, const event_filter& filter, mask64 channels,
                      size_t most) {
    const size_t before = events.size();
    const text_search wanted = {.from = int32_t(std::clamp<int64_t>(filter.from, 0, INT32_MAX)),
                                .to = int32_t(std::clamp<int64_t>(filter.to, 0, INT32_MAX))};
    text_visit(wanted, channels, [&](const found_text& found, text_place) {
        event_record event;
        event_entry& entry = event.entry;
        entry.time = found.time;
        entry.utc_offset = found.utc_offset;
        entry.type = EVENT_TEXT;
        entry.status = EVENT_CLOSED;
        entry.camera = found.channel < MAX_CAMERAS ? uint32_t(found.channel + 1) : 0;
        if (filter.wants(entry) && filter.has_text(found.line) &&
            text_search_terms(found.line, filter.terms)) {
            events.push_back({event, std::string(str_trimmed(found.line))});
        }
        return events.size() - before < most;
    });
    std::ranges::stable_sort(events, {}, [](const listed_event& listed) { return listed.event.entry.time; });
    events.resize(std::min(events.size(), most));
}

int list_events(web_answer& to, const web_query<listing>& ask) {
    const event_filter filter = filter_of(ask, to.client());
    const auto most = size_t(ask.number("listlength", 0, MOST_LISTED));
    std::vector<listed_event> found;
    dbase_visit([&](const event_record& event) {
        if (found.size() < most && filter.shows(event.entry)) {
            found.push_back({event, shown(event.entry.text)});
        }
        return found.size() < most;
    });
    if (filter.wants_device_texts() && most > 0) {
        add_device_texts(found, filter, visible_text_channels(to.client()), most);
    }
    return ask["format"] == "js" ? to.script(script_of(found)) : to.text(lines_of(found));
}

constexpr web_argument adding[] = {
    {"event_name", "CGI Event Add"},
    {"start_time", "2147483647"},
    {"duration", "1"},
    {"offset", "0"},
    {"camera", "0"},
    {"type", "128"},
    {"archive", "0"},
};

int add_event(web_answer& to, const web_query<adding>& ask) {
    event_entry entry = {};
    const int64_t time = ask.number("start_time", 0, INT32_MAX);
    entry.time = time == INT32_MAX ? time_current_secs() : int32_t(time);
    entry.utc_offset = utc_offset_at(entry.time);
    entry.camera = uint32_t(ask.number("camera", 0, 64));
    set_field(entry.text, utf8_cut(ask["event_name"], sizeof entry.text - 1));
    entry.type = uint32_t(ask.number("type", 0, UINT32_MAX));
    entry.after = uint32_t(ask.number("duration", 0, INT32_MAX));
    entry.before = uint32_t(ask.number("offset", 0, INT32_MAX));
    entry.status = EVENT_CLOSED;
    entry.archived = ask.number("archive") ? ARCHIVE_WANTED : ARCHIVE_NOT;
    const int64_t id = dbase_add_entry(entry, true);
    return id ? to.text(std::to_string(uint32_t(id)) + "\r\n") : 503;
}

constexpr web_argument changing[] = {
    {"event_name", "CGI Event Rename"}, {"event_id", "0"}, {"event_type", "0"}};

int change_event(web_answer& to, const web_query<changing>& ask) {
    event_entry entry = {};
    set_field(entry.text, utf8_cut(ask["event_name"], sizeof entry.text - 1));
    entry.type = uint32_t(ask.number("event_type", 0, UINT32_MAX));
    const int64_t id = ask.number("event_id");
    return id != 0 && dbase_write_entry(id, entry) == 0 ? to.text("OK\r\n") : 404;
}

} // namespace

void event_cgis_init() {
    web_cgi_register("events.cgi", list_events, cgi_effect::reads);
    web_cgi_register("eventadd.cgi", add_event);
    web_cgi_register("eventmod.cgi", change_event);
}
