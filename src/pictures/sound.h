#pragma once

// The distribution of sound. It goes beside the pictures, to readers that ask for it, as blocks of 50 ms with
// an even number of samples: two that are joined are again one. Inputs are read only while somebody listens.

#include "base/mask64.h"
#include "os/notice.h"
#include "pictures/audioblock.h"

#include <functional>
#include <memory>

using sound_block = std::shared_ptr<const audio_block>;

class sound_subscription {
  public:
    using reader =
        std::function<void(const sound_block& block)>; // on the distributing thread: it must not wait

    sound_subscription(mask64 channels, reader taking);
    ~sound_subscription(); // afterwards nobody calls the reader
    sound_subscription(const sound_subscription&) = delete;
    sound_subscription& operator=(const sound_subscription&) = delete;

    void set_channels(mask64 channels);

  private:
    friend void sound_distribute(const sound_block& block);
    friend mask64 sound_wanted();
    mask64 channels;
    const reader take;
};

void sound_distribute(const sound_block& block);

mask64 sound_wanted();                // by all readers together
extern notice<> sound_wanted_changed; // whoever brings sound begins or ends. Its listeners must not wait.

// Speaks to another machine as RTP, for as long as it lives. Null for this one.
class sound_speaker {
  public:
    virtual ~sound_speaker() = default;
    virtual void speak(const audio_block& block) = 0; // of one channel; doesn't wait
};
std::unique_ptr<sound_speaker> sound_speaker_to(uint32_t peer); // sound/networksound
