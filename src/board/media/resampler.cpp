#include "board/media/resampler.h"

#include <utility>

extern "C" {
#include <libavutil/frame.h>
#include <libswresample/swresample.h>
}

namespace {

SwrContext* open_context(AVChannelLayout layout, int format, int from, int to) {
    AVChannelLayout mono = AV_CHANNEL_LAYOUT_MONO;
    SwrContext* context = nullptr;
    swr_alloc_set_opts2(&context, &mono, AV_SAMPLE_FMT_S16, to, &layout, AVSampleFormat(format), from, 0,
                        nullptr);
    if (context && swr_init(context) < 0) {
        swr_free(&context);
    }
    return context;
}

} // namespace

void resampler::deleter::operator()(SwrContext* context) const {
    swr_free(&context);
}

void resampler::set_rate(int wanted) {
    if (std::exchange(to, wanted) != wanted) {
        context.reset();
        rate = 0;
    }
}

void resampler::convert(std::span<const int16_t> piece, int from, std::vector<int16_t>& samples) {
    if (from == to) {
        samples.insert(samples.end(), piece.begin(), piece.end());
        return;
    }
    if (from != rate) {
        constexpr AVChannelLayout mono = AV_CHANNEL_LAYOUT_MONO;
        context.reset(open_context(mono, AV_SAMPLE_FMT_S16, from, to));
        rate = from;
    }
    const auto* data = reinterpret_cast<const uint8_t*>(piece.data());
    run(&data, int(piece.size()), samples);
}

void resampler::convert(const AVFrame& piece, std::vector<int16_t>& samples) {
    if (piece.sample_rate != rate || piece.format != format || piece.ch_layout.nb_channels != channels) {
        context.reset(open_context(piece.ch_layout, piece.format, piece.sample_rate, to));
        rate = piece.sample_rate;
        format = piece.format;
        channels = piece.ch_layout.nb_channels;
    }
    run(piece.extended_data, piece.nb_samples, samples);
}

void resampler::run(const uint8_t* const* data, int count, std::vector<int16_t>& samples) {
    if (!context) {
        return;
    }
    const size_t before = samples.size();
    const int room = swr_get_out_samples(context.get(), count);
    samples.resize(before + size_t(room));
    auto* to_here = reinterpret_cast<uint8_t*>(samples.data() + before);
    const int made = swr_convert(context.get(), &to_here, room, const_cast<const uint8_t**>(data), count);
    samples.resize(before + size_t(made > 0 ? made : 0));
}
