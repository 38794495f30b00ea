#include "video/encoder.h"

#include "base/pace.h"
#include "board/media/camera.h"
#include "board/media/codec.h"
#include "board/memory.h"
#include "os/log.h"
#include "os/thread.h"
#include "video/capture.h"
#include "video/dsp.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr uint32_t REFERENCE_AREA = 704 * 576; // the sizes and rates of the settings are meant for it
constexpr uint32_t FIRST_FACTOR = 25;
constexpr uint32_t BEST_FACTOR = 8; // finer tables cost much and show nothing
constexpr uint32_t LEAST_TARGET = 500;

// Frames of one session wait for a machine that will catch up. Where it hasn't for a while, more of them
// would only make the pictures older.
constexpr size_t MOST_WAITING = 8;
constexpr size_t LEAST_WAITING = 2;
constexpr int WHILE = 25; // frames

std::mutex ready_lock;
std::condition_variable ready_changed;
std::deque<std::shared_ptr<encoder_session>>& ready = *new std::deque<std::shared_ptr<encoder_session>>;

uint32_t by_area(uint64_t value, int width, int height) {
    return uint32_t(value * width * height / REFERENCE_AREA);
}

// What the calls of a session point to, in memory that the codec processor reaches
struct session_memory {
    codec_encoder_settings settings;
    codec_image scaled;
    codec_picture picture;
};

} // namespace

class encoder_session : public capture_client, public std::enable_shared_from_this<encoder_session> {
  public:
    encoder_session(const encoder_settings& wanted, encoder_sink receiver)
        : settings(wanted), sink(std::move(receiver)) {}

    bool start() { return cgrab_request(settings.camera, shared_from_this()) == 0; }

    void restart() {
        std::lock_guard guard(lock);
        wants_key = true;
    }

    void stop() {
        cgrab_cancel(settings.camera, this);
        std::unique_lock guard(lock);
        stopped = true;
        waiting.clear();
        sink_left.wait(guard, [this] { return !in_sink; });
        const bool idle = !std::exchange(queued, true);
        guard.unlock();
        if (idle) {
            queue_run();
        }
    }

    void frame_captured(captured frame) override {
        bool idle = false;
        if (frame && !is_due(*frame)) {
            cgrab_request(settings.camera, shared_from_this());
            return;
        }
        {
            std::lock_guard guard(lock);
            if (stopped) {
                return;
            }
            adapt_room();
            while (waiting.size() >= room) {
                waiting.pop_front();
                ++lost;
                overflows = true;
            }
            waiting.push_back(std::move(frame));
            idle = !std::exchange(queued, true);
        }
        cgrab_request(settings.camera, shared_from_this());
        if (idle) {
            queue_run();
        }
    }

    // One frame, on a compressing thread. No other one runs this session meanwhile.
    void run() {
        captured frame;
        bool any = false;
        {
            std::lock_guard guard(lock);
            if (!waiting.empty()) {
                frame = std::move(waiting.front());
                waiting.pop_front();
                any = true;
            }
        }
        if (any) {
            serve(frame);
        } else {
            close_codec(); // it was stopped
        }
        {
            std::lock_guard guard(lock);
            queued = !waiting.empty() || (stopped && any);
            if (!queued) {
                return;
            }
        }
        queue_run();
    }

  private:
    void queue_run() {
        {
            std::lock_guard guard(ready_lock);
            ready.push_back(shared_from_this());
        }
        ready_changed.notify_one();
    }

    // Called with the lock for each frame that comes.
    void adapt_room() {
        drained |= waiting.empty();
        if (++arrived < WHILE) {
            return;
        }
        room = overflows && !drained ? LEAST_WAITING : std::min(room + 1, MOST_WAITING);
        arrived = 0;
        overflows = drained = false;
    }

    void serve(const captured& frame) {
        encoded_picture picture;
        picture.status = CODEC_NO_PICTURE;
        if (frame) {
            compress(frame, picture);
        }
        deliver(picture);
    }

