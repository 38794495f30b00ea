#include "board/media/fieldjoiner.h"

#include "base/format.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

bool field_joiner::begin(const AVFrame& picture) {
    width = picture.width;
    height = picture.height;
    format = picture.format;
    graph.reset(avfilter_graph_alloc());
    graph->nb_threads = 1; // else each camera has as many as there are cores
    const std::string source = strprintf("video_size=%dx%d:pix_fmt=%d:time_base=1/25", width, height, format);
    AVFilterContext* joiner = nullptr;
    const auto make = [this](AVFilterContext*& made, const char* name, const char* options) {
        return avfilter_graph_create_filter(&made, avfilter_get_by_name(name), name, options, nullptr,
                                            graph.get()) >= 0;
    };
    return make(in, "buffer", source.c_str()) && make(joiner, "bwdif", "mode=send_frame:deint=interlaced") &&
           make(out, "buffersink", nullptr) && avfilter_link(in, 0, joiner, 0) == 0 &&
           avfilter_link(joiner, 0, out, 0) == 0 && avfilter_graph_config(graph.get(), nullptr) >= 0;
}

bool field_joiner::join(AVFrame& picture) {
    if (has_failed || (!graph && !picture.interlaced_frame)) {
        return true;
    }
    const bool fits = graph && picture.width == width && picture.height == height && picture.format == format;
    if ((!fits && !begin(picture)) ||
        av_buffersrc_add_frame_flags(in, &picture, AV_BUFFERSRC_FLAG_KEEP_REF) < 0) {
        return give_up();
    }
    const int result = av_buffersink_get_frame(out, joined.get());
    if (result == AVERROR(EAGAIN)) {
        return false;
    }
    if (result < 0) {
        return give_up();
    }
    av_frame_unref(&picture);
    av_frame_move_ref(&picture, joined.get());
    return true;
}

bool field_joiner::give_up() { // better with combs than none
    graph.reset();
    has_failed = true;
    return true;
}
