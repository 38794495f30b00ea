#include "alarms/vmdalarms.h"
#include "display/decoding.h"
#include "display/sources.h"

#include "os/thread.h"
#include "pictures/imgrequest.h"
#include "pictures/pictext.h"
#include "pictures/profiles.h"
#include "pictures/seqcam.h"
#include "video/cameras.h"
#include "video/capture.h"

#include <bit>
#include <mutex>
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

        void ask() { cgrab_request(camera, shared_from_this()); }

        void end() {
            std::unique_lock guard(lock);
            source = nullptr;
            guard.unlock();
            cgrab_cancel(camera, this);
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
            picture->in_alarm = cameras_in_alarm().has(camera);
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

// A camera elsewhere, whose pictures are distributed as they come
class distributed_source : public picture_source {
  public:
    distributed_source(const source_request& request, camera_number camera)
        : picture_source(request.segments), camera(camera),
          stream(
              seqcam_init({.cameras = mask64::only(camera.number()), .profile = profile_of(request.url)})) {
        thread.start("VO_camera" + std::to_string(camera.number()), [this] { run(); });
    }

    ~distributed_source() override {
        if (stream) {
            seqcam_set_event(stream, STOP);
        }
        thread.join();
        if (stream) {
            seqcam_destroy(stream);
        }
    }

  private:
    static constexpr uint32_t STOP = 0x100;
    static constexpr int LONG = 1000; // ticks

    // In the codec that the camera's profile for video has, unless the address asks for another
    static int profile_of(const std::string& url) {
        const size_t at = url.find("res=");
        const std::string size = at == url.npos ? "HI" : url.substr(at + 4, url.find('&', at) - at - 4);
        const bool video = url.find("format=") == url.npos || url.find("format=mp4") != url.npos;
        const int profile = get_trans_profile_number(size, video);
        return profile >= 0 ? profile : get_trans_profile_number("HI", video);
    }

    void run() {
        bool has_picture = true;
        for (uint32_t events = 0; stream && !(events & STOP);) {
            seqcam_wait_event(stream, SEQCAM_PICTURE | STOP, &events, LONG);
            for (IMG_STRUCT* img = nullptr; !(events & STOP) && seqcam_read(stream, &img) == 0;) {
                const bool has_data = img->pic->size > 2;
                if (has_data) {
                    show_image(*img);
                } else if (has_picture) {
                    tell("camfail.jpg", FAULT_DELAY);
                }
                has_picture = has_data;
                imgrequest_release_image_structure(img);
            }
        }
    }

    void show_image(const IMG_STRUCT& img) {
        if (const auto picture =
                decoding.decode(*img.pic, pic_header_text(img.pic), {img.data(), img.size()})) {
            picture->in_alarm = picture->in_alarm || cameras_in_alarm().has(camera);
            picture->lens = camera_full_picture(camera).lens;
            show(camera.number(), picture);
        }
    }

    const camera_number camera;
    seqcam* const stream;
    camera_decoding decoding;
    joined_thread thread;
};

class unused_source : public picture_source {
  public:
    explicit unused_source(const source_request& request) : picture_source(request.segments) {
        tell("notconn.jpg", 0);
    }
};

} // namespace

std::unique_ptr<picture_source> make_live_source(const source_request& request) {
    const camera_number camera(std::countr_zero(request.cameras) + 1);
    if (request.mode == CAMERA_UNUSED) {
        return std::make_unique<unused_source>(request);
    }
    if (is_local_camera(camera)) {
        return std::make_unique<input_source>(camera, request.segments);
    }
    return std::make_unique<distributed_source>(request, camera);
}
