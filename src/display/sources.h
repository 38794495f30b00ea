#pragma once

// Where the pictures in the segments come from. A source lives as long as a segment shows it, and several may
// show it at the same time.

#include "base/cameranumber.h"
#include "base/mask64.h"
#include "display/monitor.h"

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

class picture_source {
  public:
    explicit picture_source(const camera_segments& segments) : segments(segments) {}
    virtual ~picture_source() = default;
    picture_source(const picture_source&) = delete;
    picture_source& operator=(const picture_source&) = delete;

    virtual void stop() {} // what it waits for ends; its end is quick then
    void set_segments(const camera_segments& now);

  protected:
    void show(int camera, const shown_picture& picture);
    void tell(const char* file, int delay_ms); // a status picture, in all its segments

  private:
    std::mutex lock;
    camera_segments segments;
};

// A camera of this unit's list, whatever brings its pictures
std::unique_ptr<picture_source> make_live_source(camera_number camera, const camera_segments& segments);
