#pragma once

// Recorded pictures in the order in which somebody wants to see them, each ready to be shown. It reads and
// converts; when a picture is due, and where it goes, is its caller's matter. For one thread.

#include "base/mask64.h"
#include "pictures/picture.h"
#include "store/reading.h"
#include "video/converter.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct replayed_picture {
    pic_struct header = {};
    std::string text;
    std::vector<uint8_t> data; // JPEG data may have their headers or not

    int64_t clock() const { return header.session_time * int64_t(1000) + header.ms % 1000; }
};

enum class replay_kind {
    every,           // picture
    alone,           // those that need no others: for fast ways, and backwards
    as_stored,       // every one, in its own codec
    alone_as_stored, // those that need no others, in their own codec
};

class replay_reader {
  public:
    // Video that is converted becomes smaller: it is halved so many times.
    replay_reader(mask64 cameras, domain_selector domain, replay_kind kind, int halvings = 0);

    // Goes to the picture nearest to a time, in ms since 1970 UTC, of one camera, or 0 for any. False: there
    // is none.
    bool find(int64_t clock, int camera = 0);

    // The one found, or the next one from there on: direction 1 or -1. False at the end of what is recorded;
    // there may be more later. A picture that isn't to be shown is passed without its data.
    bool step(int direction);
    int64_t clock() const { return at.time * int64_t(1000) + at.ms; }
    int camera() const { return at.camera; }
    const index_info& entry() const { return at; }

    bool read(replayed_picture& picture); // false for a broken one
    void pass();                          // in place of read()
    void
    leave_out(); // in place of pass(), without decoding: its camera goes on with one that needs no others

  private:
    struct closer {
        void operator()(read_control* control) const { fs_close_read(control); }
    };
    using control_pointer = std::unique_ptr<read_control, closer>;

    // Of a camera whose video is converted
    struct conversion {
        std::unique_ptr<picture_converter> converter;
        int format = -1;
        bool follows = false; // it has decoded the picture before
    };

    void want_every_picture(read_control* control, mask64 of);
    bool load(read_control* control, const index_info& expected);
    bool decode(conversion& own);
    bool catch_up(conversion& own);
    bool convert(replayed_picture& picture);

    const mask64 cameras;
    const domain_selector domain;
    const replay_kind kind;
    const int halvings;
    control_pointer main{fs_open_read()};
    control_pointer before; // looks for what a picture builds on
    index_info at;
    bool fresh = false; // found, and not stepped from
    std::vector<conversion> conversions;
    std::vector<uint8_t> block;      // as it is stored
    const pic_struct* pic = nullptr; // in it
};
