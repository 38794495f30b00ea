#include "board/media/loudspeaker.h"

#include "base/wavhead.h"
#include "board/chips/soundcodec.h"
#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/media/ffmpeg.h"
#include "board/options.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

extern "C" {
#include <libavdevice/avdevice.h>
#include <libavformat/avformat.h>
}

namespace {

using sound_clock = std::chrono::steady_clock;

constexpr size_t PIECE = BOARD_SOUND_RATE / 100;
constexpr auto RETRY = std::chrono::seconds(1);
constexpr std::string_view CARD = "alsa:";

class sound_target {
  public:
    virtual ~sound_target() = default;
    virtual std::string play(std::span<const int16_t> samples) = 0; // empty, or what is wrong
};

// Holds what was played, without the silences between. Its length is right at any time.
class sound_file : public sound_target {
  public:
    std::string open(const std::string& path) {
        return file.open(path, host_open::create) && file.resize(0) && write_head() ? "" : host_problem();
    }

    std::string play(std::span<const int16_t> samples) override {
        if (length > MOST) {
            return "the file is full";
        }
        const std::span data(reinterpret_cast<const uint8_t*>(samples.data()), samples.size_bytes());
        if (!file.write(WAV_HEAD + length, data)) {
            return host_problem();
        }
        length += uint32_t(data.size());
        return write_head() ? "" : host_problem();
    }

  private:
    static constexpr uint32_t MOST = 4'000'000'000; // the format can't tell of more

    bool write_head() { return file.write(0, wav_head(BOARD_SOUND_RATE, length)); }

    host_file file;
    uint32_t length = 0;
};

class sound_card : public sound_target {
  public:
    ~sound_card() override {
        if (begun) {
            av_write_trailer(context.get());
        }
    }

    std::string open(const std::string& device) {
        avdevice_register_all();
        AVFormatContext* card = nullptr;
        avformat_alloc_output_context2(&card, nullptr, "alsa", device.c_str());
        context.reset(card);
        if (!card) {
            return "this machine's FFmpeg plays on no sound cards";
        }
        AVCodecParameters* form = avformat_new_stream(card, nullptr)->codecpar;
        form->codec_type = AVMEDIA_TYPE_AUDIO;
        form->codec_id = AV_CODEC_ID_PCM_S16LE;
        form->format = AV_SAMPLE_FMT_S16;
        form->sample_rate = BOARD_SOUND_RATE;
        form->ch_layout = AV_CHANNEL_LAYOUT_MONO;
        begun = avformat_write_header(card, nullptr) >= 0;
        return begun ? "" : "the sound card is missing, or another program uses it";
    }

    std::string play(std::span<const int16_t> samples) override {
        packet->data = const_cast<uint8_t*>(reinterpret_cast<const uint8_t*>(samples.data()));
        packet->size = int(samples.size_bytes());
        return av_write_frame(context.get(), packet.get()) < 0 ? "the sound card has gone" : "";
    }

  private:
    struct deleter {
        void operator()(AVFormatContext* card) const { avformat_free_context(card); }
    };
    std::unique_ptr<AVFormatContext, deleter> context;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    bool begun = false;
};

std::function<void(const std::string&)> tell_owner;

class loudspeaker {
  public:
    void set_target(const std::string& name) { target_name = name; } // before anything is played

    bool is_connected() const { return !target_name.empty(); }

    bool works() {
        std::unique_lock guard(lock);
        wake.wait(guard, [this] { return is_heard.has_value(); });
        return *is_heard;
    }

    void on(int channel, sound_player added) {
        std::lock_guard guard(lock);
        player = std::move(added);
        if (number < 0) {
            number = channel;
            kernel::thread_start("loudspeaker" + std::to_string(channel), [this] { run(); });
        }
        wake.notify_all();
    }

    void off() {
        std::lock_guard guard(lock); // held while the player is asked
        player = nullptr;
        wake.notify_all();
    }

  private:
    [[noreturn]] void run() {
        for (;;) {
            {
                std::unique_lock guard(lock);
                wake.wait(guard, [this] { return player != nullptr; });
            }
            play();
            if (is_card()) { // others may use it meanwhile
                target.reset();
            }
        }
    }

    // In real time, whether or not somebody hears it
    void play() {
        has_target(); // tried before there is a sound, for whoever asks
        const auto begin = sound_clock::now();
        std::array<int16_t, PIECE> samples;
        for (uint64_t played = 0;; played += PIECE) {
            const auto due =
                begin + std::chrono::microseconds(played * 1000000 / BOARD_SOUND_RATE) - LOUDSPEAKER_AHEAD;
            samples.fill(0);
            bool silent;
            {
                std::unique_lock guard(lock);
                if (!std::exchange(is_heard, !broken)) {
                    wake.notify_all();
                }
                if (wake.wait_until(guard, due, [this] { return !player; })) {
                    is_heard.reset();
                    return;
                }
                silent = !player(samples);
            }
            if ((!silent || is_card()) && has_target()) {
                sound_codec_play(number, samples);
                check(target->play(samples));
            }
        }
    }

    bool is_card() const { return target_name.starts_with(CARD); }

    bool has_target() {
        if (target || target_name.empty() || sound_clock::now() < next_try) {
            return target != nullptr;
        }
        return is_card() ? open<sound_card>(target_name.substr(CARD.size())) : open<sound_file>(target_name);
    }

    template <class T> bool open(const std::string& place) {
        auto opened = std::make_unique<T>();
        const std::string fault = opened->open(place);
        if (fault.empty()) {
            target = std::move(opened);
        }
        return check(fault);
    }

    bool check(const std::string& fault) {
        const bool fails = !fault.empty();
        if (fails) {
            next_try = sound_clock::now() + RETRY;
            if (is_card()) { // a file is kept with what it holds
                target.reset();
            }
        }
        if (std::exchange(broken, fails) != fails) {
            const std::string name = "Sound output " + std::to_string(number);
            tell_owner(fails ? name + " is silent: " + fault + "." : name + " is back.");
        }
        return !fails;
    }

    std::mutex lock;
    std::condition_variable wake;
    sound_player player;
    std::optional<bool> is_heard; // while it is on
    int number = -1;

    // Of the thread alone
    std::string target_name; // empty: none; set for good at the start
    std::unique_ptr<sound_target> target;
    sound_clock::time_point next_try;
    bool broken = false;
};

// Never destroyed: its threads run to the end of the process.
std::array<loudspeaker, MOST_SOUND_CHANNELS>& outputs = *new std::array<loudspeaker, MOST_SOUND_CHANNELS>;

} // namespace

void loudspeakers_start(std::function<void(const std::string&)> tell) {
    tell_owner = std::move(tell);
    for (const auto& [channel, target] : options.loudspeakers) {
        if (target != "none") {
            outputs[size_t(channel)].set_target(target);
        }
    }
}

bool loudspeaker_connected(int channel) {
    return outputs[size_t(channel)].is_connected();
}

bool loudspeaker_works(int channel) {
    return outputs[size_t(channel)].works();
}

void loudspeaker_on(int channel, sound_player player) {
    outputs[size_t(channel)].on(channel, std::move(player));
}

void loudspeaker_off(int channel) {
    outputs[size_t(channel)].off();
}
