#include "sound/audiooutput.h"

#include "board/media/loudspeaker.h"

#include <algorithm>
#include <array>

// The writers of a channel and what they have queued share a lock. Another one, taken first, is held while
// the output is switched on and off, since that waits for the thread that plays.
class output_channel {
  public:
    void add(audio_output& writer) {
        std::lock_guard switching(switch_lock);
        std::unique_lock guard(lock);
        writers.push_back(&writer);
        const bool first = writers.size() == 1;
        guard.unlock();
        if (first) {
            loudspeaker_on(writer.channel, [this](std::span<int16_t> samples) { return play(samples); });
        }
    }

    void remove(audio_output& writer) {
        std::lock_guard switching(switch_lock);
        std::unique_lock guard(lock);
        std::erase(writers, &writer);
        const bool last = writers.empty();
        guard.unlock();
        if (last) {
            loudspeaker_off(writer.channel);
        }
    }

    std::mutex lock;

  private:
    bool play(std::span<int16_t> samples) {
        std::lock_guard guard(lock);
        bool any = false;
        for (audio_output* each : writers) {
            any |= each->mix(samples);
        }
        return any;
    }

    std::mutex switch_lock;
    std::vector<audio_output*> writers;
};

namespace {

constexpr size_t WORTH_WAKING = BOARD_SOUND_RATE / 100;

// Never destroyed: outputs play until the end of the process.
std::array<output_channel, MOST_SOUND_CHANNELS>& channels =
    *new std::array<output_channel, MOST_SOUND_CHANNELS>;

} // namespace

audio_output::audio_output(int channel, int rate)
    : channel(channel), rate(rate), converter(BOARD_SOUND_RATE) {
    channels[size_t(channel)].add(*this);
}

audio_output::~audio_output() {
    channels[size_t(channel)].remove(*this);
}

size_t audio_output::write(std::span<const int16_t> samples) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    return put(samples);
}

bool audio_output::write_all(std::span<const int16_t> samples) {
    std::unique_lock guard(channels[size_t(channel)].lock);
    while (!samples.empty()) {
        played.wait(guard, [this] { return closed || queue.size() + WORTH_WAKING <= room; });
        if (closed) {
            return false;
        }
        samples = samples.subspan(put(samples));
    }
    return true;
}

bool audio_output::drain() {
    std::unique_lock guard(channels[size_t(channel)].lock);
    played.wait(guard, [this] { return closed || queue.empty(); });
    return !closed;
}

size_t audio_output::queued() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    return queue.size();
}

void audio_output::purge() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    queue.clear();
    played.notify_all();
}

void audio_output::close() {
    std::lock_guard guard(channels[size_t(channel)].lock);
    closed = true;
    played.notify_all();
}

void audio_output::set_rate(int wanted) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    rate = wanted;
}

void audio_output::set_most_queued(size_t samples) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    most_queued = samples;
}

void audio_output::set_damping(int samples) {
    constexpr int USUAL = 40;
    std::lock_guard guard(channels[size_t(channel)].lock);
    damping = size_t(samples > 0 ? samples : USUAL);
}

void audio_output::set_room(size_t samples) {
    std::lock_guard guard(channels[size_t(channel)].lock);
    room = samples;
}

size_t audio_output::put(std::span<const int16_t> samples) {
    const size_t free = room - std::min(room, queue.size());
    const size_t count = std::min(samples.size(), free * size_t(rate) / BOARD_SOUND_RATE);
    const size_t before = queue.size();
    converter.convert(samples.first(count), rate, queue);
    if (most_queued != 0 && before > most_queued) {
        for (size_t at = before; at < queue.size(); at += damping) {
            queue.erase(queue.begin() + ptrdiff_t(at));
        }
    }
    return count;
}

bool audio_output::mix(std::span<int16_t> samples) {
    const size_t count = std::min(samples.size(), queue.size());
    for (size_t at = 0; at < count; ++at) {
        samples[at] = int16_t(std::clamp(samples[at] + queue[at], -32768, 32767));
    }
    queue.erase(queue.begin(), queue.begin() + ptrdiff_t(count));
    played.notify_all();
    return count > 0;
}
