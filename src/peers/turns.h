#pragma once

// Which picture goes next of those that are only watched at the other unit: they take what the recordings
// leave free of the line, one stream after the other.

#include "os/clock.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

// After it one goes although the recordings fill the line.
inline constexpr std::chrono::seconds WATCHED_PAUSE(2);

struct line_load { // in bytes
    size_t waiting = 0;
    uint64_t left = 0; // since the start
};

class watched_turns {
  public:
    using stream = std::pair<uint32_t, uint32_t>; // camera and stream number
    using time = os_clock::time_point;

    // Cameras deliver at the same moments, so a picture also goes while others wait for the line, if they
    // will soon have left.
    bool has_room(const line_load& line, time now);

    // Whether a picture may go now. A key picture begins anew, another one builds on the last that went.
    bool take(stream from, bool is_key, const line_load& line, time now);

  private:
    bool is_free(const line_load& line, time now);

    std::mutex lock;
    std::optional<stream> next; // was turned away first,
    std::set<stream> behind;    // and these have let it go ahead
    time last = {};

    size_t carried = 0;       // by the line in a moment
    time moment = {};         // when this one began
    uint64_t left = 0;        // until then
    size_t least_waiting = 0; // since then
};
