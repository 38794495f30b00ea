#pragma once

// Which picture goes next of those that are only watched at the other unit: they take what the recordings
// leave free of the line, one stream after the other.

#include "os/clock.h"

#include <mutex>
#include <optional>
#include <set>
#include <utility>

// After it one goes although the recordings fill the line.
inline constexpr std::chrono::seconds WATCHED_PAUSE(2);

// Bytes that may wait for the line when one goes: cameras deliver at the same moments.
inline constexpr size_t MOST_AHEAD = 64 << 10;

class watched_turns {
  public:
    using stream = std::pair<uint32_t, uint32_t>; // camera and stream number

    // Whether a picture may go now, while so many bytes wait for the line. A key picture begins anew, another
    // one builds on the last that went.
    bool take(stream from, bool is_key, size_t waiting, os_clock::time_point now);

  private:
    std::mutex lock;
    std::optional<stream> next; // was turned away first,
    std::set<stream> behind;    // and these have let it go ahead
    os_clock::time_point last = {};
};
