#include "board/media/ffmpeg.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace {

constexpr int64_t MOST_KEPT = 256 << 20; // bytes: seven of a camera's largest pictures

struct plane_list {
    uint8_t* data[4] = {};
    int pitches[4] = {};

    explicit plane_list(const frame_view& frame) {
        for (int index = 0; index < 3; ++index) {
            data[index] = frame.plane(index).data;
            pitches[index] = frame.plane(index).pitch;
        }
    }
};

// Colours that aren't stored as differences have no other range, nor has a picture without colours.
bool has_full_range(const AVFrame& frame) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    return frame.color_range == AVCOL_RANGE_JPEG || frame.format == AV_PIX_FMT_YUVJ420P ||
           frame.format == AV_PIX_FMT_YUVJ422P || frame.format == AV_PIX_FMT_YUVJ444P ||
           (format && (format->flags & AV_PIX_FMT_FLAG_RGB || format->nb_components < 3));
}

} // namespace

void decoder_room::limit(AVCodecContext& codec) {
    codec.max_pixels = LARGEST_DECODED;
    codec.opaque = this;
    codec.get_buffer2 = lend;
}

int decoder_room::lend(AVCodecContext* codec, AVFrame* frame, int flags) {
    auto& lent = static_cast<decoder_room*>(codec->opaque)->lent;
    std::erase_if(lent, [](const auto& buffer) { return av_buffer_get_ref_count(buffer.get()) == 1; });
    const int size = av_image_get_buffer_size(AVPixelFormat(frame->format), frame->width, frame->height, 1);
    if (int64_t(lent.size() + 1) * size > MOST_KEPT) {
        return AVERROR(ENOMEM);
    }
    const int result = avcodec_default_get_buffer2(codec, frame, flags);
    if (result == 0) {
        lent.emplace_back(av_buffer_ref(frame->buf[0]));
    }
    return result;
}

bool frame_scaler::convert(const AVFrame& from, const frame_view& to) {
    context.reset(sws_getCachedContext(context.release(), from.width, from.height, AVPixelFormat(from.format),
                                       to.width, to.height, AV_PIX_FMT_YUV420P, SWS_BILINEAR, nullptr,
                                       nullptr, nullptr));
    if (!context) {
        return false;
    }
    // The scaler has chosen its way by now, so it is told of one range only: that way may be a plain copy.
    const int range = has_full_range(from);
    const int standard = from.colorspace == AVCOL_SPC_BT709 ? SWS_CS_ITU709 : SWS_CS_ITU601;
    sws_setColorspaceDetails(context.get(), sws_getCoefficients(standard), range,
                             sws_getCoefficients(SWS_CS_ITU601), range, 0, 1 << 16, 1 << 16);
    const plane_list planes(to);
    sws_scale(context.get(), from.data, from.linesize, 0, from.height, planes.data, planes.pitches);
    frame_pad(to);
    if (!range) {
        frame_widen_range(to);
    }
    return true;
}

bool frame_scaler::scale(const frame_view& from, const frame_view& to) {
    if (frame_can_halve(to, from)) { // as most are, and several times faster
        frame_halve(to, from);
        return true;
    }
    context.reset(sws_getCachedContext(context.release(), from.width, from.height, AV_PIX_FMT_YUV420P,
                                       to.width, to.height, AV_PIX_FMT_YUV420P, SWS_AREA, nullptr, nullptr,
                                       nullptr));
    if (!context) {
        return false;
    }
    const plane_list sources(from), targets(to);
    sws_scale(context.get(), sources.data, sources.pitches, 0, from.height, targets.data, targets.pitches);
    frame_pad(to);
    return true;
}

bool frame_scaler::show(const frame_view& from, const window& shown, uint32_t* to, int width, int height) {
    const SwsContext* before = context.get();
    context.reset(sws_getCachedContext(context.release(), shown.width, shown.height, AV_PIX_FMT_YUV420P,
                                       width, height, AV_PIX_FMT_BGR0, SWS_AREA, nullptr, nullptr, nullptr));
    if (!context) {
        return false;
    }
    if (context.get() != before) {
        const int* colours = sws_getCoefficients(SWS_CS_ITU601);
        sws_setColorspaceDetails(context.get(), colours, 1, colours, 1, 0, 1 << 16, 1 << 16);
    }
    plane_list source(from);
    source.data[0] += shown.y * source.pitches[0] + shown.x;
    source.data[1] += shown.y / 2 * source.pitches[1] + shown.x / 2;
    source.data[2] += shown.y / 2 * source.pitches[2] + shown.x / 2;
    uint8_t* const target[4] = {reinterpret_cast<uint8_t*>(to)};
    const int pitch[4] = {(width + 15) / 16 * 16 * 4};
    sws_scale(context.get(), source.data, source.pitches, 0, shown.height, target, pitch);
    return true;
}
