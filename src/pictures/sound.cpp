#include "pictures/sound.h"

#include <mutex>
#include <utility>
#include <vector>

notice<> sound_wanted_changed("wanted sound");

namespace {

// Blocks are handed out under the lock, and nothing that is called there waits.
std::mutex lock;
std::vector<sound_subscription*> readers;

} // namespace

sound_subscription::sound_subscription(mask64 channels, reader taking)
    : channels(channels), take(std::move(taking)) {
    {
        std::lock_guard guard(lock);
        readers.push_back(this);
    }
    sound_wanted_changed.tell();
}

sound_subscription::~sound_subscription() {
    {
        std::lock_guard guard(lock);
        std::erase(readers, this);
    }
    sound_wanted_changed.tell();
}

void sound_subscription::set_channels(mask64 wanted) {
    {
        std::lock_guard guard(lock);
        channels = wanted;
    }
    sound_wanted_changed.tell();
}

void sound_distribute(const sound_block& block) {
    std::lock_guard guard(lock);
    for (const sound_subscription* each : readers) {
        if (each->channels.has(int(block->header.channel))) {
            each->take(block);
        }
    }
}

mask64 sound_wanted() {
    std::lock_guard guard(lock);
    mask64 wanted;
    for (const sound_subscription* each : readers) {
        wanted = wanted | each->channels;
    }
    return wanted;
}
