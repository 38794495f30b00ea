// Video files, V4L2 devices and network addresses, all read by FFmpeg.

#include "board/media/camera_source.h"
#include "board/media/ffmpeg.h"

#include <algorithm>
#include <cmath>
#include <vector>

extern "C" {
#include <libavdevice/avdevice.h>
#include <libavformat/avformat.h>
}

namespace {

constexpr auto SILENCE = std::chrono::seconds(5); // without data a live source has gone

struct input_deleter {
    void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
};

bool is_device(const std::string& address) {
    return address.starts_with("/dev/");
}

bool is_live(const std::string& address) {
    return is_device(address) || address.find("://") != std::string::npos;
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
            return false; // the context is freed
        }
        input.reset(context);
        return avformat_find_stream_info(input.get(), nullptr) >= 0 && open_decoder();
    }

    bool next(source_host&, frame_view& frame) override {
        frame = {};
        if (!live && !host->wanted()) { // a file waits until somebody looks
            begin = {};
            return host->wait_until(source_clock::now() + std::chrono::milliseconds(1000 / rate));
        }
        if (!decode() || !keep_time()) {
            return false;
        }
        if (host->wanted()) {
            frame = convert();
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
        decoder.reset(avcodec_alloc_context3(codec));
        avcodec_parameters_to_context(decoder.get(), input->streams[stream]->codecpar);
        decoder->thread_count = 1; // more of them would delay each frame
        const AVRational guess = av_guess_frame_rate(input.get(), input->streams[stream], nullptr);
        rate = guess.num > 0 && guess.den > 0 ? std::clamp(int(std::lround(av_q2d(guess))), 1, 60) : 25;
        return avcodec_open2(decoder.get(), codec, nullptr) >= 0;
    }

    // The next frame, from the beginning again after the last one of a file
    bool decode() {
        bool rewound = false;
        for (;;) {
            const int received = avcodec_receive_frame(decoder.get(), picture.get());
            if (received == 0) {
                return true;
            }
            if (received == AVERROR_EOF) {
                if (live || rewound || av_seek_frame(input.get(), stream, 0, AVSEEK_FLAG_BACKWARD) < 0) {
                    return false;
                }
                avcodec_flush_buffers(decoder.get());
                begin = {};
                rewound = true; // a file without a single good frame ends here the second time
            }
            touch();
            const int read = av_read_frame(input.get(), packet.get());
            if (read == AVERROR(EAGAIN)) {
                continue;
            }
            if (read < 0) {
                if (live || avcodec_send_packet(decoder.get(), nullptr) < 0) {
                    return false;
                }
                continue;
            }
            if (packet->stream_index == stream) {
                avcodec_send_packet(decoder.get(), packet.get()); // what is damaged gives no frame
            }
            av_packet_unref(packet.get());
            if (host->stopped()) {
                return false;
            }
        }
    }

    // A file is played at its own speed; anything else arrives when it happens.
    bool keep_time() {
        if (live) {
            return !host->stopped();
        }
        const auto now = source_clock::now();
        const auto frame_time = std::chrono::microseconds(1000000 / rate);
        const int64_t stamp = picture->best_effort_timestamp;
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

    frame_view convert() {
        int width = picture->width, height = picture->height;
        if (width > FRAME_MAX_WIDTH || height > FRAME_MAX_HEIGHT) {
            const double part = std::min(double(FRAME_MAX_WIDTH) / width, double(FRAME_MAX_HEIGHT) / height);
            width = int(width * part);
            height = int(height * part);
        }
        frame_view frame{nullptr, std::max(width & ~1, 16), std::max(height & ~1, 16)};
        pixels.resize(frame.size());
        frame.data = pixels.data();
        return scaler.convert(*picture, frame) ? frame : frame_view{};
    }

    source_host* host = nullptr;
    std::unique_ptr<AVFormatContext, input_deleter> input;
    ffmpeg_pointer<AVCodecContext> decoder;
    frame_scaler scaler;
    ffmpeg_pointer<AVFrame> picture{av_frame_alloc()};
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    std::vector<uint8_t> pixels;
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
