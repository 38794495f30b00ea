#include "sound/audiocgi.h"

#include "base/wavhead.h"
#include "hub/cgi.h"
#include "pictures/audiochannels.h"
#include "sound/audioinput.h"
#include "sound/soundsource.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <vector>

namespace {

constexpr web_argument asked[] = {{"channel", "0"}, {"length", "512"}};

template <class T> std::string_view bytes_of(const T& values) {
    return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(values[0])};
}

// As many as the input has. Whoever comes while another one makes room may have to ask again.
viewer_room& places_at(int channel) {
    static std::mutex lock;
    static auto& rooms = *new std::map<int, viewer_room>;
    std::lock_guard guard(lock);
    return rooms.try_emplace(channel, 15).first->second;
}

int send_sound(web_answer& to, const web_query<asked>& ask) {
    constexpr auto PATIENCE = std::chrono::seconds(5); // a source may have to be opened first
    constexpr int64_t MOST = 1 << 30;
    const int channel = audio_map_channel(audio_place::local, int(ask.number("channel", -1, AUDIO_CHANNELS)),
                                          audio_direction::input);
    if (channel < 0) {
        return 404;
    }
    if (!audio_channels_of(to.client().live_cameras).has(channel + 1)) {
        return 403;
    }
    const int rate = audio_type_sample_rate(sound_source_form().type);
    const viewer_place place(to, places_at(channel));
    if (!place) {
        return 503;
    }
    audio_input input(channel, rate);
    auto left = size_t(ask.number("length", 0, MOST));
    std::vector<int16_t> samples(std::min(left, size_t(rate / 20)));
    if (!input.is_open() || !input.read_all(samples, PATIENCE)) {
        return to.text("This input is silent.", 503);
    }
    const auto head = wav_head(rate, uint32_t(left * sizeof(int16_t)));
    to.begin({.type = "audio/wav", .length = int64_t(head.size() + left * sizeof(int16_t))});
    to.write(bytes_of(head));
    while (to.write(bytes_of(samples)) && (left -= samples.size()) > 0) {
        samples.resize(std::min(left, samples.size()));
        if (!input.read_all(samples, PATIENCE)) {
            break;
        }
    }
    return 200;
}

} // namespace

void audio_cgi_init() {
    web_cgi_register("audio.cgi", send_sound, cgi_effect::reads);
}
