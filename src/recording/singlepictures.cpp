#include "recording/singlepictures.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "net/pathserver.h"
#include "os/log.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"
#include "pictures/seqcam.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "video/cameras.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

struct single_picture {
    int camera;
    std::string type;
    std::string text;
};

class picture_task {
  public:
    void start(bool (*adds)(IMG_STRUCT*)) {
        add = adds;
        thread.start("async record", [this] { run(); });
    }

    void stop() {
        {
            std::lock_guard guard(lock);
            stopped = true;
            changed.notify_all();
        }
        thread.join();
    }

    void ask(single_picture picture) {
        std::lock_guard guard(lock);
        if (wanted.size() < MOST_WAITING) {
            wanted.push_back(std::move(picture));
            changed.notify_all();
        }
    }

  private:
    static constexpr size_t MOST_WAITING = 100;

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return stopped || !wanted.empty(); });
            if (stopped) {
                return;
            }
            const single_picture next = std::move(wanted.front());
            wanted.pop_front();
            guard.unlock();
            record(next);
            guard.lock();
        }
    }

    void record(const single_picture& wanted);
    void record_marked(IMG_STRUCT* img, const std::string& text);

    bool (*add)(IMG_STRUCT*) = nullptr;
    joined_thread thread;
    std::mutex lock;
    std::condition_variable changed;
    std::deque<single_picture> wanted;
    bool stopped = false;
};

picture_task& single_pictures = *new picture_task;

int profile_of(const single_picture& wanted) {
    if (equal_without_case(wanted.type, "REC")) {
        return int(STREAM_RECORD) + RECORD_NORMAL;
    }
    const int profile = get_trans_profile_number(wanted.type, false);
    return profile >= 0 ? profile : int(STREAM_MED);
}

// Marked on a copy of the header, since others look at the same picture.
void picture_task::record_marked(IMG_STRUCT* img, const std::string& text) {
    IMG_STRUCT* marked = copy_image_header(img);
    if (!marked) {
        return;
    }
    marked->pic->flags |= RECORDED_ASYNC;
    set_field(marked->pic->alarm_text, text);
    imgrequest_hold_image_structure(marked);
    add(marked);
    imgrequest_release_image_structure(marked);
}

void picture_task::record(const single_picture& wanted) {
    if (!safe_get_live_cam_mask().has(wanted.camera)) {
        log_printf(LOG_DEBUG, "RECORD: Async request on non-enabled camera %d\n", wanted.camera);
        return;
    }
    if (IMG_STRUCT* img = seqcam_take_one(wanted.camera, profile_of(wanted))) {
        if (img->pic->size > 2) {
            record_marked(img, wanted.text);
        }
        imgrequest_release_image_structure(img);
    }
}

constexpr web_argument async_arguments[] = {{"cam", "1"}, {"res", "med"}, {"text"}, {"seq"}};

int async_record_page(web_answer& to, const web_query<async_arguments>& ask) {
    const mask64 cameras = ask.mask("seq");
    const int camera = cameras.empty() ? int(ask.number("cam")) : *cameras.begin();
    if (!to.client().live_cameras.has(camera)) {
        return 403;
    }
    async_record(camera, ask["res"], ask["text"]);
    database_write(ask["text"], camera);
    return to.html(strprintf("<html>\n<body>\n<form>\n<input type=\"text\" size=\"50\" name=\"async\" "
                             "value=\"%d %s\" >\n</form>\n</body>\n</html>\n",
                             timerfn_seconds(), html_encode(ask["text"]).c_str()));
}

} // namespace

void single_pictures_init() {
    web_cgi_register("async_record.cgi", async_record_page);
    packet_matched.listen([](int camera, const std::string& text) { async_record(camera, "REC", text); });
}

void single_pictures_start(bool (*add)(IMG_STRUCT*)) {
    single_pictures.start(add);
}

void single_pictures_stop() {
    single_pictures.stop();
}

void async_record(int camera, const std::string& type, const std::string& text) {
    single_pictures.ask({camera, type, text.substr(0, sizeof(pic_struct::alarm_text) - 1)});
}
