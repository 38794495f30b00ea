#include "board/media/codec_work.h"

#include "board/media/codec.h"
#include "board/media/codec_decoder.h"
#include "board/media/codec_encoder.h"
#include "board/media/ffmpeg.h"
#include "board/memory.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>

namespace {

template <class T> T* at(uint32_t address) {
    return static_cast<T*>(memory_pointer(address));
}

frame_view view(const codec_image& image) {
    return {at<uint8_t>(image.address), int(image.width), int(image.height)};
}

// Sessions by handle. A closed one lives on until its last call has ended.
template <class T> class session_table {
  public:
    uint32_t add(std::shared_ptr<T> session) {
        std::lock_guard guard(lock);
        sessions[++last] = std::move(session);
        return last;
    }
    std::shared_ptr<T> find(uint32_t handle) {
        std::lock_guard guard(lock);
        const auto found = sessions.find(handle);
        return found != sessions.end() ? found->second : nullptr;
    }
    bool remove(uint32_t handle) {
        std::lock_guard guard(lock);
        return sessions.erase(handle) > 0;
    }

  private:
    std::mutex lock;
    std::map<uint32_t, std::shared_ptr<T>> sessions;
    uint32_t last = 0;
};

session_table<picture_encoder>& encoders = *new session_table<picture_encoder>;
session_table<picture_decoder>& decoders = *new session_table<picture_decoder>;

std::shared_ptr<picture_encoder> make_encoder(const codec_encoder_settings& settings) {
    if (settings.compression == CODEC_JPEG) {
        return make_jpeg_encoder(settings);
    }
    return make_video_encoder(settings);
}

// Words: context, settings; result
void encoder_open(uint32_t* words) {
    auto* settings = at<codec_encoder_settings>(words[1]);
    std::shared_ptr<picture_encoder> encoder = make_encoder(*settings);
    if (!encoder) {
        codec_log("VISUAL: no encoder for " + std::to_string(settings->width) + "x" +
                  std::to_string(settings->height) + ", compression " +
                  std::to_string(settings->compression) + "\n");
    }
    settings->session = encoder ? encoders.add(encoder) : 0;
    words[3] = uint32_t(encoder ? CODEC_OK : CODEC_FAILED);
}

// Words: session, frame, picture; result
void encoder_encode(uint32_t* words) {
    const auto encoder = encoders.find(words[0]);
    if (!encoder) {
        words[3] = uint32_t(CODEC_BAD_HANDLE);
        return;
    }
    auto* picture = at<codec_picture>(words[2]);
    words[3] =
        uint32_t(encoder->encode(view(*at<codec_image>(words[1])), at<uint8_t>(picture->address), *picture));
}

// Words: session, context; result
void encoder_close(uint32_t* words) {
    words[2] = uint32_t(encoders.remove(words[0]) ? CODEC_OK : CODEC_BAD_HANDLE);
}

// Words: context, settings, three not used here; result
void decoder_open(uint32_t* words) {
    auto* settings = at<codec_decoder_settings>(words[1]);
    std::shared_ptr<picture_decoder> decoder = make_decoder(settings->compression);
    settings->session = decoder ? decoders.add(decoder) : 0;
    words[6] = uint32_t(decoder ? CODEC_OK : CODEC_FAILED);
}

// Words: session, data, size, image, its capacity; result
void decoder_decode(uint32_t* words) {
    const auto decoder = decoders.find(words[0]);
    words[5] = uint32_t(
        decoder ? decoder->decode({at<uint8_t>(words[1]), words[2]}, *at<codec_image>(words[3]), words[4])
                : CODEC_BAD_HANDLE);
}

// Words: session, context; result
void decoder_close(uint32_t* words) {
    words[2] = uint32_t(decoders.remove(words[0]) ? CODEC_OK : CODEC_BAD_HANDLE);
}

// Words: session, context; result. What follows does not build on what was decoded before.
void decoder_select(uint32_t* words) {
    const auto decoder = decoders.find(words[0]);
    if (decoder) {
        decoder->restart();
    }
    words[2] = uint32_t(decoder ? CODEC_OK : CODEC_BAD_HANDLE);
}

std::atomic<uint32_t> last_context = 0;

// Result: a context, which names the calling thread's own work area
void get_context(uint32_t* words) {
    words[0] = ++last_context;
}

void set_context(uint32_t*) {}

// Words: destination, source, context, flags; result
void scale_image(uint32_t* words) {
    thread_local frame_scaler scaler;
    const bool done = scaler.scale(view(*at<codec_image>(words[1])), view(*at<codec_image>(words[0])));
    words[4] = uint32_t(done ? CODEC_OK : CODEC_FAILED);
}

// Words: buffer, size; result, 0
void read_log(uint32_t* words) {
    const std::string text = codec_take_log();
    const size_t size = std::min<size_t>(text.size(), words[1] - 1);
    std::memcpy(at<char>(words[0]), text.data(), size);
    at<char>(words[0])[size] = 0;
    words[2] = text.empty() ? 1 : 0;
}

void get_version(uint32_t* words) {
    words[0] = CODEC_INTERFACE_VERSION;
}

constexpr codec_function visual[] = {
    {0, 1, get_context},    {1, 1, set_context},    {2, 7, decoder_open},
    {3, 6, decoder_decode}, {4, 3, decoder_close},  {5, 3, decoder_select},
    {6, 4, encoder_open},   {7, 4, encoder_encode}, {8, 3, encoder_close},
};
constexpr codec_function scale[] = {{1, 5, scale_image}};
constexpr codec_function log_text[] = {{0, 4, read_log}};
constexpr codec_function tools[] = {{1, 1, get_version}};

} // namespace

std::span<const codec_function> codec_module_functions(int module) {
    switch (module) {
    case MODULE_VISUAL:
        return visual;
    case MODULE_SCALE:
        return scale;
    case MODULE_LOG:
        return log_text;
    case MODULE_TOOLS:
        return tools;
    default:
        return {};
    }
}
