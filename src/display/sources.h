#pragma once

// Where the pictures in the segments come from. A source lives as long as a segment shows it, and several may
// show it at the same time.

#include "base/cameranumber.h"
#include "base/mask64.h"
#include "display/monitor.h"
#include "os/clock.h"
#include "os/notice.h"
#include "pictures/packets.h"

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

enum source_type : int {
    SOURCE_NONE = 0,
    SOURCE_LOCAL_LIVE = 1,
    SOURCE_REMOTE_LIVE = 2,
    SOURCE_LOCAL_REPLAY = 3,
    SOURCE_REMOTE_REPLAY = 4,
};

// Which segments show each of its cameras, a bit each; at 0 those that show whatever comes.
using camera_segments = std::array<uint32_t, MAX_CAMERAS + 1>;
uint32_t all_segments(const camera_segments& segments);

struct source_request {
    source_type type = SOURCE_NONE;
    std::string url;      // host, "/" and what is asked for there, without the cameras
    std::string user;     // who logs in there
    uint32_t cameras = 0; // those that are wanted; 0: whatever it sends
    int mode = 0;         // of one of this unit's cameras: how its pictures come in
    camera_segments segments{};

    bool is_same_source(const source_request& other) const {
        return type == other.type && url == other.url && user == other.user && cameras == other.cameras &&
               mode == other.mode;
    }
};

class picture_source {
  public:
    explicit picture_source(const camera_segments& segments) : segments(segments) {}
    virtual ~picture_source() = default; // by then nothing of it runs any more; it may wait for that
    picture_source(const picture_source&) = delete;
    picture_source& operator=(const picture_source&) = delete;

    void set_segments(const camera_segments& now); // new ones get what there is at once

  protected:
    void show(int camera, const shown_picture& picture);
    void tell(const char* file, int delay_ms); // a status picture, in all its segments

  private:
    uint32_t segments_of(int camera) const;

    std::mutex lock;
    camera_segments segments;
    std::array<shown_picture, MAX_CAMERAS + 1> newest; // of its cameras, while all is well
    const char* status = nullptr;                      // what was told last
};

std::unique_ptr<picture_source> make_live_source(const source_request& request); // a camera of this unit
std::unique_ptr<picture_source>
make_unit_source(const source_request& request); // another unit, live or recorded
std::unique_ptr<picture_source> make_recordings_source(const source_request& request); // this unit's own

struct shown_moment {
    int64_t clock = 0; // of the last picture, in ms since 1970 UTC
    os_clock::time_point time;
};

// Sound that comes with the pictures, and a mark of the connection that brings it. That of recordings follows
// what is shown of them; without it the sound is live.
extern notice<const void*, const received_item&, const shown_moment*> monitor_sound;
