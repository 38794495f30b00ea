#pragma once

// The Servant: a thread for small jobs that a caller can't do itself.

#include "os/os.h"

#include <functional>

int servant_init();

enum class servant_mode { try_once, wait }; // when its queue of 32 is full
int servant_request(std::function<void()> job, servant_mode mode = servant_mode::wait);

// Work that has to run one piece at a time: both functions are called in turn, each when present.
struct vector_request {
    void (*work)(uintptr_t argument, int zero) = nullptr;
    uintptr_t work_argument = 0;
    void (*done)(uintptr_t argument) = nullptr;
    uintptr_t done_argument = 0;
};
int vector_drv_call(const vector_request& request);
