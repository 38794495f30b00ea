// Sources that send packets or the parts of a push: other units, live or recorded, and this unit's own
// recordings.

#include "display/decoding.h"
#include "display/monitorrecorder.h"
#include "display/sources.h"

#include "base/text.h"
#include "hub/tool.h"
#include "net/url.h"
#include "os/clock.h"
#include "os/task.h"
#include "os/thread.h"
#include "pictures/packets.h"
#include "video/cameras.h"
#include "websrv/replaystream.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

notice<const void*, const received_item&, const shown_moment*> monitor_sound("monitor sound");

namespace {

constexpr uint32_t LOOPBACK = 0x7F000001;
constexpr int STATUS_DELAY = 2000;
constexpr soon_task::duration FIRST_PAUSE = 1s, LONGEST_PAUSE = 16s;

class received_source : public picture_source {
  public:
    received_source(const source_request& request) : picture_source(request.segments), asked(request) {}

  protected:
    void start(const std::string& name) {
        thread.start(name, [this] { run(); });
    }
    void end() { // of each that is one of these, before what it reads from goes
        {
            std::lock_guard guard(lock);
            stopped = true;
            changed.notify_all();
            interrupt();
        }
        thread.join();
    }

    virtual const char* read() = 0; // returns the status picture that tells why it ended
    virtual void interrupt() = 0;   // ends read(), from another thread

    bool is_stopped() const { return stopped; }
    bool is_single() const {
        return asked.url.find("fields=1") != asked.url.npos ||
               asked.url.find("control=stop") != asked.url.npos;
    }
    void announce(const char* status) {
        if (!is_single()) {
            tell(status, STATUS_DELAY);
        }
    }

    // What is asked for at the host, with the cameras
    std::string question() const {
        std::string text = asked.url.substr(asked.url.find('/') + 1);
        if (asked.cameras != 0) {
            char mask[16];
            std::snprintf(mask, sizeof mask, "seq=%x", unsigned(asked.cameras));
            text += (text.ends_with('&') || text.ends_with('?') ? "" : "&") + std::string(mask);
        }
        return text;
    }

    void take(received_item& item) {
        if (item.type == PACKET_ADPCM || item.type == PACKET_PCM || item.type == PACKET_SOUND) {
            hear(item);
        }
        if (item.data.size() <= 2 || (item.type == PACKET_JPEG && !describe_jpeg(item)) ||
            item.type != PACKET_PICTURE) {
            return;
        }
        pic_struct& header = item.header;
        if (header.cam == 0) { // nobody told it: it is the one that was asked for
            header.cam = asked.cameras != 0 ? std::countr_zero(asked.cameras) + 1 : 1;
        }
        if (header.cam < 1 || header.cam > MAX_CAMERAS ||
            (asked.cameras != 0 && !mask64(asked.cameras, 0).has(header.cam))) {
            return;
        }
        if (asked.type == SOURCE_REMOTE_LIVE) {
            record_monitor(0, item);
        }
        if (const std::shared_ptr<monitor_picture> picture =
                cameras[size_t(header.cam - 1)].decode(header, item.text, item.data)) {
            any = true;
            picture->pixel = is_from_input(header) ? 1 : 0;
            show(header.cam, picture);
            moment = {int64_t(header.session_time) * 1000 + header.ms % 1000, os_clock::now()};
            for (const received_item& sound : std::exchange(early, {})) {
                hear(sound);
            }
        }
    }

    const source_request asked;

  private:
    // What comes before the first picture of a recording waits for it.
    void hear(const received_item& sound) {
        constexpr size_t MOST_EARLY = 8;
        const bool is_live = asked.type == SOURCE_REMOTE_LIVE;
        if (is_live || moment) {
            monitor_sound.tell(this, sound, is_live ? nullptr : &*moment);
        } else if (early.size() < MOST_EARLY) {
            early.push_back(sound);
        }
    }

    // A camera of this unit has square pixels, as when it is seen live, unless the recording has fewer lines.
    bool is_from_input(const pic_struct& header) const {
        return asked.type == SOURCE_LOCAL_REPLAY && is_local_camera(camera_number(header.cam)) &&
               header.width < 2 * header.height && header.width >= header.height;
    }

