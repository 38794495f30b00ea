#include "pictures/eventtext.h"

#include "base/format.h"
#include "logs/eventbase.h"
#include "pictures/pictext.h"
#include "unit/eeprom.h"
#include "video/cameras.h"

#include <array>
#include <deque>
#include <mutex>

namespace {

constexpr size_t MOST_WAITING = 16;

std::mutex lock;
std::array<std::deque<event_entry>, MAX_CAMERAS + 1> waiting; // 0: for whichever camera comes first

void keep_event(const event_entry& entry) {
    if (entry.camera > MAX_CAMERAS) {
        return;
    }
    std::lock_guard guard(lock);
    std::deque<event_entry>& entries = waiting[entry.camera];
    if (entries.size() == MOST_WAITING) {
        entries.pop_front();
    }
    entries.push_back(entry);
}

picture_addition take_events(camera_number camera) {
    picture_addition added;
    std::lock_guard guard(lock);
    for (const int list : {0, camera.number()}) {
        for (const event_entry& entry : waiting[size_t(list)]) {
            added.text += event_picture_line(entry);
            added.flags = PIC_EVENT;
        }
        waiting[size_t(list)].clear();
    }
    return added;
}

std::string quoted(const std::string& text) {
    std::string field = "\"";
    for (const char c : text) {
        if (c == ',' || c == '"' || uint8_t(c) < ' ') {
            field += strprintf("%%%02x", uint8_t(c));
        } else {
            field += c == '%' ? "%%" : std::string(1, c);
        }
    }
    return field + "\",";
}

} // namespace

void event_text_init() {
    add_pic_text_callback(take_events);
    event_told.listen(keep_event);
}

std::string event_picture_line(const event_entry& entry) {
    return strprintf("DbaseEntry:%d,%d,%u,", entry.time, entry.utc_offset, entry.camera) +
           quoted(field_text(entry.text)) + quoted(field_text(entry.text2)) +
           strprintf("%u,%u,%u,%u,%u,%d\n", entry.sub_number, entry.type, entry.after, entry.before,
                     entry.status, entry.archived);
}
