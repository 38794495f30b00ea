#pragma once

// What has changed at inputs and outputs and in front of cameras, as small records for the programs of the
// unit's owner. Each reader has all that came since it began, the newest 400 of them when it is slow.

#include "os/clock.h"

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

enum sysevent_code : uint32_t { // and its arguments
    SYSEVENT_INPUT = 0,         // module and bit (alarms/alarmio.h), state
    SYSEVENT_OUTPUT = 1,        // address on the bus, bit, state
    SYSEVENT_MOTION = 2,        // camera and zone from 0, state
    SYSEVENT_PLATE = 5,         // camera, 0, confidence in percent; then flags and text
};

struct sysevent {
    uint32_t code = 0;
    uint32_t arguments[3] = {};
    uint32_t more[9] = {};
    int32_t seconds = 0; // UTC
    uint32_t milliseconds = 0;
};
static_assert(sizeof(sysevent) == 60);

void sysevents_init();

class sysevent_reader {
  public:
    sysevent_reader();
    ~sysevent_reader();
    sysevent_reader(const sysevent_reader&) = delete;
    sysevent_reader& operator=(const sysevent_reader&) = delete;

    bool take(sysevent& event, os_clock::duration longest = {}); // the oldest; false when none came in time

    void put(const sysevent& event);

  private:
    std::mutex lock;
    std::condition_variable came;
    std::deque<sysevent> events;
};
