#include "recording/soundrecorder.h"

#include "os/timerfn.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr size_t MOST_WAITING = 4096; // more than five seconds of all channels
constexpr int64_t JOINED = 1000;      // ms
constexpr size_t LARGEST = 16384;     // bytes for which players have room
constexpr int64_t LONGEST_GAP = 500;  // ms; shorter ones come from clocks, not from pauses

} // namespace

// A decoder that has missed a block is wrong about all that follows.
bool sound_recorder::joined_sound::is_continued_by(const audio_block& next) const {
    const int64_t gap =
        audio_block_clock(next.header) - audio_block_clock(block.header) - audio_block_length(block.header);
    return next.header.type == block.header.type && block.data.size() + next.data.size() <= LARGEST &&
           std::abs(gap) < LONGEST_GAP &&
           (audio_type_is_pcm16(next.header.type) || adpcm_state_before(next.data) == end);
}

void sound_recorder::joined_sound::add(const audio_block& next) {
    const bool is_pcm = audio_type_is_pcm16(next.header.type);
    if (block.data.empty()) {
        block = next;
        begun = timerfn_now64();
    } else {
        // The first blocks of an input may be noticed late: the one that came soonest tells the time.
        const int64_t clock = std::min(audio_block_clock(block.header),
                                       audio_block_clock(next.header) - audio_block_length(block.header));
        block.header.time = int32_t(clock / 1000);
        block.header.ms = uint32_t(clock % 1000);
        block.data.insert(block.data.end(), next.data.begin() + (is_pcm ? 0 : ADPCM_BLOCK_HEADER),
                          next.data.end());
        block.header.size = uint32_t(block.data.size());
    }
    if (!is_pcm) {
        end = adpcm_state_after(next.data);
    }
}

void sound_recorder::joined_sound::write(write_control& to) {
    if (!block.data.empty()) {
        fs_write_audio(&to, block.header, block.data); // which counts what it loses
        block = {};
    }
}

void sound_recorder::take(const sound_block& block) {
    constexpr std::chrono::minutes WAITED(5); // for the line from another unit
    const std::chrono::milliseconds length(audio_block_length(block->header));
    if (length.count() == 0) {
        return;
    }
    std::lock_guard guard(lock);
    // Nothing sounds longer than time goes by, but for a clock that is a little fast.
    if (!allowances[block->header.channel].take(os_clock::duration(length) * 9 / 10, WAITED)) {
        return;
    }
    if (waiting.size() < MOST_WAITING) {
        waiting.push_back(block);
    } else {
        ++lost;
    }
}

void sound_recorder::choose(mask64 channels) {
    if (channels != std::exchange(chosen, channels)) {
        subscription.set_channels(channels);
    }
}

uint32_t sound_recorder::store(write_control& to) {
    std::unique_lock guard(lock);
    const std::vector<sound_block> blocks = std::exchange(waiting, {});
    const uint32_t missing = std::exchange(lost, 0);
    guard.unlock();
    for (const sound_block& block : blocks) {
        joined_sound& sound = joined[block->header.channel];
        if (!sound.is_continued_by(*block)) {
            sound.write(to);
        }
        sound.add(*block);
        if (audio_block_length(sound.block.header) >= JOINED) {
            sound.write(to);
        }
    }
    const uint64_t now = timerfn_now64();
    for (auto& [channel, sound] : joined) {
        if (now - sound.begun > 2 * JOINED) { // no more came
            sound.write(to);
        }
    }
    return missing;
}

void sound_recorder::finish(write_control& to) {
    store(to);
    for (auto& [channel, sound] : joined) {
        sound.write(to);
    }
}
