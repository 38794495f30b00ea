#pragma once

// The recorded sound of one channel, as it follows whoever shows the pictures. For one thread.

#include "pictures/audioblock.h"
#include "store/reading.h"

#include <memory>
#include <optional>

class sound_track {
  public:
    explicit sound_track(int channel, domain_selector domain = domain_selector::any) // from 1
        : channel(channel), domain(domain) {}

    // The next block that is heard in a span of time, in ms since 1970 UTC; nothing when there is none (yet).
    // The spans may leap.
    std::optional<audio_block> next(int64_t from, int64_t before);

  private:
    void find(int64_t clock);
    bool read(int direction, int32_t end_time);

    const int channel;
    domain_selector domain;
    std::unique_ptr<read_control, void (*)(read_control*)> control{fs_open_read(), fs_close_read};
    std::optional<int64_t> last; // beginning of the span before
    std::optional<audio_block> ahead;
};
