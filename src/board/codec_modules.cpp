/*
 * Serves calls by tables: codec_module_functions hands out a module's table, and its handlers get
 * an array of words that holds their arguments and takes their result. Addresses among the words
 * become pointers through at(), so structures and pictures are read and written right where they
 * lie. An encoder stays in the session table from encoder_open to encoder_close, while the scaler
 * belongs to the calling thread.
 */
#include "board/codec_work.h"

#include "board/codec.h"
#include "board/codec_encoder.h"
#include "board/frame.h"
#include "board/memory.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>

extern "C" {
#include <libswscale/swscale.h>
}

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
        // Handles count up from 1, so a closed one isn't given out again by the next open.
        sessions[++last] = std::move(session);
        return last;
    }
    // The copied pointer keeps the session alive: encoder_encode works with it outside the lock,
    // even if encoder_close removes the entry meanwhile.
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

// Never destroyed, so a call still running while the process exits finds the table whole.
session_table<picture_encoder>& encoders = *new session_table<picture_encoder>;

std::shared_ptr<picture_encoder> make_encoder(const codec_encoder_settings& settings) {
    if (settings.compression == CODEC_JPEG) {
        return make_jpeg_encoder(settings);
    }
    return make_video_encoder(settings);
}

// Words: context, settings; result
void encoder_open(uint32_t* words) {
    auto* settings = at<codec_encoder_settings>(words[1]);
    // The handle goes back inside the caller's settings, as the words carry only the result.
    settings->session = encoders.add(make_encoder(*settings));
    words[3] = CODEC_OK;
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

std::atomic<uint32_t> last_context = 0;

// Result: a context, which names the calling thread's own work area
void get_context(uint32_t* words) {
    // Only a counter, atomic so that threads calling at once get different numbers. The other
    // handlers here don't read their context word.
    words[0] = ++last_context;
}

void set_context(uint32_t*) {}

struct scaler_deleter {
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};

// Words: destination, source, context, flags; result
void scale_image(uint32_t* words) {
    const frame_view to = view(*at<codec_image>(words[0])), from = view(*at<codec_image>(words[1]));
    thread_local std::unique_ptr<SwsContext, scaler_deleter> scaler;
    // While the sizes stay the same, sws_getCachedContext returns the context it was given;
    // otherwise it frees that one and makes another. It must be released first, or reset() would
    // free a context that is already gone or has just been returned.
    scaler.reset(sws_getCachedContext(scaler.release(), from.width, from.height, AV_PIX_FMT_YUV420P, to.width,
                                      to.height, AV_PIX_FMT_YUV420P, SWS_AREA, nullptr, nullptr, nullptr));
    if (!scaler) {
        words[4] = uint32_t(CODEC_FAILED);
        return;
    }
    // sws_scale takes arrays of four planes; YUV420P has three, so the last stays null.
    const uint8_t* sources[4] = {};
    uint8_t* targets[4] = {};
    int source_pitches[4] = {}, target_pitches[4] = {};
    for (int index = 0; index < 3; ++index) {
        sources[index] = from.plane(index).data;
        source_pitches[index] = from.plane(index).pitch;
        targets[index] = to.plane(index).data;
        target_pitches[index] = to.plane(index).pitch;
    }
    sws_scale(scaler.get(), sources, source_pitches, 0, from.height, targets, target_pitches);
    frame_pad(to);
    words[4] = CODEC_OK;
}

// Words: buffer, size; result, 0
void read_log(uint32_t* words) {
    const std::string text = codec_take_log();
    // Leaves a byte for the closing zero: a buffer of 16 gets at most 15 characters.
    const size_t size = std::min<size_t>(text.size(), words[1] - 1);
    std::memcpy(at<char>(words[0]), text.data(), size);
    at<char>(words[0])[size] = 0;
    words[2] = text.empty() ? 1 : 0;
}

void get_version(uint32_t* words) {
    words[0] = CODEC_INTERFACE_VERSION;
}

// The second number covers the highest word a handler touches: encoder_open writes words[3] and
// has 4.
constexpr codec_function visual[] = {
    {0, 1, get_context},    {1, 1, set_context},   {6, 4, encoder_open},
    {7, 4, encoder_encode}, {8, 3, encoder_close},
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
    // An unknown module gets an empty table, so the caller finds no function in it.
    default:
        return {};
    }
}
