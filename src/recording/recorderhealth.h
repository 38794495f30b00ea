#pragma once

// Watches whether a record domain records what it should. A camera that stops while the store is well is told
// after a minute. At an input of the unit that is a fault of the codec, which a restart cures; when no disk
// takes pictures, the unit restarts after a quarter of an hour.

#include "base/mask64.h"
#include "pictures/picture.h"
#include "store/store.h"
#include "video/cameras.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>

void recorder_health_init(); // registers its variables

class recorder_health {
  public:
    // Cameras live in the host's time, also when a test moves the unit's.
    using host_clock = std::chrono::steady_clock;

    explicit recorder_health(domain_number number) : domain(number) {}

    void stored(camera_number camera);
    void failed() { ++failures; }

    // Often: they do something once a minute.
    void check(mask64 recorded, uint32_t lost, host_clock::time_point now = host_clock::now());
    void check_without_store();

    mask64 unrecorded() const { return missed; } // though they give pictures, for a minute

  private:
    bool is_minute();
    void restart_soon(const std::string& why);
    void restart_not_needed();
    void report_losses(uint32_t lost);
    void check_inputs(mask64 recorded);

    const domain_number domain;
    uint64_t next_check = 0;
    host_clock::time_point last_look = host_clock::now();
    mask64 stored_lately;                                        // since the last look
    std::array<host_clock::duration, MAX_CAMERAS> missing_for{}; // recorded cameras, without a picture
    mask64 missed;                                               // for more than a minute
    uint32_t all_pictures = 0;
    uint32_t known_losses = 0;
    uint32_t checked_pictures = 0;
    uint32_t failures = 0;
    mask64 stopped; // cameras that had stopped at the last check
};
