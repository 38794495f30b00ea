#pragma once

// Recorded pictures in the order in which somebody wants to see them, each ready to be shown. It reads and
// converts; when a picture is due, and where it goes, is its caller's matter. For one thread.

#include "base/mask64.h"
#include "recording/conversion.h"
#include "recording/crew.h"

#include <cstdint>
#include <deque>
#include <future>
#include <optional>
#include <string>

enum class replay_kind {
    every,           // picture
    alone,           // those that need no others: for fast ways, and backwards
    as_stored,       // every one, in its own codec
    alone_as_stored, // those that need no others, in their own codec
};

class replay_reader {
  public:
    // Video that is converted becomes smaller: it is halved so many times. That can be the work of several
    // threads.
    replay_reader(mask64 cameras, domain_selector domain, replay_kind kind, int halvings = 0,
                  int threads = 0);

    // Goes to the picture nearest to a time, in ms since 1970 UTC, of one camera, or 0 for any. False: there
    // is none.
    bool find(int64_t clock, int camera = 0);

    // Goes to the first picture that carries an alarm text, between two times in seconds; 0: without an end.
    bool find_text(const std::string& text, int32_t from, int32_t to);

    // The one found, or the next one from there on: direction 1 or -1. False at the end of what is recorded;
    // there may be more later. A picture that isn't to be shown is passed without its data.
    bool step(int direction);
    int64_t clock() const { return at.time * int64_t(1000) + at.ms; }
    int camera() const { return at.camera; }
    const index_info& entry() const { return at; }

    bool read(replayed_picture& picture);                         // false for a broken one
    std::future<std::optional<replayed_picture>> begin_reading(); // while others are converted, too
    void pass();                                                  // in place of reading it
    void leave_out(); // the same without decoding: its camera goes on with one that needs no others

  private:
    // Of a camera whose video is converted
    struct camera_video {
        video_conversion conversion;
        bool goes_on = false; // with the next picture
    };

    bool load(loaded_picture& stored);
    bool make(const loaded_picture& stored, replayed_picture& picture);
    void leave(int camera);
    void work_on(int camera, std::function<void()> work);

    const mask64 cameras;
    const domain_selector domain;
    const replay_kind kind;
    read_control_pointer control{fs_open_read(), fs_close_read};
    index_info at;
    bool fresh = false; // found, and not stepped from
    loaded_picture latest;
    std::deque<camera_video> videos; // by the camera's number
    std::optional<replay_crew> crew;
};
