#pragma once

// Turns sound into one channel of 16-bit samples at another rate, piece by piece.

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct AVFrame;
struct SwrContext;

class resampler {
  public:
    explicit resampler(int to) : to(to) {}
    void set_rate(int wanted); // of what comes out

    // What comes out is added to the samples that are there; a little stays back until the next piece.
    void convert(std::span<const int16_t> piece, int from, std::vector<int16_t>& samples);
    void convert(const AVFrame& piece, std::vector<int16_t>& samples); // of any form

  private:
    struct deleter {
        void operator()(SwrContext* context) const;
    };
    void run(const uint8_t* const* data, int count, std::vector<int16_t>& samples);

    int to;
    int rate = 0; // of what comes in, and its form
    int format = -1;
    int channels = 0;
    std::unique_ptr<SwrContext, deleter> context; // none: nothing to do
};