    // A camera that isn't faster than the wanted rate gives every picture, whatever its rhythm.
    bool is_due(const captured_frame& frame) {
        const int frame_rate = camera_get_status(settings.camera).frame_rate;
        return settings.interval_ms * uint32_t(frame_rate) <= 1000 ||
               rate.take(frame.tick, settings.interval_ms);
    }

    void deliver(const encoded_picture& picture) {
        {
            std::lock_guard guard(lock);
            if (stopped) {
                return;
            }
            in_sink = true;
        }
        const bool taken = sink(picture);
        std::lock_guard guard(lock);
        wants_key |= !taken || picture.status != CODEC_OK;
        in_sink = false;
        sink_left.notify_all();
    }

    void compress(const captured& frame, encoded_picture& picture) {
        picture.frame_width = frame->view.width;
        picture.frame_height = frame->view.height;
        picture.clock = frame->clock;
        count += 1 + lost.exchange(0);
        picture.count = count;
        picture.status = CODEC_FAILED;
        if (calls.any()) {
            return; // an answer is long overdue
        }
        const int unit = settings.compression == CODEC_MPEG4 ? 32 : 2;
        picture.width = std::max((frame->view.width / settings.divisor) & -unit, unit);
        picture.height = std::max((frame->view.height / settings.divisor) & ~1, 2);
        if (!open_codec(picture)) {
            return;
        }
        const codec_image* image = frame->image;
        if (picture.width != frame->view.width || picture.height != frame->view.height) {
            image = scale(frame, picture);
            if (!image) {
                return;
            }
        }
        const bool wants_key = take_key_wish();
        memory->picture = {memory_address(output.get()), settings.max_size, 0, choose_factor(),
                           uint32_t(begins_group(frame->clock) || wants_key)};
        picture.status = visualEncoderEncode(handle, image, &memory->picture, call_owner(frame));
        if (calls.any()) {
            picture.status = CODEC_FAILED;
            return;
        }
        picture.data = output.get();
        picture.size = memory->picture.size;
        picture.key = memory->picture.key != 0;
        picture.factor = memory->picture.factor;
        if (settings.compression == CODEC_JPEG) {
            const uint32_t target = by_area(settings.target_size, picture.width, picture.height);
            adapt_factor(picture, std::clamp(target, LEAST_TARGET, settings.max_size / 4 * 3));
        }
    }

    std::shared_ptr<const void> call_owner(const captured& frame) {
        return calls.keep(frame, memory, output, scaled);
    }

    bool open_codec(const encoded_picture& picture) {
        if (handle != 0 && opened.width == uint32_t(picture.width) &&
            opened.height == uint32_t(picture.height)) {
            return true;
        }
        close_codec();
        auto place = codec_buffer(sizeof(session_memory));
        output = codec_buffer(settings.max_size);
        if (!place || !output) {
            return false;
        }
        memory = std::shared_ptr<session_memory>(place, new (place.get()) session_memory{});
        uint32_t frame_rate = uint32_t(camera_get_status(settings.camera).frame_rate);
        if (settings.interval_ms > 0) {
            frame_rate = std::clamp(1000 / settings.interval_ms, 1u, frame_rate);
        }
        group_seconds = std::max(settings.key_interval / frame_rate, 1u);
        const bool aligned = settings.key_interval >= frame_rate;
        memory->settings = {settings.compression,
                            uint32_t(picture.width),
                            uint32_t(picture.height),
                            frame_rate,
                            std::max(by_area(settings.bit_rate, picture.width, picture.height), 64000u),
                            settings.key_interval * (aligned ? 2 : 1), // see begins_group()
                            settings.max_size,
                            0};
        if (visualEncoderOpen(context(), &memory->settings, memory) != CODEC_OK) {
            return false;
        }
        opened = memory->settings;
        handle = opened.session;
        return true;
    }

