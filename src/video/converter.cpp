#include "video/converter.h"

#include "board/media/codec.h"
#include "board/media/frame.h"
#include "board/memory.h"
#include "video/capture.h"
#include "video/dsp.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <mutex>

namespace {

constexpr uint32_t FACTOR = 20; // good pictures, whatever their size

// However many people look at recordings, the cameras find room in the codec's memory and half of its workers
// free.
constexpr int MOST_CONVERTERS = 256;
std::atomic<int> converters = 0;

std::mutex turn_lock;
std::condition_variable& turn_over = *new std::condition_variable;
int turns = codec_workers() / 2;

struct codec_turn {
    codec_turn() {
        std::unique_lock guard(turn_lock);
        turn_over.wait(guard, [] { return turns > 0; });
        --turns;
    }
    ~codec_turn() {
        std::lock_guard guard(turn_lock);
        ++turns;
        turn_over.notify_one();
    }
};

struct call_memory {
    codec_decoder_settings decoder;
    codec_encoder_settings encoder;
    codec_image image;
    codec_picture picture;
};

// Grows, and is never given back before a call that may use it has ended.
struct call_buffer {
    std::shared_ptr<uint8_t> bytes;
    size_t size = 0;

    bool hold(size_t wanted) {
        if (size < wanted) {
            bytes = codec_buffer(wanted + wanted / 4);
            size = bytes ? wanted + wanted / 4 : 0;
        }
        return bytes != nullptr;
    }
};

} // namespace

struct picture_converter::state {
    explicit state(codec_compression kind) : compression(kind) {}
    ~state() {
        close_encoder();
        if (decoder != 0) {
            visualDecoderClose(decoder, context);
        }
        --converters;
    }

    const bool has_place = ++converters <= MOST_CONVERTERS;
    const codec_compression compression;
    const uint32_t context = visualGetContext();
    std::shared_ptr<call_memory> memory;
    uint32_t decoder = 0;
    uint32_t encoder = 0;
    call_buffer input;
    call_buffer image;
    call_buffer output;
    bool has_image = false;
    codec_calls calls;

    std::shared_ptr<const void> owner() { return calls.keep(memory, input.bytes, image.bytes, output.bytes); }

    bool open_decoder() {
        if (decoder != 0) {
            return true;
        }
        auto place = codec_buffer(sizeof(call_memory));
        if (!place) {
            return false;
        }
        memory = std::shared_ptr<call_memory>(place, new (place.get()) call_memory{});
        memory->decoder.compression = compression;
        if (visualDecoderOpen(context, &memory->decoder, memory) != CODEC_OK) {
            return false;
        }
        decoder = memory->decoder.session;
        return true;
    }

    bool open_encoder() {
        const codec_encoder_settings& open = memory->encoder;
        if (encoder != 0 && open.width == memory->image.width && open.height == memory->image.height) {
            return true;
        }
        close_encoder();
        memory->encoder = {CODEC_JPEG, memory->image.width, memory->image.height, 25, 0, 0, 0};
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
    own->has_image = false;
    if (own->calls.any()) { // overdue: they keep what they have, and we begin with something new
        const codec_compression compression = own->compression;
        own.reset();
        own.reset(new state(compression));
    } else if (own->decoder != 0) {
        visualDecoderSelect(own->decoder, own->context);
    }
}

bool picture_converter::decode(std::span<const uint8_t> picture, int width, int height) {
    own->has_image = false;
    const codec_turn turn;
    if (!own->has_place || own->calls.any() || !own->open_decoder() || !own->input.hold(picture.size()) ||
        !own->image.hold(frame_view{nullptr, width, height}.size())) {
        return false;
    }
    std::memcpy(own->input.bytes.get(), picture.data(), picture.size());
    own->memory->image = {0, 0, memory_address(own->image.bytes.get())};
    own->has_image =
        visualDecoderDecode(own->decoder, own->input.bytes.get(), uint32_t(picture.size()),
                            &own->memory->image, uint32_t(own->image.size), own->owner()) == CODEC_OK;
    return own->has_image;
}

bool picture_converter::encode(converted_picture& picture) {
    if (!own->has_image || own->calls.any()) {
        return false;
    }
    const codec_turn turn;
    const codec_image& image = own->memory->image;
    const size_t room = std::max<size_t>(size_t(image.width) * image.height, 65536);
    if (!own->open_encoder() || !own->output.hold(room)) {
        return false;
    }
    codec_picture& coded = own->memory->picture;
    coded = {memory_address(own->output.bytes.get()), uint32_t(own->output.size), 0, FACTOR, 1};
    if (visualEncoderEncode(own->encoder, &image, &coded, own->owner()) != CODEC_OK) {
        return false;
    }
    picture = {int(image.width), int(image.height), coded.factor, {own->output.bytes.get(), coded.size}};
    return true;
}
