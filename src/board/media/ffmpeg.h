#pragma once

// FFmpeg's objects as owned pointers, and its frames in our own layout.

#include "board/media/frame.h"

#include <cstdint>
#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

struct ffmpeg_deleter {
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};
template <class T> using ffmpeg_pointer = std::unique_ptr<T, ffmpeg_deleter>;

// Pixels of a decoded picture. A few bytes may promise any size, and a decoder keeps up to 17 pictures.
inline constexpr int64_t LARGEST_DECODED = 24 << 20;

// Scales pictures and keeps what it needs for the next one of the same kind.
class frame_scaler {
  public:
    bool convert(const AVFrame& from, const frame_view& to); // any format; limited range becomes full range
    bool scale(const frame_view& from, const frame_view& to);

    // A window of a frame as pixels for the monitor: blue, green, red and an unused byte. Each line has room
    // for more, up to a multiple of 16.
    struct window {
        int x, y, width, height;
    };
    bool show(const frame_view& from, const window& shown, uint32_t* to, int width, int height);

  private:
    ffmpeg_pointer<SwsContext> context;
};
