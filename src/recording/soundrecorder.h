#pragma once

// The sound that one record domain stores. Until its recorder's thread takes it, it waits in a queue of its
// own and never in the place of a picture.

#include "os/allowance.h"
#include "pictures/sound.h"
#include "store/writing.h"

#include <map>
#include <mutex>
#include <vector>

class sound_recorder {
  public:
    // For the recorder's thread, at least once a second
    void choose(mask64 channels);
    uint32_t store(write_control& to); // the blocks that have found no place here meanwhile
    void finish(write_control& to);    // also what is no whole second yet

  private:
    // Blocks of one channel, as one: each that is stored costs an entry of the partition's index.
    struct joined_sound {
        audio_block block;
        adpcm_state end; // of whoever decodes it
        uint64_t begun = 0;

        bool is_continued_by(const audio_block& next) const;
        void add(const audio_block& next);
        void write(write_control& to);
    };

    mask64 chosen;
    std::map<uint32_t, joined_sound> joined; // by channel

    std::mutex lock; // guards what follows
    std::vector<sound_block> waiting;
    uint32_t lost = 0;
    std::map<uint32_t, time_allowance> allowances; // by channel

    sound_subscription subscription{mask64(), [this](const sound_block& block) { take(block); }};
    void take(const sound_block& block);
};
