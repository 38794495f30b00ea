#include "logs/eventlist.h"

#include "base/format.h"
#include "base/text.h"
#include "hub/command.h"
#include "logs/eventbase.h"
#include "unit/eeprom.h"
#include "unit/unitclock.h"

namespace {

std::string bits_text(uint32_t bits, std::initializer_list<const char*> names) {
    std::string text = strprintf("(0x%X)", bits);
    for (const char* name : names) {
        text += bits & 1 ? std::string(", ") + name : "";
        bits >>= 1;
    }
    return text;
}

std::string archive_text(const event_entry& entry) {
    if (entry.status & EVENT_ARCHIVED) {
        return entry.archived <= ARCHIVE_WANTED
                   ? ", Incorrect archive data"
                   : ", Archived at " + utc_time_text(entry.archived + entry.utc_offset, "%c");
    }
    return entry.archived == ARCHIVE_WANTED ? strprintf(", Awaiting archive (%x)", entry.archived) : "";
}

std::string shown_text(std::string text) {
    str_trim_right(text);
    return text.empty() || text[0] == ' ' ? "" : text + ", ";
}

void list_events(tn_session&) {
    event_record event;
    for (int64_t id = 0; (id = dbase_read_entry(id, event, event_search::next)) != 0;) {
        console_printf("%s", event_text(event).c_str());
    }
}

} // namespace

void event_list_init() {
    tn_cmd_add_exact("DATABASE", list_events, "List the events\r\n");
}

std::string event_text(const event_record& event) {
    const event_entry& entry = event.entry;
    std::string text = strprintf("Event %u: ", uint32_t(event.id));
    if (entry.camera) {
        text += strprintf("Cam %u", entry.camera);
        text += entry.sub_number ? strprintf(":%u, ", entry.sub_number) : ", ";
    }
    text += shown_text(field_text(entry.text)) + shown_text(field_text(entry.text2));
    text += strprintf("%s %+05d (-%u/+%u Seconds)\r\n",
                      utc_time_text(int64_t(entry.time) + entry.utc_offset, "%c").c_str(), entry.utc_offset,
                      entry.before, entry.after);
    text += "\tType:  " + bits_text(entry.type, {"Zone Alarm", "VMD", "GPS", "System"});
    text += "\r\n\tStatus: " + bits_text(entry.status, {"Pending", "Initialised", "Closed"});
    return text + archive_text(entry) + "\r\n";
}

bool dbase_print_event(int64_t id, event_report& report) {
    event_record event;
    if (!dbase_read_entry(id, event)) {
        return false;
    }
    const event_entry& entry = event.entry;
    const int64_t local = int64_t(entry.time) + entry.utc_offset;
    const auto shown = [](const std::string& text) {
        const std::string found = shown_text(text);
        return found.empty() ? ", " : found;
    };
    report.text = strprintf("Event %u, ", uint32_t(event.id)) +
                  (entry.camera ? strprintf("Cam %u, ", entry.camera) : "") + shown(field_text(entry.text)) +
                  shown(field_text(entry.text2)) +
                  strprintf("%s, %+05d, -%u/+%u Seconds\r\n", utc_time_text(local, "%d%b%Y %X").c_str(),
                            entry.utc_offset, entry.before, entry.after);
    report.date = utc_time_text(local, "%d%b%Y");
    report.file_name = strprintf("%s_%u.txt", utc_time_text(local, "%H%M%S").c_str(), entry.camera);
    return true;
}
