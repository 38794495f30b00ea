#pragma once

// A writer to one of the unit's sound outputs. Several may write to the same output, each at its rate: they
// are heard together.

#include "board/media/microphone.h"
#include "board/media/resampler.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

class audio_output {
  public:
    audio_output(int channel, int rate);
    ~audio_output(); // what is queued isn't heard
    audio_output(const audio_output&) = delete;
    audio_output& operator=(const audio_output&) = delete;

    size_t write(std::span<const int16_t> samples);   // as many as there is room for; never waits
    bool write_all(std::span<const int16_t> samples); // false: closed meanwhile
    bool drain();                                     // waits until all is heard; false as above
    size_t queued();                                  // at the rate of the output itself
    void purge();
    void close(); // from now on nobody waits
    void set_rate(int rate);

    // For live sound, whose clock is another one: behind so many queued samples one of each "damping" is left
    // out, until it has caught up. 0: never.
    void set_most_queued(size_t samples);
    void set_damping(int samples);
    void set_room(size_t samples); // for what may be queued

    const int channel;

  private:
    friend class output_channel;
    size_t put(std::span<const int16_t> samples);
    bool mix(std::span<int16_t> samples); // adds its next ones

    int rate;
    bool closed = false;
    size_t most_queued = 0;
    size_t damping = 40;
    size_t room = BOARD_SOUND_RATE / 2;
    resampler converter;
    std::vector<int16_t> queue;
    std::condition_variable played;
};
