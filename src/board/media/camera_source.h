#pragma once

// What stands behind a camera input. A source runs on its input's own thread and keeps the rhythm itself.

#include "board/media/frame.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

using source_clock = std::chrono::steady_clock;

// A source that is later than this goes on from now: no camera delivers frames in a burst.
inline constexpr auto LATEST = std::chrono::milliseconds(100);

class source_host {
  public:
    virtual ~source_host() = default;
    virtual bool wait_until(source_clock::time_point time) = 0; // false: the source is to end
    virtual bool stopped() const = 0;
    virtual bool wanted() const = 0;              // somebody waits for a frame of this input
    virtual void set_fault(const std::string&) {} // why there is no picture; forgotten with the next one
};

// After this fault a camera is left alone for a while: some lock out whoever is refused again and again.
inline constexpr const char* LOGIN_REFUSED = "the log-in is refused";

// No camera gives more than 60 pictures a second, but for those that a line held back. A false one may send
// thousands, which would take a core.
class picture_pace {
  public:
    bool wait(source_host& host) { // false: the source is to end
        const bool goes_on = host.wait_until(next);
        next = source_clock::now() + std::chrono::milliseconds(8);
        return goes_on;
    }

  private:
    source_clock::time_point next;
};

class camera_source {
  public:
    virtual ~camera_source() = default;
    // Returns when the next frame is due; its memory stays until the next call. Without data: nobody wanted
    // it. False: the source has ended or failed.
    virtual bool next(source_host& host, frame_view& frame) = 0;
    virtual int frame_rate() const = 0;
    virtual source_clock::duration age() const { return {}; } // of the frame, when next() returns late
};

std::unique_ptr<camera_source> open_test_source(int number, int width, int height);
std::unique_ptr<camera_source> open_media_source(const std::string& address, source_host& host);

// RTSP cameras that send H.264 or H.265 over their connection; the others are left to the function above.
// Null, with a fault told, when the camera can't be had, and without one when it is one of the others.
std::unique_ptr<camera_source> open_rtsp_source(const std::string& address, source_host& host, bool& other);

// JPEG files that somebody brings one by one, of which only the latest counts.
class fed_pictures {
  public:
    void put(std::span<const uint8_t> jpeg, int rate);
    void fail(const std::string& why); // forgotten with the next picture

  private:
    friend class fed_source;
    std::mutex lock;
    std::vector<uint8_t> latest;
    std::string fault;
    std::atomic<int> frame_rate = 5;
    std::atomic<uint64_t> number = 0;
};
std::unique_ptr<camera_source> open_fed_source(fed_pictures& pictures);
