#pragma once

// The recorded video of one camera, made into pictures that can be shown by themselves.

#include "pictures/picture.h"
#include "store/reading.h"
#include "video/converter.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

using read_control_pointer = std::unique_ptr<read_control, void (*)(read_control*)>;

// Every picture of these cameras is found, also one that needs others.
void want_every_picture(read_control* control, mask64 cameras);

// A picture as it is stored
struct loaded_picture {
    index_info at;
    std::vector<uint8_t> block;
    const pic_struct* pic = nullptr; // in it

    bool load(read_control* control, const index_info& expected); // false for a broken one
    std::span<const uint8_t> data() const;
    bool is_jpeg() const;
};

struct replayed_picture {
    pic_struct header = {};
    std::string text;
    std::vector<uint8_t> data; // JPEG data may have their headers or not

    int64_t clock() const { return header.session_time * int64_t(1000) + header.ms % 1000; }
};

// For one thread at a time, which gives it the pictures in their order.
class video_conversion {
  public:
    video_conversion(domain_selector domain, int halvings) : domain(domain), halvings(halvings) {}

    bool convert(const loaded_picture& stored, replayed_picture& picture);
    void pass(const loaded_picture& stored); // it isn't shown, but the next one may build on it
    void leave() { follows = false; }        // the next one doesn't follow the last one

  private:
    bool decode(const loaded_picture& stored);
    bool catch_up(const index_info& wanted);

    const domain_selector domain;
    const int halvings;
    std::unique_ptr<picture_converter> converter;
    int format = -1;
    bool follows = false; // it has decoded the picture before
};
