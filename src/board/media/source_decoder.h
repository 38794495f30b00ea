#pragma once

// Decodes what a camera sends, picture by picture.

#include "board/media/ffmpeg.h"
#include "board/media/fieldjoiner.h"

#include <vector>

class source_decoder {
  public:
    bool open(const AVCodec* kind, const AVCodecParameters* parameters); // null: the data tell them
    void send(const AVPacket* packet) { avcodec_send_packet(codec.get(), packet); } // damage gives no picture
    int receive();                                                                  // 0, or FFmpeg's error
    void restart() {
        avcodec_flush_buffers(codec.get());
        fields.end();
    }

    const AVFrame& latest() const { return *picture; }
    frame_view convert(); // at most of the largest size; valid until the next call

  private:
    decoder_room room;
    ffmpeg_pointer<AVCodecContext> codec;
    ffmpeg_pointer<AVFrame> picture{av_frame_alloc()};
    field_joiner fields;
    frame_scaler scaler;
    std::vector<uint8_t> pixels;
};
