#pragma once

// Small events that any module posts, handlers too, and one reader takes in order.

#include <cstdint>

struct sysevent {
    uint32_t code = 0;
    uint32_t arguments[3] = {};
    uint32_t more[9] = {};
    int32_t seconds = 0; // of posting, UTC
    uint32_t milliseconds = 0;
};
static_assert(sizeof(sysevent) == 60);

int sysevent_init();
int sysevent_post(uint32_t code, uint32_t argument1, uint32_t argument2, uint32_t argument3);
int sysevent_post(sysevent event); // the time is filled in; -1 when the queue is full: the event is lost
int sysevent_take(sysevent* event, int ticks); // 0, or OS_TIMED_OUT
