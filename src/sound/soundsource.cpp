#include "sound/soundsource.h"

#include "os/task.h"
#include "os/thread.h"
#include "pictures/audiochannels.h"
#include "pictures/sound.h"
#include "sound/audioinput.h"
#include "sound/blocktime.h"
#include "unit/unitclock.h"

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <vector>

namespace {

constexpr int BLOCK_MS = 50;

std::atomic<sound_form> block_form = sound_form();

int64_t clock_ms() {
    int32_t seconds, milliseconds;
    time_secs_ms(&seconds, &milliseconds);
    return int64_t(seconds) * 1000 + milliseconds;
}

class channel_reader {
  public:
    channel_reader(int channel, sound_form form)
        : form(form), input(channel, audio_type_sample_rate(form.type), audio_input::reader::unit) {
        thread.start("audio input " + std::to_string(channel), [this] { run(); });
    }
    ~channel_reader() {
        input.close();
        thread.join();
    }

    const sound_form form;

  private:
    void run() {
        const int rate = audio_type_sample_rate(form.type);
        std::vector<int16_t> samples(size_t(rate * BLOCK_MS / 1000) & ~size_t(1));
        const int64_t length_us = int64_t(samples.size()) * 1000000 / rate;
        adpcm_state state;
        block_time time;
        while (input.read_all(samples)) {
            const int64_t heard_since = int64_t(input.waiting()) * 1000000 / rate;
            const int64_t begin = time.next(clock_ms() * 1000 - heard_since - length_us, length_us) / 1000;
            audio_block block = audio_block_of(samples, form.type);
            if (form.as_adpcm) {
                block = audio_block_as_adpcm(block, state);
            }
            block.header.channel = uint32_t(input.channel + 1);
            block.header.time = int32_t(begin / 1000);
            block.header.ms = uint32_t(begin % 1000);
            sound_distribute(std::make_shared<const audio_block>(std::move(block)));
        }
    }

    audio_input input;
    joined_thread thread;
};

std::array<std::unique_ptr<channel_reader>, AUDIO_CHANNELS> readers; // of the task alone
soon_task& task = *new soon_task;

soon_task::duration follow_wishes() {
    const mask64 wanted = sound_wanted() & audio_heard_channels();
    const sound_form form = block_form;
    for (int channel = 0; channel < AUDIO_CHANNELS; ++channel) {
        auto& reader = readers[size_t(channel)];
        const bool wants = wanted.has(channel + 1);
        if (!wants) {
            reader.reset();
        } else if (!reader || reader->form != form) { // the old one ends last: the input stays open
            reader = std::make_unique<channel_reader>(channel, form);
        }
    }
    return soon_task::DONE;
}

} // namespace

void sound_source_start() {
    sound_wanted_changed.listen([] { task.run_soon(); });
    task.start("audio inputs", follow_wishes);
    task.run_soon();
}

sound_form sound_source_form() {
    return block_form;
}

void sound_source_set_form(sound_form form) {
    block_form = form;
    task.run_soon();
}
