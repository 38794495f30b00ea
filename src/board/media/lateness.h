#pragma once

#include "board/media/camera_source.h"

#include <algorithm>

// How late a camera's pictures are after a break of the line, as their time stamps tell. What it held back
// comes ever less late. When nothing does any more, all of it has come, though a slow clock may deny that.
class lateness {
  public:
    using duration = source_clock::duration;

    // Of the picture that has come now, whose time stamp is so much larger than that of the one before
    duration of_next(source_clock::time_point now, duration step) {
        const duration waited = now - arrival;
        const bool is_break = waited > std::max<duration>(SHORTEST_BREAK, 3 * usual_wait);
        const bool may_be_late = step > duration{} && (is_break || now < end);
        late = may_be_late ? std::max(late + waited - step, duration{}) : duration{};
        if (is_break || late < least) {
            least = late;
            end = now + PATIENCE;
        }
        arrival = now;
        usual_wait = waited;
        return late;
    }

  private:
    static constexpr auto SHORTEST_BREAK = std::chrono::milliseconds(500);
    static constexpr auto PATIENCE = std::chrono::seconds(3); // on a slow line large pictures delay others

    source_clock::time_point arrival;
    duration usual_wait = duration::max() / 3; // nobody knows how late the first picture is
    duration late{};
    duration least{};             // since the break
    source_clock::time_point end; // of what it held back, unless something comes less late
};
