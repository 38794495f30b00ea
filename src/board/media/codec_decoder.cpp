#include "board/media/codec_decoder.h"

#include "board/media/ffmpeg.h"
#include "board/memory.h"

#include <vector>

namespace {

class video_decoder : public picture_decoder {
  public:
    explicit video_decoder(AVCodecID kind) {
        const AVCodec* decoder = avcodec_find_decoder(kind);
        codec.reset(avcodec_alloc_context3(decoder));
        codec->thread_count = 1;
        room.limit(*codec);
        codec->flags |= AV_CODEC_FLAG_LOW_DELAY;
        avcodec_open2(codec.get(), decoder, nullptr);
    }

    codec_status decode(std::span<const uint8_t> data, codec_image& image, size_t capacity) override {
        input.assign(data.begin(), data.end());
        input.resize(data.size() + AV_INPUT_BUFFER_PADDING_SIZE); // the decoder reads beyond the end
        packet->data = input.data();
        packet->size = int(data.size());
        if (avcodec_send_packet(codec.get(), packet.get()) < 0 ||
            avcodec_receive_frame(codec.get(), picture.get()) < 0) {
            return CODEC_NO_PICTURE;
        }
        const frame_view frame{static_cast<uint8_t*>(memory_pointer(image.address)), picture->width,
                               picture->height};
        image.width = uint32_t(frame.width);
        image.height = uint32_t(frame.height);
        if (frame.size() > capacity) {
            return CODEC_OVERSIZE;
        }
        return scaler.convert(*picture, frame) ? CODEC_OK : CODEC_FAILED;
    }

    void restart() override { avcodec_flush_buffers(codec.get()); }

  private:
    decoder_room room;
    ffmpeg_pointer<AVCodecContext> codec;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    ffmpeg_pointer<AVFrame> picture{av_frame_alloc()};
    frame_scaler scaler;
    std::vector<uint8_t> input;
};

} // namespace

std::unique_ptr<picture_decoder> make_decoder(uint32_t compression) {
    switch (compression) {
    case CODEC_JPEG:
        return std::make_unique<video_decoder>(AV_CODEC_ID_MJPEG);
    case CODEC_MPEG4:
        return std::make_unique<video_decoder>(AV_CODEC_ID_MPEG4);
    case CODEC_H264:
        return std::make_unique<video_decoder>(AV_CODEC_ID_H264);
    default:
        return nullptr;
    }
}
