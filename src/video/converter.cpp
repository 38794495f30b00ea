#include "video/converter.h"

#include "board/memory.h"
#include "video/capture.h"
#include "video/dsp.h"
#include "video/framedecoder.h"

#include <algorithm>
#include <atomic>
#include <new>

namespace {

constexpr uint32_t FACTOR = 20; // good pictures, whatever their size

// However many people look at recordings, the cameras find room in the codec's memory and half of its workers
// free.
constexpr int MOST_CONVERTERS = 256;
std::atomic<int> converters = 0;

struct call_memory {
    codec_encoder_settings encoder;
    codec_image smaller;
    codec_picture picture;
};

} // namespace

struct picture_converter::state {
    explicit state(codec_compression compression) : decoder(compression) {}
    ~state() {
        close_encoder();
        --converters;
    }

    const bool has_place = ++converters <= MOST_CONVERTERS;
    const uint32_t context = visualGetContext();
    frame_decoder decoder;
    std::shared_ptr<const decoded_frame> frame; // the last one
    std::shared_ptr<call_memory> memory;
    uint32_t encoder = 0;
    call_buffer smaller;
    call_buffer output;
    codec_calls calls;

    std::shared_ptr<const void> owner() { return calls.keep(memory, frame, smaller.bytes, output.bytes); }

    bool hold_memory() {
        const auto place = memory ? nullptr : codec_buffer(sizeof(call_memory));
        if (place) {
            memory = std::shared_ptr<call_memory>(place, new (place.get()) call_memory{});
        }
        return memory != nullptr;
    }

    // The last frame. Null: there is no room, or no answer.
    const codec_image* shrink(int halvings) {
        const codec_image& whole = *frame->image;
        if (halvings == 0) {
            return &whole;
        }
        frame_view view{nullptr, int(whole.width >> halvings) & ~1, int(whole.height >> halvings) & ~1};
        if (view.width == 0 || view.height == 0 || !smaller.hold(view.size())) {
            return nullptr;
        }
        view.data = smaller.bytes.get();
        memory->smaller = {uint32_t(view.width), uint32_t(view.height), memory_address(view.data)};
        if (frame_can_halve(view, frame->view)) { // here and now: faster than a call
            frame_halve(view, frame->view);
            return &memory->smaller;
        }
        const int status = scaleImage(&memory->smaller, &whole, context, 0, owner());
        return status == CODEC_OK && !calls.any() ? &memory->smaller : nullptr;
    }

    bool open_encoder(const codec_image& of) {
        if (encoder != 0 && memory->encoder.width == of.width && memory->encoder.height == of.height) {
            return true;
        }
        close_encoder();
        memory->encoder = {CODEC_JPEG, of.width, of.height, 25, 0, 0, 0, 0};
        if (visualEncoderOpen(context, &memory->encoder, memory) != CODEC_OK) {
            return false;
        }
        encoder = memory->encoder.session;
        return true;
    }

    void close_encoder() {
        if (encoder != 0) {
            visualEncoderClose(encoder, context);
            encoder = 0;
        }
    }
};

bool picture_converter::has_place() {
    return converters < MOST_CONVERTERS;
}

picture_converter::picture_converter(codec_compression compression) : own(new state(compression)) {}

picture_converter::~picture_converter() = default;

void picture_converter::restart() {
    own->frame.reset();
    own->decoder.restart();
    if (own->calls.any()) { // overdue: they keep what they have, and we begin with something new
        own->close_encoder();
        own->memory.reset();
        own->smaller = {};
        own->output = {};
        own->calls = {};
    }
}

bool picture_converter::decode(std::span<const uint8_t> picture, int width, int height) {
    own->frame.reset();
    if (own->has_place) {
        own->frame = own->decoder.decode(picture, width, height);
    }
    return own->frame != nullptr;
}

bool picture_converter::encode(converted_picture& picture, int halvings) {
    if (!own->frame || own->calls.any()) {
        return false;
    }
    const codec_turn turn;
    const codec_image* image = own->hold_memory() ? own->shrink(halvings) : nullptr;
    if (!image || !own->open_encoder(*image) ||
        !own->output.hold(std::max<size_t>(size_t(image->width) * image->height, 65536))) {
        return false;
    }
    codec_picture& coded = own->memory->picture;
    coded = {memory_address(own->output.bytes.get()), uint32_t(own->output.size), 0, FACTOR, 1};
    if (visualEncoderEncode(own->encoder, image, &coded, own->owner()) != CODEC_OK) {
        return false;
    }
    picture = {int(image->width), int(image->height), coded.factor, {own->output.bytes.get(), coded.size}};
    return true;
}
