#include "display/sources.h"

#include "video/cameras.h"
#include "video/capture.h"

#include <atomic>
#include <utility>

namespace {

constexpr int FAULT_DELAY = 1000;

// An input of this unit: every frame as it comes, without compressing it first
class input_source : public picture_source {
  public:
    input_source(camera_number camera, const camera_segments& segments)
        : picture_source(segments), feed(std::make_shared<frames>(*this, camera)) {
        feed->ask();
    }

    ~input_source() override { feed->end(); }

  private:
    class frames : public capture_client, public std::enable_shared_from_this<frames> {
      public:
        frames(input_source& shown, camera_number camera) : source(&shown), camera(camera) {}

        void ask() { cgrab_request(camera.number(), shared_from_this()); }

        void end() {
            std::unique_lock guard(lock);
            source = nullptr;
            guard.unlock();
            cgrab_cancel(camera.number(), this);
        }

      private:
        void frame_captured(captured frame) override {
            std::lock_guard guard(lock);
            if (!source) {
                return;
            }
            const bool had_signal = std::exchange(has_signal, frame != nullptr);
            if (frame) {
                source->show(camera.number(), describe(std::move(frame)));
            } else if (had_signal) {
                source->tell("camfail.jpg", FAULT_DELAY);
            }
            ask();
        }

        shown_picture describe(captured frame) {
            auto picture = std::make_shared<monitor_picture>();
            picture->frame = frame->view;
            picture->owner = std::move(frame);
            picture->header.cam = camera.number();
            picture->pixel = 1;
            pic_header_fill_now(&picture->header, 0);
            return picture;
        }

        std::mutex lock;
        input_source* source;
        const camera_number camera;
        bool has_signal = true;
    };

    const std::shared_ptr<frames> feed;
};

} // namespace

std::unique_ptr<picture_source> make_live_source(camera_number camera, const camera_segments& segments) {
    return std::make_unique<input_source>(camera, segments);
}
