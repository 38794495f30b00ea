#include "unit/sysevent.h"

#include "os/os.h"
#include "unit/unitclock.h"

namespace {

constexpr int MOST_EVENTS = 400;

OS_QUEUE queue;
sysevent storage[MOST_EVENTS];

} // namespace

int sysevent_init() {
    return OS_QUEUE_CREATE(&queue, "sysevent", storage, MOST_EVENTS, sizeof(sysevent));
}

int sysevent_post(uint32_t code, uint32_t argument1, uint32_t argument2, uint32_t argument3) {
    return sysevent_post({code, {argument1, argument2, argument3}});
}

int sysevent_post(sysevent event) {
    int32_t milliseconds = 0;
    time_secs_ms(&event.seconds, &milliseconds);
    event.milliseconds = uint32_t(milliseconds);
    return OS_QUEUE_SEND_TRYWAIT(&queue, &event, sizeof event) == OS_SUCCESS ? 0 : -1;
}

int sysevent_take(sysevent* event, int ticks) {
    return OS_QUEUE_RECV_TIMEDWAIT(&queue, event, sizeof *event, ticks) == sizeof *event ? 0 : OS_TIMED_OUT;
}
