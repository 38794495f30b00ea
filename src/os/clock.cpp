#include "os/clock.h"

#include <thread>

void os_sleep_until(os_clock::time_point end) {
    while (os_clock::now() < end) {
        std::this_thread::sleep_until(kernel::next_look(end));
    }
}

void os_sleep_for(os_clock::duration time) {
    os_sleep_until(os_clock::now() + time);
}
