// Video files, V4L2 devices and network addresses, all read by FFmpeg.

#include "board/media/camera_source.h"
#include "board/media/mediainput.h"
#include "board/media/source_decoder.h"

#include <algorithm>
#include <cmath>
#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <unistd.h>

extern "C" {
#include <libavdevice/avdevice.h>
}

namespace {

constexpr auto OLD = std::chrono::milliseconds(1500); // a picture that was held back for this long
constexpr int MOST_FAILED = 1000; // packets of a file: its only picture comes again and again

bool is_device(const std::string& address) {
    return address.starts_with("/dev/");
}

bool is_live(const std::string& address) {
    return is_device(address) || address.find("://") != std::string::npos;
}

// Which field of a capture card's pictures is the older one: FFmpeg doesn't ask.
AVFieldOrder field_order(const std::string& device) {
    constexpr uint32_t LINES_60_HZ = 486; // at most; there the lower field comes first
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    const int file = open(device.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    const bool known = file >= 0 && ioctl(file, VIDIOC_G_FMT, &format) == 0;
    if (file >= 0) {
        close(file);
    }
    switch (known ? format.fmt.pix.field : uint32_t(V4L2_FIELD_NONE)) {
    case V4L2_FIELD_INTERLACED:
        return format.fmt.pix.height <= LINES_60_HZ ? AV_FIELD_BB : AV_FIELD_TT;
    case V4L2_FIELD_INTERLACED_TB:
        return AV_FIELD_TT;
    case V4L2_FIELD_INTERLACED_BT:
        return AV_FIELD_BB;
    default:
        return AV_FIELD_PROGRESSIVE;
    }
}

class media_source : public camera_source {
  public:
    explicit media_source(source_host& owner)
        : host(&owner), input(AVMEDIA_TYPE_VIDEO, [&owner] { return owner.stopped(); }) {}

    bool open(const std::string& address) {
        live = is_live(address);
        const AVInputFormat* kind = nullptr;
        AVDictionary* options = nullptr;
        if (is_device(address)) {
            avdevice_register_all();
            kind = av_find_input_format("video4linux2");
        } else if (!live) {
            av_dict_set(&options, "loop", "1", 0); // a single picture is shown again and again
        }
        const std::string fault = input.open(address, kind, options);
        if (fault.empty() && is_device(address)) {
            input.stream()->codecpar->field_order = field_order(address);
        }
        if (!fault.empty() || !open_decoder()) {
            host->set_fault(fault.empty() ? "there is no video in it" : fault);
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
    source_clock::duration age() const override { return live ? input.age() : source_clock::duration{}; }

  private:
    bool open_decoder() {
        const AVRational guess = av_guess_frame_rate(input.context(), input.stream(), nullptr);
        rate = guess.num > 0 && guess.den > 0 ? std::clamp(int(std::lround(av_q2d(guess))), 1, 60) : 25;
        return decoder.open(input.codec(), input.stream()->codecpar);
    }

    // The next frame, from the beginning again after the last one of a file
    bool decode() {
        bool rewound = false;
        for (int failed = 0; live || failed < MOST_FAILED;) {
            const int received = decoder.receive();
            if (received == 0) {
                return true;
            }
            if (received == AVERROR_EOF) {
                if (live || rewound || !input.rewind()) {
                    return false;
                }
                decoder.restart();
                begin = {};
                rewound = true; // a file without a single good frame ends here the second time
            }
            const int read = input.read(packet.get());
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
            const bool is_video = packet->stream_index == input.stream()->index;
            if (is_video) {
                decoder.send(packet.get());
                ++failed;
                if (is_old()) {
                    while (decoder.receive() == 0) {
                    }
                }
            }
            av_packet_unref(packet.get());
            if (live && is_video ? !pace.wait(*host) : host->stopped()) {
                return false;
            }
        }
        return false;
    }

    // FFmpeg holds a picture back until the next one begins, but for JPEG: behind a silence comes an old one.
    bool is_old() const {
        return live && input.stream()->codecpar->codec_id != AV_CODEC_ID_MJPEG && input.silence() > OLD;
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
            const AVRational unit = input.stream()->time_base;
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

    source_host* const host;
    media_input input;
    source_decoder decoder;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    picture_pace pace;
    source_clock::time_point begin, last_due;
    int64_t first_stamp = 0;
    int rate = 25;
    bool live = false;
};

} // namespace

std::unique_ptr<camera_source> open_media_source(const std::string& address, source_host& host) {
    auto source = std::make_unique<media_source>(host);
    return source->open(address) ? std::move(source) : nullptr;
}
