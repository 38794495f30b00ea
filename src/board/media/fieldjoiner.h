#pragma once

// Makes whole pictures of those whose two fields were taken one after the other, and which show combs at
// every edge that moves.

#include "board/media/ffmpeg.h"

extern "C" {
#include <libavfilter/avfilter.h>
}

class field_joiner {
  public:
    // Pictures without fields stay as they are. From the first one with fields on each comes out with the
    // next one that goes in: false until then.
    bool join(AVFrame& picture);
    void end() { graph.reset(); }

  private:
    struct deleter {
        void operator()(AVFilterGraph* all) const { avfilter_graph_free(&all); }
    };
    bool begin(const AVFrame& picture);
    bool give_up();

    std::unique_ptr<AVFilterGraph, deleter> graph; // since the first picture with fields
    AVFilterContext *in = nullptr, *out = nullptr;
    ffmpeg_pointer<AVFrame> joined{av_frame_alloc()};
    int width = 0, height = 0, format = 0;
    bool has_failed = false;
};
