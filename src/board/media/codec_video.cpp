#include "board/media/codec_encoder.h"

#include "board/media/ffmpeg.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

extern "C" {
#include <libavutil/opt.h>
}

namespace {

class video_encoder : public picture_encoder {
  public:
    explicit video_encoder(const codec_encoder_settings& settings)
        : h264(settings.compression == CODEC_H264), largest(int(settings.max_size) * 8) {
        const AVCodec* kind =
            h264 ? avcodec_find_encoder_by_name("libx264") : avcodec_find_encoder(AV_CODEC_ID_MPEG4);
        if (!kind) {
            return;
        }
        codec.reset(avcodec_alloc_context3(kind));
        codec->width = int(settings.width);
        codec->height = int(settings.height);
        codec->pix_fmt = AV_PIX_FMT_YUV420P;
        codec->color_range = h264 ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG; // MPEG-4 can't say that it is full
        codec->colorspace = AVCOL_SPC_SMPTE170M;
        codec->time_base = {1, int(std::clamp<uint32_t>(settings.frame_rate, 1, 60))};
        codec->framerate = {codec->time_base.den, 1};
        codec->rc_buffer_size = largest; // no picture takes more
        codec->rc_max_rate = int64_t(largest) * codec->framerate.num;
        codec->bit_rate = std::min<int64_t>(settings.bit_rate, codec->rc_max_rate);
        codec->gop_size = int(settings.key_interval);
        codec->max_b_frames = 0;
        codec->thread_count = 1;
        codec->slices = 1;
        if (h264) {
            codec->rc_max_rate = std::min(codec->bit_rate * 3 / 2, codec->rc_max_rate);
            codec->rc_buffer_size = int(std::min<int64_t>(codec->bit_rate, 2 * largest)); // see spend_less()
            av_opt_set(codec->priv_data, "preset", "superfast", 0);
            av_opt_set(codec->priv_data, "tune", "zerolatency", 0);
            av_opt_set(codec->priv_data, "forced-idr", "1", 0);
            av_opt_set(codec->priv_data, "x264-params", "sliced-threads=0:scenecut=0", 0);
        }
        if (avcodec_open2(codec.get(), kind, nullptr) < 0) {
            codec.reset();
        }
    }

    bool is_open() const { return codec != nullptr; }

    codec_status encode(const frame_view& original, uint8_t* data, codec_picture& picture) override {
        if (original.width != codec->width || original.height != codec->height) {
            return CODEC_FAILED;
        }
        const frame_view frame = h264 ? original : narrow(original);
        codec_status status = compress(frame, data, picture);
        for (int attempt = 0; status == CODEC_OVERSIZE && attempt < ATTEMPTS; ++attempt) {
            h264 ? spend_less() : soften(frame);
            picture.key = 1; // nobody gets the one before
            status = compress(frame, data, picture);
        }
        return status;
    }

  private:
    codec_status compress(const frame_view& frame, uint8_t* data, codec_picture& picture) {
        av_frame_unref(input.get());
        input->format = codec->pix_fmt;
        input->width = frame.width;
        input->height = frame.height;
        for (int index = 0; index < 3; ++index) {
            input->data[index] = frame.plane(index).data;
            input->linesize[index] = frame.plane(index).pitch;
        }
        input->pts = count++;
        input->pict_type = picture.key ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
        if (avcodec_send_frame(codec.get(), input.get()) < 0 ||
            avcodec_receive_packet(codec.get(), packet.get()) < 0) {
            return CODEC_FAILED;
        }
        picture.key = packet->flags & AV_PKT_FLAG_KEY ? 1 : 0;
        picture.factor = 0;
        const std::span coded(packet->data, packet->size);
        const codec_status status = h264 ? copy_units(coded, data, picture) : copy(coded, data, picture);
        av_packet_unref(packet.get());
        return status;
    }

    // H.264 gives a key picture about half of the buffer that it keeps to. With twice the largest size most
    // have as much as they may take, and with that size none takes more.
    void spend_less() { codec->rc_buffer_size = std::max(codec->rc_buffer_size / 4 * 3, largest); }

    // The coarsest steps of MPEG-4 are too fine for a full-HD camera that shows mere noise.
    void soften(const frame_view& frame) {
        frame_view half{nullptr, frame.width / 2, frame.height / 2};
        halved.resize(half.size());
        half.data = halved.data();
        scaler.scale(frame, half);
        scaler.scale(half, frame);
    }

    frame_view narrow(const frame_view& frame) {
        narrowed.resize(frame.size());
        const frame_view result{narrowed.data(), frame.width, frame.height};
        frame_narrow_range(result, frame);
        return result;
    }

    static codec_status copy(std::span<const uint8_t> coded, uint8_t* data, codec_picture& picture) {
        if (coded.size() > picture.capacity) {
            return CODEC_OVERSIZE;
        }
        std::memcpy(data, coded.data(), coded.size());
        picture.size = uint32_t(coded.size());
        return CODEC_OK;
    }

    // Keeps slices and parameter sets alone, each behind a start code of four bytes.
    static codec_status copy_units(std::span<const uint8_t> coded, uint8_t* data, codec_picture& picture) {
        static constexpr uint8_t short_code[] = {0, 0, 1};
        static constexpr uint8_t long_code[] = {0, 0, 0, 1};
        size_t size = 0;
        auto unit = std::search(coded.begin(), coded.end(), std::begin(short_code), std::end(short_code));
        while (unit != coded.end()) {
            unit += 3;
            const auto next = std::search(unit, coded.end(), std::begin(short_code), std::end(short_code));
            auto end = next;
            while (end != unit && end[-1] == 0) {
                --end; // the longer form of the next start code
            }
            const int type = unit != end ? *unit & 0x1F : 0;
            if (type == 1 || type == 5 || type == 7 || type == 8) {
                if (size + sizeof long_code + (end - unit) > picture.capacity) {
                    return CODEC_OVERSIZE;
                }
                std::copy(std::begin(long_code), std::end(long_code), data + size);
                std::copy(unit, end, data + size + sizeof long_code);
                size += sizeof long_code + (end - unit);
            }
            unit = next;
        }
        picture.size = uint32_t(size);
        return CODEC_OK;
    }

    static constexpr int ATTEMPTS = 3; // after which a picture is left out

    const bool h264;
    const int largest; // bits of a picture
    int64_t count = 0;
    std::vector<uint8_t> narrowed, halved;
    frame_scaler scaler;
    ffmpeg_pointer<AVCodecContext> codec;
    ffmpeg_pointer<AVFrame> input{av_frame_alloc()};
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
};

} // namespace

std::unique_ptr<picture_encoder> make_video_encoder(const codec_encoder_settings& settings) {
    auto encoder = std::make_unique<video_encoder>(settings);
    return encoder->is_open() ? std::move(encoder) : nullptr;
}
