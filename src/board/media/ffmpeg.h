#pragma once

// FFmpeg's objects as owned pointers, and its frames in our own layout.

#include "board/media/frame.h"

#include <cstdint>
#include <memory>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

struct ffmpeg_deleter {
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    void operator()(AVBufferRef* buffer) const { av_buffer_unref(&buffer); }
};
template <class T> using ffmpeg_pointer = std::unique_ptr<T, ffmpeg_deleter>;

// Pixels of a decoded picture: a few bytes may promise any size.
inline constexpr int64_t LARGEST_DECODED = 24 << 20;

// What a decoder may take for its pictures. The data tell it how many to keep, up to 17.
class decoder_room {
  public:
    decoder_room() = default;
    decoder_room(const decoder_room&) = delete;
    decoder_room& operator=(const decoder_room&) = delete;

    void limit(AVCodecContext& codec); // before it is opened; this must outlive it

  private:
    static int lend(AVCodecContext* codec, AVFrame* frame, int flags);

    std::vector<ffmpeg_pointer<AVBufferRef>> lent; // of each picture the first plane
};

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
