#include "sound/audioinput.h"

#include "board/media/microphone.h"

#include <algorithm>
#include <array>
#include <mutex>

// The readers of a channel and what they have gathered share a lock. Another one, taken first, is held while
// the input is switched on and off, since that waits for the thread that brings the samples.
class input_channel {
  public:
    static constexpr int MOST_CLIENTS = 15;

    bool add(audio_input& reader) {
        std::lock_guard switching(switch_lock);
        std::unique_lock guard(lock);
        const auto clients = std::ranges::count(readers, audio_input::reader::client, &audio_input::who);
        if (reader.who == audio_input::reader::client && clients >= MOST_CLIENTS) {
            return false;
        }
        readers.push_back(&reader);
        const bool first = readers.size() == 1;
        guard.unlock();
        if (first) {
            microphone_on(reader.channel, [this](std::span<const int16_t> samples) { take(samples); });
        }
        return true;
    }

    void remove(audio_input& reader) {
        std::lock_guard switching(switch_lock);
        std::unique_lock guard(lock);
        std::erase(readers, &reader);
        const bool last = readers.empty();
        guard.unlock();
        if (last) {
            microphone_off(reader.channel);
        }
    }

    std::mutex lock;

  private:
    void take(std::span<const int16_t> samples) {
        std::lock_guard guard(lock);
        for (audio_input* each : readers) {
            each->take(samples);
        }
    }

    std::mutex switch_lock;
    std::vector<audio_input*> readers;
};

namespace {

constexpr size_t MOST_GATHERED = 2 * BOARD_SOUND_RATE; // for one who doesn't read; then he loses the oldest

// Never destroyed: inputs speak until the end of the process.
std::array<input_channel, MOST_SOUND_CHANNELS>& channels =
    *new std::array<input_channel, MOST_SOUND_CHANNELS>;

} // namespace

audio_input::audio_input(int channel, int rate, reader who) : channel(channel), who(who), converter(rate) {
    opened = channels[size_t(channel)].add(*this);
}

audio_input::~audio_input() {
    if (opened) {
        channels[size_t(channel)].remove(*this);
    }
}

size_t audio_input::read(std::span<int16_t> samples) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    return take_out(samples);
}

bool audio_input::read_all(std::span<int16_t> samples, os_clock::duration longest) {
    std::unique_lock guard(channels[size_t(channel)].lock);
    const auto enough = [&] { return closed || gathered.size() >= samples.size(); };
    return os_wait_for(arrived, guard, longest, enough) && !closed && take_out(samples) == samples.size();
}

size_t audio_input::waiting() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    return gathered.size();
}

void audio_input::purge() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    gathered.clear();
}

void audio_input::close() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    closed = true;
    arrived.notify_all();
}

void audio_input::set_rate(int rate) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    converter.set_rate(rate);
    gathered.clear();
}

void audio_input::take(std::span<const int16_t> samples) {
    converter.convert(samples, BOARD_SOUND_RATE, gathered);
    if (gathered.size() > MOST_GATHERED) {
        gathered.erase(gathered.begin(), gathered.end() - MOST_GATHERED);
    }
    arrived.notify_all();
}

size_t audio_input::take_out(std::span<int16_t> samples) {
    const size_t count = std::min(samples.size(), gathered.size());
    std::copy_n(gathered.begin(), count, samples.begin());
    gathered.erase(gathered.begin(), gathered.begin() + ptrdiff_t(count));
    return count;
}
