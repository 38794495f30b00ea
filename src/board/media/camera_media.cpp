// Video files, V4L2 devices and network addresses, all read by FFmpeg.

#include "board/media/camera_source.h"
#include "board/media/source_decoder.h"
#include "board/resolver.h"
#include "board/sockets.h"

#include <algorithm>
#include <cmath>
#include <iterator>

extern "C" {
#include <libavdevice/avdevice.h>
#include <libavformat/avformat.h>
}

namespace {

constexpr auto SILENCE = std::chrono::seconds(5);     // without data a live source has gone
constexpr auto OLD = std::chrono::milliseconds(1500); // so is a picture that was held back for this long

struct input_deleter {
    void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
};

bool is_device(const std::string& address) {
    return address.starts_with("/dev/");
}

bool is_live(const std::string& address) {
    return is_device(address) || address.find("://") != std::string::npos;
}

// A name that can't be found looks like any other failure to FFmpeg.
bool is_unknown_host(const std::string& address) {
    const size_t begin = address.find("://");
    if (begin == address.npos) {
        return false;
    }
    std::string name = address.substr(begin + 3);
    name = name.substr(0, name.find('/'));
    name = name.substr(name.rfind('@') + 1); // 0 without one
    name = name.substr(0, name.find(':'));
    uint32_t found;
    return host_resolve(name.c_str(), found) != resolve_result::found;
}

std::string reason(int error, const std::string& address) {
    static constexpr struct {
        int error;
        const char* text;
    } reasons[] = {
        {AVERROR(ENOENT), "there is no such file"},
        {AVERROR(EACCES), "the file may not be read"},
        {AVERROR(ECONNREFUSED), "the connection is refused"},
        {AVERROR(EHOSTUNREACH), "the camera can't be reached"},
        {AVERROR(ENETUNREACH), "the camera can't be reached"},
        {AVERROR(ETIMEDOUT), "the camera doesn't answer"},
        {AVERROR_EXIT, "the camera doesn't answer"},
        {AVERROR_HTTP_UNAUTHORIZED, "the log-in is refused"},
        {AVERROR_HTTP_FORBIDDEN, "the log-in is refused"},
        {AVERROR_HTTP_NOT_FOUND, "the camera doesn't know the address"},
        {AVERROR_PROTOCOL_NOT_FOUND, "this kind of address is unknown"},
    };
    const auto known = std::ranges::find(reasons, error, [](const auto& row) { return row.error; });
    if (known != std::end(reasons)) {
        return known->text;
    }
    return is_unknown_host(address) ? "there is no host of this name" : "there is no video in it";
}

class media_source : public camera_source {
  public:
    bool open(const std::string& address, source_host& owner) {
        host = &owner;
        live = is_live(address);
        AVFormatContext* context = avformat_alloc_context();
        context->interrupt_callback = {interrupted, this};
        const AVInputFormat* kind = nullptr;
        AVDictionary* options = nullptr;
        if (is_device(address)) {
            avdevice_register_all();
            kind = av_find_input_format("video4linux2");
        } else if (address.starts_with("rtsp://")) {
            av_dict_set(&options, "rtsp_transport", "tcp", 0);
        } else if (!live) {
            av_dict_set(&options, "loop", "1", 0); // a single picture is shown again and again
        }
        touch();
        const int failed = avformat_open_input(&context, address.c_str(), kind, &options);
        av_dict_free(&options);
        if (failed) {
            owner.set_fault(reason(failed, address));
            return false; // the context is freed
        }
        input.reset(context);
        if (avformat_find_stream_info(input.get(), nullptr) < 0 || !open_decoder()) {
            owner.set_fault("there is no video in it");
            return false;
        }
        return true;
    }

