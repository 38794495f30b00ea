#include "board/media/source_decoder.h"

#include <algorithm>

bool source_decoder::open(const AVCodec* kind, const AVCodecParameters* parameters) {
    codec.reset(avcodec_alloc_context3(kind));
    if (parameters) {
        avcodec_parameters_to_context(codec.get(), parameters);
    }
    codec->thread_count = 1; // more of them would delay each frame
    room.limit(*codec);
    return avcodec_open2(codec.get(), kind, nullptr) >= 0;
}

int source_decoder::receive() {
    int received;
    while ((received = avcodec_receive_frame(codec.get(), picture.get())) == 0 && !fields.join(*picture)) {
    }
    return received;
}

frame_view source_decoder::convert() {
    int width = picture->width, height = picture->height;
    if (width > FRAME_MAX_WIDTH || height > FRAME_MAX_HEIGHT) {
        const double part = std::min(double(FRAME_MAX_WIDTH) / width, double(FRAME_MAX_HEIGHT) / height);
        width = int(width * part);
        height = int(height * part);
    }
    frame_view frame{nullptr, std::max(width & ~1, 16), std::max(height & ~1, 16)};
    pixels.resize(frame.size());
    frame.data = pixels.data();
    return scaler.convert(*picture, frame) ? frame : frame_view{};
}
