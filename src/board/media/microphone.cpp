#include "board/media/microphone.h"

#include "base/number.h"
#include "board/chips/soundcodec.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/media/camera.h"
#include "board/media/camera_source.h"
#include "board/media/ffmpeg.h"
#include "board/media/mediainput.h"
#include "board/media/resampler.h"
#include "board/options.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <numbers>
#include <utility>
#include <vector>

extern "C" {
#include <libavdevice/avdevice.h>
}

namespace {

using sound_clock = std::chrono::steady_clock;

constexpr auto RETRY = std::chrono::seconds(1);
constexpr auto SOON = std::chrono::seconds(10);  // a camera that refuses the log-in or has no microphone:
constexpr auto SELDOM = std::chrono::minutes(1); // it may only be starting, but not the next time
constexpr auto STEADY = std::chrono::seconds(3); // so long it has to be heard to be back
constexpr auto LONGEST_PAUSE = std::chrono::seconds(5); // between two pictures of a camera that is heard
constexpr size_t PIECE = BOARD_SOUND_RATE / 100; // by which a source without a rhythm of its own is given out
constexpr auto LATEST = std::chrono::milliseconds(200);
constexpr auto MOST_AHEAD = std::chrono::milliseconds(200);

constexpr const char* NONE = "none";
constexpr std::string_view CARD = "alsa:";

class sound_source {
  public:
    virtual ~sound_source() = default;
    virtual bool next(std::vector<int16_t>& samples) = 0; // adds some; false: it has failed
    virtual bool is_live() const { return false; }        // it has a rhythm of its own
};

class tone : public sound_source {
    bool next(std::vector<int16_t>& samples) override {
        constexpr int FREQUENCY = 440, HEIGHT = 8000;
        for (size_t count = 0; count < PIECE; ++count) {
            samples.push_back(
                int16_t(HEIGHT * std::sin(2 * std::numbers::pi * FREQUENCY * at / BOARD_SOUND_RATE)));
            at = (at + 1) % BOARD_SOUND_RATE;
        }
        return true;
    }
    int at = 0;
};

class media_sound : public sound_source {
  public:
    media_sound(const std::string& source, std::function<bool()> stopped)
        : address(source), live(source.starts_with(CARD) || source.find("://") != source.npos),
          input(AVMEDIA_TYPE_AUDIO, std::move(stopped)) {}

    std::string open() {
        AVDictionary* options = nullptr;
        std::string fault;
        if (address.starts_with(CARD)) {
            avdevice_register_all();
            fault = input.open(address.substr(CARD.size()), av_find_input_format("alsa"), options).empty()
                        ? ""
                        : "the sound card is missing, or another program uses it";
        } else {
            fault = input.open(address, nullptr, options);
        }
        if (!fault.empty()) {
            return fault;
        }
        codec.reset(avcodec_alloc_context3(input.codec()));
        avcodec_parameters_to_context(codec.get(), input.stream()->codecpar);
        codec->pkt_timebase = input.stream()->time_base;
        return avcodec_open2(codec.get(), input.codec(), nullptr) < 0 ? NO_SOUND : "";
    }

    bool next(std::vector<int16_t>& samples) override {
        const size_t before = samples.size();
        bool rewound = false;
        while (samples.size() == before) {
            const int received = avcodec_receive_frame(codec.get(), frame.get());
            if (received == 0) {
                converter.convert(*frame, samples);
            } else if (received == AVERROR_EOF) {
                if (live || std::exchange(rewound, true) || !input.rewind()) {
                    return false;
                }
                avcodec_flush_buffers(codec.get());
            } else if (!read()) {
                return false;
            }
        }
        return true;
    }

    bool is_live() const override { return live; }

  private:
    bool read() {
        const int read = input.read(packet.get());
        if (read == AVERROR(EAGAIN)) {
            return true;
        }
        if (read < 0) {
            avcodec_send_packet(codec.get(), nullptr); // at the end of a file the last samples come out
            return !live;
        }
        if (packet->stream_index == input.stream()->index) {
            avcodec_send_packet(codec.get(), packet.get()); // damage gives no sound
        }
        av_packet_unref(packet.get());
        return true;
    }

    const std::string address;
    const bool live;
    media_input input;
    ffmpeg_pointer<AVCodecContext> codec;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    ffmpeg_pointer<AVFrame> frame{av_frame_alloc()};
    resampler converter{BOARD_SOUND_RATE};
};

std::function<void(const std::string&)> tell_owner;

class microphone {
  public:
    void set_source(const std::string& name, camera_number of_camera = {}) {
        std::lock_guard guard(lock);
        if (of_camera.is_valid() && name == source_name) {
            return;
        }
        camera = of_camera;
        source_name = name;
        changed = true;
        broken = false;
        rests_until = {};
        wake.notify_all();
    }

    bool is_connected() {
        std::lock_guard guard(lock);
        return source_name != NONE;
    }

    std::string fault() {
        std::lock_guard guard(lock);
        return source_name == NONE ? "no microphone is connected" : broken ? last_fault : "";
    }

    void on(int channel, sound_listener added) {
        std::lock_guard guard(lock);
        listener = std::move(added);
        if (number < 0) {
            number = channel;
            kernel::thread_start("microphone" + std::to_string(channel), [this] { run(); });
        }
        wake.notify_all();
    }

    void off() {
        std::lock_guard calling(call_lock);
        std::lock_guard guard(lock);
        listener = nullptr;
        changed = true;
        wake.notify_all();
    }

