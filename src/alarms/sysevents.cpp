#include "alarms/sysevents.h"

#include "alarms/alarmio.h"
#include "alarms/analytics.h"
#include "alarms/vmd.h"
#include "bus/busdevices.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

constexpr size_t MOST_WAITING = 400;
constexpr size_t LONGEST_PLATE = 31;

std::mutex readers_lock;
std::vector<sysevent_reader*> readers;

void post(sysevent event) {
    int32_t milliseconds = 0;
    time_secs_ms(&event.seconds, &milliseconds);
    event.milliseconds = uint32_t(milliseconds);
    std::lock_guard guard(readers_lock);
    for (sysevent_reader* reader : readers) {
        reader->put(event);
    }
}

void post_change(sysevent_code code, int where, int bit, bool on) {
    post({code, {uint32_t(where), uint32_t(bit), on}});
}

void post_plate(const number_plate& plate) {
    sysevent event{SYSEVENT_PLATE, {uint32_t(plate.camera.number()), 0, uint32_t(plate.confidence)}};
    event.more[0] = plate.flags;
    memcpy(&event.more[1], plate.text.data(), std::min(plate.text.size(), LONGEST_PLATE));
    post(event);
}

} // namespace

void sysevents_init() {
    input_changed.listen([](int module, int bit, bool on) { post_change(SYSEVENT_INPUT, module, bit, on); });
    bus_output_switched.listen(
        [](int address, int bit, bool on) { post_change(SYSEVENT_OUTPUT, address, bit, on); });
    motion_zone_changed.listen([](camera_number camera, int zone, bool on) {
        post_change(SYSEVENT_MOTION, int(camera.index()), zone - 1, on);
    });
    plate_read.listen(post_plate);
}

sysevent_reader::sysevent_reader() {
    std::lock_guard guard(readers_lock);
    readers.push_back(this);
}

sysevent_reader::~sysevent_reader() {
    std::lock_guard guard(readers_lock);
    std::erase(readers, this);
}

void sysevent_reader::put(const sysevent& event) {
    std::lock_guard guard(lock);
    if (events.size() == MOST_WAITING) {
        events.pop_front();
    }
    events.push_back(event);
    came.notify_all();
}

bool sysevent_reader::take(sysevent& event, os_clock::duration longest) {
    std::unique_lock guard(lock);
    if (!os_wait_for(came, guard, longest, [this] { return !events.empty(); })) {
        return false;
    }
    event = events.front();
    events.pop_front();
    return true;
}
