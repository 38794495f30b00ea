#pragma once

// The recorded sound of one channel, as it follows whoever shows the pictures. For one thread.

#include "pictures/audioblock.h"
#include "store/reading.h"

#include <deque>
#include <memory>
#include <optional>

class sound_track {
  public:
    explicit sound_track(int channel, domain_selector domain = domain_selector::any) // from 1
        : channel(channel), domain(domain) {}

    // The next block that is heard in a span of time, in ms since 1970 UTC; nothing when there is none (yet).
    // The spans may leap.
    std::optional<audio_block> next(int64_t from, int64_t before);

    // Sound is stored a second at a time, later than the pictures beside it. Whether it was there until
    // shortly before the end of this span, and more of it will be there soon.
    bool is_coming(int64_t from, int64_t before);

  private:
    void go_to(int64_t clock);
    void find(int64_t clock);
    bool read(int direction, int32_t end_time);

    const int channel;
    domain_selector domain;
    std::unique_ptr<read_control, void (*)(read_control*)> control{fs_open_read(), fs_close_read};
    std::optional<int64_t> last; // beginning of the span before
    std::deque<audio_block> ahead;
    int64_t end = 0; // of the last block read
};