  private:
    bool is_camera() const { return camera.load().is_valid(); }

    // A camera that allows a single connection gives its pictures over it.
    bool is_free() const { return !is_camera() || camera_get_status(camera).silence < LONGEST_PAUSE; }

    [[noreturn]] void run() {
        for (std::string without_sound;;) {
            std::string name;
            {
                std::unique_lock guard(lock);
                wake.wait(guard, [this] { return listener && source_name != NONE; });
                if (sound_clock::now() < rests_until) { // whoever begins to listen meanwhile
                    wake.wait_until(guard, rests_until);
                    continue;
                }
                if (!is_free()) {
                    wake.wait_for(guard, RETRY);
                    continue;
                }
                name = source_name;
                changed = false;
            }
            const std::string fault = play(name);
            std::unique_lock guard(lock);
            if (name == source_name && (fault == LOGIN_REFUSED || (is_camera() && fault == NO_SOUND))) {
                rests_until = sound_clock::now() + (without_sound == name ? SELDOM : SOON);
                without_sound = name;
            } else {
                without_sound.clear();
            }
            wake.wait_for(guard, RETRY, [this] { return changed.load(); });
        }
    }

    std::string play(const std::string& name) { // until it ends; why
        std::unique_ptr<sound_source> source;
        std::string fault;
        if (name == "tone") {
            source = std::make_unique<tone>();
        } else {
            auto media = std::make_unique<media_sound>(name, [this] { return changed || !is_free(); });
            fault = media->open();
            source = std::move(media);
        }
        if (fault.empty()) {
            give_out(*source);
            fault = "it gives nothing any more";
        }
        if (!changed && !broken && !is_camera()) {
            {
                std::lock_guard guard(lock);
                last_fault = fault;
                broken = true;
            }
            tell_owner("Sound input " + std::to_string(number) + " is silent: " + fault + ".");
        }
        return fault;
    }

    // Until it ends. What has no rhythm of its own comes in real time; what a live one had gathered before it
    // was heard, or sends too fast, is left out, so that nobody hears it late.
    void give_out(sound_source& source) {
        std::vector<int16_t> samples;
        const auto opened = sound_clock::now();
        auto begin = opened;
        uint64_t given = 0;
        while (!changed && source.next(samples)) {
            if (broken && sound_clock::now() > opened + STEADY) {
                broken = false;
                tell_owner("Sound input " + std::to_string(number) + " is back.");
            }
            for (size_t at = 0; at < samples.size() && !changed;) {
                const size_t count = std::min(PIECE, samples.size() - at);
                const auto now = sound_clock::now();
                const auto due = begin + std::chrono::microseconds(given * 1000000 / BOARD_SOUND_RATE);
                if (now > due + LATEST) {
                    begin = now;
                    given = 0;
                }
                if (!source.is_live()) {
                    wait_until(due);
                }
                if (!source.is_live() || due < now + MOST_AHEAD) {
                    const auto piece = std::span(samples).subspan(at, count);
                    sound_codec_record(number, piece);
                    give(piece);
                    given += count;
                }
                at += count;
            }
            samples.clear();
        }
    }

    void wait_until(sound_clock::time_point time) {
        std::unique_lock guard(lock);
        wake.wait_until(guard, time, [this] { return changed.load(); });
    }

    void give(std::span<const int16_t> samples) {
        std::lock_guard calling(call_lock);
        sound_listener taking;
        {
            std::lock_guard guard(lock);
            taking = changed ? sound_listener() : listener; // who has begun since hears what begins anew
        }
        if (taking) {
            taking(samples);
        }
    }

    std::mutex call_lock; // while the listener is called; taken before the other
    std::mutex lock;
    std::condition_variable wake;
    std::string source_name = NONE;
    sound_listener listener;
    sound_clock::time_point rests_until;
    std::atomic<camera_number> camera; // whose microphone it is, if it isn't the unit's
    std::atomic<bool> changed = false; // whatever plays is to end
    std::atomic<bool> broken = false;  // and somebody was told
    std::string last_fault;
    int number = -1;
};

// Never destroyed: its threads run to the end of the process.
std::array<microphone, MOST_SOUND_CHANNELS>& inputs = *new std::array<microphone, MOST_SOUND_CHANNELS>;

std::string microphone_command(const std::vector<std::string>& words) {
    const int channel = words.size() == 3 ? whole_number(words[1]).value_or(-1) : -1;
    if (channel < 0 || channel >= MOST_SOUND_CHANNELS) {
        return {};
    }
    inputs[size_t(channel)].set_source(words[2]);
    return "ok";
}

} // namespace

void microphones_start(std::function<void(const std::string&)> tell) {
    tell_owner = std::move(tell);
    for (const auto& [channel, source] : options.microphones) {
        inputs[size_t(channel)].set_source(source);
    }
    control_add("microphone N tone|FILE|alsa:DEVICE|ADDRESS|none", microphone_command);
}

void microphone_of_camera(int channel, camera_number camera, const std::string& address) {
    inputs[size_t(channel)].set_source(address, camera);
}

bool microphone_connected(int channel) {
    return inputs[size_t(channel)].is_connected();
}

std::string microphone_fault(int channel) {
    return inputs[size_t(channel)].fault();
}

void microphone_on(int channel, sound_listener listener) {
    inputs[size_t(channel)].on(channel, std::move(listener));
}

void microphone_off(int channel) {
    inputs[size_t(channel)].off();
}
