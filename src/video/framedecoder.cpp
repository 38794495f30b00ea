#include "video/framedecoder.h"

#include "board/media/codec.h"
#include "board/memory.h"
#include "video/capture.h"
#include "video/dsp.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <new>

namespace {

std::mutex turn_lock;
std::condition_variable& turn_over = *new std::condition_variable;
int turns = std::max(1, codec_workers() / 2);

// What one frame lives in
struct frame_memory {
    codec_image image;
    decoded_frame frame;
    std::shared_ptr<uint8_t> pixels;
    size_t size = 0;
};

std::shared_ptr<frame_memory> make_frame_memory(size_t size) {
    const auto place = codec_buffer(sizeof(frame_memory));
    const auto pixels = codec_buffer(size);
    if (!place || !pixels) {
        return nullptr;
    }
    auto* made = new (place.get()) frame_memory{{}, {}, pixels, size};
    made->frame.image = &made->image;
    return {made, [place](frame_memory* memory) { memory->~frame_memory(); }};
}

} // namespace

codec_turn::codec_turn() {
    std::unique_lock guard(turn_lock);
    turn_over.wait(guard, [] { return turns > 0; });
    --turns;
}

codec_turn::~codec_turn() {
    std::lock_guard guard(turn_lock);
    ++turns;
    turn_over.notify_one();
}

struct frame_decoder::state {
    explicit state(codec_compression kind) : compression(kind) {}
    ~state() {
        if (session != 0) {
            visualDecoderClose(session, context);
        }
    }

    const codec_compression compression;
    const uint32_t context = visualGetContext();
    uint32_t session = 0;
    codec_calls calls;
    call_buffer input;
    std::shared_ptr<frame_memory> frame; // the last one, to be used again once nobody else has it

    bool open() {
        if (session != 0) {
            return true;
        }
        const auto place = codec_buffer(sizeof(codec_decoder_settings));
        if (!place) {
            return false;
        }
        auto* settings = new (place.get()) codec_decoder_settings{compression, 0};
        if (visualDecoderOpen(context, settings, place) == CODEC_OK) {
            session = settings->session;
        }
        return session != 0;
    }

    bool hold(std::span<const uint8_t> picture) {
        if (!input.hold(picture.size())) {
            return false;
        }
        std::memcpy(input.bytes.get(), picture.data(), picture.size());
        return true;
    }

    bool make_room(size_t size) {
        if (!frame || frame.use_count() > 1 || frame->size < size) {
            frame = make_frame_memory(size);
        }
        return frame != nullptr;
    }
};

frame_decoder::frame_decoder(codec_compression compression) : own(new state(compression)) {}

frame_decoder::~frame_decoder() = default;

void frame_decoder::restart() {
    if (own->calls.any()) { // overdue: they keep what they have, and we begin with something new
        const codec_compression compression = own->compression;
        own.reset();
        own.reset(new state(compression));
    } else if (own->session != 0) {
        visualDecoderSelect(own->session, own->context);
    }
}

std::shared_ptr<const decoded_frame> frame_decoder::decode(std::span<const uint8_t> picture, int width,
                                                           int height) {
    const codec_turn turn;
    if (own->calls.any() || !own->open() || !own->hold(picture) ||
        !own->make_room(frame_view{nullptr, width, height}.size())) {
        return nullptr;
    }
    frame_memory& memory = *own->frame;
    memory.image = {0, 0, memory_address(memory.pixels.get())};
    if (visualDecoderDecode(own->session, own->input.bytes.get(), uint32_t(picture.size()), &memory.image,
                            uint32_t(memory.size),
                            own->calls.keep(own->input.bytes, own->frame)) != CODEC_OK) {
        return nullptr;
    }
    memory.frame.view = {memory.pixels.get(), int(memory.image.width), int(memory.image.height)};
    return {own->frame, &memory.frame};
}
