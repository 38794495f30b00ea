#pragma once

// A film file, written from front to back: its length has to be known before it begins.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

enum class movie_codec { jpeg, mpeg4, h264 };

struct movie_marker { // by which players jump
    int64_t time = 0; // ms from the beginning
    std::string text;
};

struct movie_facts {
    movie_codec codec = movie_codec::jpeg;
    int width = 0;
    int height = 0;
    int64_t duration = 0; // ms
    int64_t size = 0;     // bytes of pictures, about
    int sound_rate = 0;   // samples a second; 0: it has none
    std::string title;
    std::string date; // "2027-01-01T14:03:09Z"
    std::vector<movie_marker> markers;
};

class movie_writer {
  public:
    using output = std::function<bool(std::span<const uint8_t> data)>; // false: nobody takes it any more

    movie_writer(const movie_facts& facts, output to);
    ~movie_writer();
    movie_writer(const movie_writer&) = delete;
    movie_writer& operator=(const movie_writer&) = delete;

    bool add(std::span<const uint8_t> picture, int64_t time, bool key); // ms from the beginning
    bool add_sound(std::span<const int16_t> samples, int64_t time);     // not before the sound that is there
    bool finish();

  private:
    struct state;
    std::unique_ptr<state> own;
};
