#pragma once

// A reader of one of the unit's own sound inputs. Each has its rate, and hears what comes from its opening
// on.

#include "board/media/resampler.h"
#include "os/clock.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

class audio_input {
  public:
    enum class reader { client, unit }; // clients have 15 places together, the unit itself always one
    audio_input(int channel, int rate, reader who = reader::client);
    ~audio_input();
    audio_input(const audio_input&) = delete;
    audio_input& operator=(const audio_input&) = delete;

    bool is_open() const { return opened; } // false: the channel has its most clients

    size_t read(std::span<int16_t> samples); // what has come; never waits
    // Waits for all of them. False: they didn't come in time, or it was closed meanwhile.
    bool read_all(std::span<int16_t> samples, os_clock::duration longest = std::chrono::hours(1'000'000));
    size_t waiting();
    void purge();
    void close(); // from now on nobody waits
    void set_rate(int rate);

    const int channel;

  private:
    friend class input_channel;
    void take(std::span<const int16_t> samples);
    size_t take_out(std::span<int16_t> samples);

    const reader who;
    bool opened = false;
    bool closed = false;
    resampler converter;
    std::vector<int16_t> gathered;
    std::condition_variable arrived;
};