    void run() {
        growing_pause pause(FIRST_PAUSE, LONGEST_PAUSE);
        while (!stopped) {
            any = false;
            const char* status = read();
            std::unique_lock guard(lock);
            if (stopped) {
                return;
            }
            if (any && is_single()) { // it stays
                changed.wait(guard, [this] { return stopped.load(); });
                return;
            }
            guard.unlock();
            tell(status, STATUS_DELAY);
            for (camera_decoding& camera : cameras) {
                camera = {};
            }
            moment.reset();
            early.clear();
            guard.lock();
            if (any) {
                pause.reset();
            }
            os_wait_for(changed, guard, pause.after_failure(), [this] { return stopped.load(); });
        }
    }

    joined_thread thread;
    std::mutex lock;
    std::condition_variable changed;
    std::atomic<bool> stopped = false;
    bool any = false; // picture since the connection began
    std::array<camera_decoding, MAX_CAMERAS> cameras;
    std::optional<shown_moment> moment;
    std::vector<received_item> early;
};

class unit_source : public received_source {
  public:
    explicit unit_source(const source_request& request) : received_source(request) {
        start("VO_" + request.url.substr(0, request.url.find('/')));
    }
    ~unit_source() override {
        end();
        close_url(url);
    }

  private:
    void interrupt() override { url_ioctl(url, URL_ABORT); }

    const char* read() override {
        const size_t slash = asked.url.find('/');
        announce("connecting.jpg");
        url = url < 0 ? url_new() : url.load(); // there may have been none left
        if (open_url(url, asked.url.substr(0, slash), question(), URL_TIMEOUT_MS, asked.user) != 0) {
            return "failedcon.jpg";
        }
        announce("connected.jpg");
        received_answer answer(url);
        if (!answer.read_head()) {
            return "lostcon.jpg";
        }
        if (answer.type() != "image/jpeg") {
            answer.expect_packets();
        }
        for (received_item item; !is_stopped() && answer.read_next(item);) {
            take(item);
            if (answer.is_single()) {
                return "slaveclosed.jpg";
            }
        }
        return url_ioctl(url, URL_HAS_PEER) == 1 ? "lostcon.jpg" : "slaveclosed.jpg";
    }

    std::atomic<int> url = url_new();
};

class recordings_source : public received_source {
  public:
    explicit recordings_source(const source_request& request) : received_source(request) {
        start("VO_recordings");
    }
    ~recordings_source() override { end(); }

  private:
    void interrupt() override {
        std::lock_guard guard(device_lock);
        if (device) {
            device->closing();
        }
    }

    const char* read() override {
        const std::string text = question();
        const std::string arguments = text.substr(std::min(text.find('?') + 1, text.size()));
        std::unique_lock guard(device_lock);
        device = is_stopped() ? nullptr : tool_open_device(("replay_pic/" + arguments).c_str(), 0);
        tool_device* const opened = device.get();
        guard.unlock();
        if (!opened) {
            return "failedcon.jpg";
        }
        const web_values question(replay_asked, str_split(arguments, "&"));
        replay_tell_user_log(replay_question(question), {.address = LOOPBACK});
        announce("noimage.jpg");
        const auto read_exactly = [opened](void* buffer, size_t size) {
            for (size_t done = 0; done < size;) {
                const ssize_t got = opened->read(static_cast<uint8_t*>(buffer) + done, size - done);
                if (got <= 0) {
                    return false;
                }
                done += size_t(got);
            }
            return true;
        };
        for (received_item item; !is_stopped() && read_packet(read_exactly, item);) {
            take(item);
        }
        guard.lock();
        std::unique_ptr<tool_device> ended = std::move(device);
        guard.unlock();
        return "slaveclosed.jpg";
    }

    std::mutex device_lock;
    std::unique_ptr<tool_device> device;
};

} // namespace

std::unique_ptr<picture_source> make_unit_source(const source_request& request) {
    return std::make_unique<unit_source>(request);
}

std::unique_ptr<picture_source> make_recordings_source(const source_request& request) {
    return std::make_unique<recordings_source>(request);
}