    void close_codec() {
        if (handle != 0) {
            visualEncoderClose(handle, context());
            handle = 0;
        }
    }

    static uint32_t context() {
        thread_local const uint32_t own = visualGetContext();
        return own;
    }

    const codec_image* scale(const captured& frame, const encoded_picture& picture) {
        const frame_view size{nullptr, picture.width, picture.height};
        if (scaled_size != size.size()) {
            scaled = codec_buffer(size.size());
            scaled_size = scaled ? size.size() : 0;
        }
        if (!scaled) {
            return nullptr;
        }
        memory->scaled = {uint32_t(size.width), uint32_t(size.height), memory_address(scaled.get())};
        const int status = scaleImage(&memory->scaled, frame->image, context(), 0, call_owner(frame));
        return status == CODEC_OK && !calls.any() ? &memory->scaled : nullptr;
    }

    uint32_t choose_factor() const { return settings.factor ? settings.factor : factor; }

    bool take_key_wish() {
        std::lock_guard guard(lock);
        return std::exchange(wants_key, false);
    }

    // Key pictures are those nearest to whole seconds, which is what people ask recordings for: these are
    // shown without decoding others before them.
    bool begins_group(int64_t clock) {
        const int64_t half_a_picture = 500 / opened.frame_rate;
        const int64_t current = (clock + half_a_picture) / 1000 / group_seconds;
        return std::exchange(group, current) != current;
    }

    // The size grows roughly with the inverse of the factor. Small steps, so that nobody sees them.
    void adapt_factor(const encoded_picture& picture, uint32_t target) {
        if (picture.status == CODEC_OVERSIZE) {
            factor = std::min(factor * 2, 255u);
        } else if (picture.size > target + target / 10) {
            factor = std::min(factor + 1 + factor * std::min<uint32_t>(picture.size / target, 4) / 16, 255u);
        } else if (picture.size < target - target / 10 && factor > BEST_FACTOR) {
            --factor;
        }
    }

    std::mutex lock;
    std::condition_variable sink_left;
    const encoder_settings settings;
    const encoder_sink sink;
    std::deque<captured> waiting;
    size_t room = MOST_WAITING;
    int arrived = 0;        // frames since the room was chosen
    bool overflows = false; // since then: some were lost,
    bool drained = false;   // and there was none left
    bool in_sink = false;
    bool queued = false;
    bool stopped = false;
    bool wants_key = true;
    std::atomic<uint32_t> lost = 0; // frames since the last picture

    pace rate; // of the thread that brings the frames

    // Of the thread that runs the session
    uint32_t count = 0;
    uint32_t factor = FIRST_FACTOR;
    uint32_t group_seconds = 1; // from one key picture to the next
    int64_t group = -1;
    uint32_t handle = 0;
    size_t scaled_size = 0;
    codec_encoder_settings opened{};
    std::shared_ptr<session_memory> memory;
    std::shared_ptr<uint8_t> output;
    std::shared_ptr<uint8_t> scaled;
    codec_calls calls;
};

namespace {

void compress_thread() {
    for (;;) {
        std::shared_ptr<encoder_session> session;
        {
            std::unique_lock guard(ready_lock);
            ready_changed.wait(guard, [] { return !ready.empty(); });
            session = std::move(ready.front());
            ready.pop_front();
        }
        session->run();
    }
}

} // namespace

void encoders_init() {
    for (int worker = 0; worker < codec_workers(); ++worker) {
        zqthread_create("Compress", compress_thread, 8);
    }
}

std::shared_ptr<encoder_session> encoder_start(const encoder_settings& settings, encoder_sink sink) {
    auto session = std::make_shared<encoder_session>(settings, std::move(sink));
    return session->start() ? session : nullptr;
}

void encoder_restart(encoder_session& session) {
    session.restart();
}

void encoder_stop(const std::shared_ptr<encoder_session>& session) {
    session->stop();
}