    bool next(source_host&, frame_view& frame) override {
        frame = {};
        if (!live && !host->wanted()) { // a file waits until somebody looks
            begin = {};
            return host->wait_until(source_clock::now() + std::chrono::milliseconds(1000 / rate));
        }
        if (!decode()) {
            host->set_fault(live ? "the camera sends nothing any more" : "there is no video in it");
            return false;
        }
        if (!keep_time()) {
            return false;
        }
        if (host->wanted()) {
            frame = decoder.convert();
        }
        return true;
    }

    int frame_rate() const override { return rate; }

  private:
    static int interrupted(void* self) {
        const auto* source = static_cast<media_source*>(self);
        return source->host->stopped() || source_clock::now() > source->last_data + SILENCE;
    }

    void touch() { last_data = source_clock::now(); }

    bool open_decoder() {
        const AVCodec* codec = nullptr;
        stream = av_find_best_stream(input.get(), AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        if (stream < 0 || !codec) {
            return false;
        }
        const AVRational guess = av_guess_frame_rate(input.get(), input->streams[stream], nullptr);
        rate = guess.num > 0 && guess.den > 0 ? std::clamp(int(std::lround(av_q2d(guess))), 1, 60) : 25;
        return decoder.open(codec, input->streams[stream]->codecpar);
    }

    // The next frame, from the beginning again after the last one of a file
    bool decode() {
        bool rewound = false;
        for (;;) {
            const int received = decoder.receive();
            if (received == 0) {
                return true;
            }
            if (received == AVERROR_EOF) {
                if (live || rewound || av_seek_frame(input.get(), stream, 0, AVSEEK_FLAG_BACKWARD) < 0) {
                    return false;
                }
                decoder.restart();
                begin = {};
                rewound = true; // a file without a single good frame ends here the second time
            }
            touch();
            const int read = av_read_frame(input.get(), packet.get());
            if (read == AVERROR(EAGAIN)) {
                continue;
            }
            if (read < 0) {
                if (live) {
                    return false;
                }
                decoder.send(nullptr);
                continue;
            }
            if (packet->stream_index == stream) {
                decoder.send(packet.get());
                if (is_old()) {
                    while (decoder.receive() == 0) {
                    }
                }
            }
            av_packet_unref(packet.get());
            if (host->stopped()) {
                return false;
            }
        }
    }

    // FFmpeg holds a picture back until the next one begins, but for JPEG: behind a silence comes an old one.
    bool is_old() const {
        return live && input->streams[stream]->codecpar->codec_id != AV_CODEC_ID_MJPEG &&
               source_clock::now() > last_data + OLD;
    }

    // A file is played at its own speed; anything else arrives when it happens.
    bool keep_time() {
        if (live) {
            return !host->stopped();
        }
        const auto now = source_clock::now();
        const auto frame_time = std::chrono::microseconds(1000000 / rate);
        const int64_t stamp = decoder.latest().best_effort_timestamp;
        bool begins = begin == source_clock::time_point{};
        auto due = last_due + frame_time;
        if (!begins && stamp != AV_NOPTS_VALUE && first_stamp != AV_NOPTS_VALUE) {
            const AVRational unit = input->streams[stream]->time_base;
            due = begin + std::chrono::microseconds(av_rescale_q(stamp - first_stamp, unit, {1, 1000000}));
        }
        if (due < now - LATEST || due > now + std::chrono::seconds(2)) {
            due = now; // a gap in the file's times, or nobody had time for it
            begins = true;
        }
        if (begins) {
            begin = due;
            first_stamp = stamp;
        }
        last_due = due;
        return host->wait_until(due);
    }

    source_host* host = nullptr;
    std::unique_ptr<AVFormatContext, input_deleter> input;
    source_decoder decoder;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    source_clock::time_point last_data, begin, last_due;
    int64_t first_stamp = 0;
    int stream = -1;
    int rate = 25;
    bool live = false;
};

} // namespace

std::unique_ptr<camera_source> open_media_source(const std::string& address, source_host& host) {
    av_log_set_level(AV_LOG_QUIET);
    auto source = std::make_unique<media_source>();
    return source->open(address, host) ? std::move(source) : nullptr;
}
