#pragma once

#include <cstdint>
#include <span>

// One step of the start: what system_up_state becomes before it (0: it stays), in which mode it is taken, and
// the call.
struct start_step {
    int32_t state;
    bool (*when)();
    void (*run)();
};

extern const std::span<const start_step> initialisation;  // from the bare machine to the log's first lines
extern const std::span<const start_step> main_task_steps; // from there until the unit is up

void take_steps(std::span<const start_step> steps);
