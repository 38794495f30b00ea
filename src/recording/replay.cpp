#include "recording/replay.h"

#include "pictures/pictext.h"
#include "video/cameras.h"

#include <memory>
#include <utility>

namespace {

bool is_alone(replay_kind kind) {
    return kind == replay_kind::alone || kind == replay_kind::alone_as_stored;
}

} // namespace

replay_reader::replay_reader(mask64 cameras, domain_selector domain, replay_kind kind, int halvings,
                             int threads)
    : cameras(cameras), domain(domain), kind(kind) {
    for (int camera = 0; camera <= MAX_CAMERAS; ++camera) {
        videos.push_back({{domain, halvings}});
    }
    if (threads > 0) {
        crew.emplace(threads);
    }
}

void replay_reader::work_on(int camera, std::function<void()> work) {
    if (crew) {
        crew->run(camera, std::move(work));
    } else {
        work();
    }
}

bool replay_reader::find(int64_t clock, int camera) {
    for (const int each : cameras) {
        leave(each);
    }
    domain_selector where = domain;
    const int ms = is_alone(kind) ? int(clock % 1000) : -1;
    fresh = fs_find_pic(control.get(), int32_t(clock / 1000), ms, camera, &where) > 0;
    return fresh;
}

bool replay_reader::find_text(const std::string& text, int32_t from, int32_t to) {
    fresh = fs_find_alarm_pic(control.get(), from, to, cameras, text, domain) > 0;
    fresh = fresh && step(0); // for its time: the next step gives it again
    return fresh;
}

bool replay_reader::step(int direction) {
    if (!is_alone(kind)) {
        want_every_picture(control.get(), cameras);
    }
    read_step wanted;
    wanted.cameras = cameras;
    if (std::exchange(fresh, false)) {
        wanted.direction = 0;
        if (step_read_index(control.get(), wanted, at) == 0 && cameras.has(at.camera)) {
            return true;
        }
    }
    wanted.direction = direction;
    return step_read_index(control.get(), wanted, at) == 0;
}

bool replay_reader::load(loaded_picture& stored) {
    if (at.camera < 1 || at.camera > MAX_CAMERAS || !stored.load(control.get(), at)) {
        leave(at.camera);
        return false;
    }
    videos[size_t(at.camera)].goes_on = !stored.is_jpeg();
    return true;
}

bool replay_reader::make(const loaded_picture& stored, replayed_picture& picture) {
    const bool converts = kind == replay_kind::every || kind == replay_kind::alone;
    if (!converts || stored.is_jpeg()) {
        picture.header = *stored.pic;
        const auto data = stored.data();
        picture.data.assign(data.begin(), data.end());
    } else if (!videos[size_t(stored.at.camera)].conversion.convert(stored, picture)) {
        return false;
    }
    picture.text = pic_header_text(stored.pic);
    return true;
}

bool replay_reader::read(replayed_picture& picture) {
    return load(latest) && make(latest, picture);
}

std::future<std::optional<replayed_picture>> replay_reader::begin_reading() {
    const auto result = std::make_shared<std::promise<std::optional<replayed_picture>>>();
    const auto stored = std::make_shared<loaded_picture>();
    if (load(*stored)) {
        work_on(at.camera, [this, result, stored] {
            replayed_picture picture;
            result->set_value(make(*stored, picture) ? std::optional(std::move(picture)) : std::nullopt);
        });
    } else {
        result->set_value(std::nullopt);
    }
    return result->get_future();
}

void replay_reader::pass() {
    if (kind != replay_kind::every || at.camera < 1 || at.camera > MAX_CAMERAS ||
        !videos[size_t(at.camera)].goes_on) {
        return;
    }
    const auto stored = std::make_shared<loaded_picture>();
    if (load(*stored)) {
        video_conversion& conversion = videos[size_t(at.camera)].conversion;
        work_on(at.camera, [&conversion, stored] { conversion.pass(*stored); });
    }
}

void replay_reader::leave_out() {
    leave(at.camera);
}

// What comes next of this camera doesn't follow what came last.
void replay_reader::leave(int camera) {
    if (camera >= 1 && camera <= MAX_CAMERAS && std::exchange(videos[size_t(camera)].goes_on, false)) {
        video_conversion& conversion = videos[size_t(camera)].conversion;
        work_on(camera, [&conversion] { conversion.leave(); });
    }
}
