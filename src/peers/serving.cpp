#include "peers/serving.h"

#include "alarms/vmdalarms.h"
#include "os/clock.h"
#include "peers/blocks.h"
#include "pictures/audiochannels.h"
#include "pictures/cameraxml.h"
#include "pictures/imgrequest.h"
#include "pictures/pictext.h"
#include "pictures/profiles.h"
#include "pictures/sound.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <mutex>

namespace {

using namespace std::chrono_literals;

constexpr int PROFILES = 8;
// In a circle of units that show each other's cameras all this would come back, more each time.
constexpr auto FAILURE_PAUSE = 500ms; // of news that there is no picture, which are told once a second,
constexpr auto RESTART_PAUSE = 200ms; // and of requests for a key picture

template <class T> std::string_view bytes(const T& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}
template <class T> std::string_view bytes(const T&& record) = delete; // gone before it is read

// Takes over one usage of the picture. The camera is the one that the other unit shows it as.
std::shared_ptr<const push_message> make_block(IMG_STRUCT* img, data_message_type type, uint32_t stream,
                                               uint32_t camera) {
    const size_t length = sizeof(data_message) + img->total();
    const data_message message{DATA_MESSAGE_MAGIC, 1, type, DATA_DELIVER, stream};
    const block_head head = make_block_head(length);
    pic_struct header = *img->pic;
    header.cam = int32_t(camera);
    if (!stream_is_recorded(stream) && cameras_in_alarm().has(img->pic->camera())) {
        header.flags |= RECORDED_ALARM; // by which monitors know it
    }
    auto block = std::make_shared<push_message>();
    for (const std::string_view piece :
         {bytes(head), bytes(message), bytes(header), pic_header_text(img->pic)}) {
        block->header += piece;
    }
    block->pieces = {{reinterpret_cast<const char*>(img->data()), img->size()}, block_filling(length)};
    block->owner = {img, [](IMG_STRUCT* sent) { imgrequest_release_image_structure(sent); }};
    return block;
}

// What goes with a camera's pictures
std::shared_ptr<const push_message> make_result(data_message_type type, uint32_t camera,
                                                std::initializer_list<std::string_view> pieces) {
    pic_struct header = {};
    header.cam = int32_t(camera);
    for (const std::string_view piece : pieces) {
        header.size += int32_t(piece.size());
    }
    const size_t length = sizeof(data_message) + sizeof header + size_t(header.size);
    const data_message message{DATA_MESSAGE_MAGIC, 1, type, DATA_DELIVER, 0};
    const block_head head = make_block_head(length);
    auto block = std::make_shared<push_message>();
    for (const std::string_view piece : {bytes(head), bytes(message), bytes(header)}) {
        block->header += piece;
    }
    for (const std::string_view piece : pieces) {
        block->header += piece;
    }
    block->header += block_filling(length);
    return block;
}

// What is asked of this unit's own distribution for it
stream_request_record local_request(const stream_request_record& asked) {
    stream_request_record local = asked;
    local.server_camera = asked.source_camera;
    local.state = STREAM_OPEN;
    local.flags = 0;
    const int alike = profile_find_alike(local, PROFILES);
    const int own = int(std::min(asked.stream, uint32_t(PROFILES)));
    if (alike >= 0) {
        local.stream = uint32_t(alike);
    } else if (is_local_camera(camera_number(asked.source_camera))) {
        local.stream = STREAM_FOR_UNITS + uint32_t(own);
    } else { // what comes from elsewhere is passed on as it is
        local = profile_request(camera_number(asked.source_camera), std::min(own, PROFILES - 1));
    }
    return local;
}

class served_stream : public picture_reader {
  public:
    served_stream(const stream_request_record& asked, peer_line& line)
        : asked(asked), line(line), local(local_request(asked)), reader(imgrequest_attach(local, *this)) {}
    ~served_stream() override {
        if (reader) {
            imgrequest_detach(reader);
        }
    }
    bool is_current() const { return local.stream == local_request(asked).stream; }
    void restart() {
        const auto now = os_clock::now();
        if (reader && now - last_restart >= RESTART_PAUSE) {
            last_restart = now;
            imgrequest_restart_attachment(reader);
        }
    }

  private:
    // After a loss it begins again when it can go on for a while.
    bool has_room() override {
        return is_recorded() ? line.room() >= peer_line::MOST_KEPT / 2
                             : line.turns.has_room(line.load(), os_clock::now());
    }

    bool take(IMG_STRUCT* img) override {
        const size_t length = sizeof(data_message) + img->total();
        if (length > LONGEST_MESSAGE || is_repeated(*img->pic)) { // the other unit would hang up
            imgrequest_release_image_structure(img);
            return true;
        }
        if (length > line.room() || !(is_recorded() || has_turn(*img->pic))) {
            return false;
        }
        line.send(make_block(img, DATA_VIDEO, asked.stream, asked.server_camera), !is_recorded());
        return true;
    }

    // Recordings have the line first.
    bool is_recorded() const { return stream_is_recorded(asked.stream); }

    bool has_turn(const pic_struct& pic) {
        return line.turns.take({asked.source_camera, asked.stream}, vid_format_is_key(pic.vid_format),
                               line.load(), os_clock::now());
    }

    bool is_repeated(const pic_struct& pic) {
        const auto now = os_clock::now();
        const bool is_failure = pic.size <= 0, is_repeated = is_failure && now - last_failure < FAILURE_PAUSE;
        last_failure = is_failure && !is_repeated ? now : last_failure;
        return is_repeated;
    }

    const stream_request_record asked;
    peer_line& line;
    const stream_request_record local;
    os_clock::time_point last_failure = {}, last_restart = {};
    attachment* reader; // the last member: pictures may come at once
};

struct served {
    stream_request_record asked;
    std::unique_ptr<served_stream> stream; // while there is a line
};

struct transport_state {
    std::mutex lock;
    peer_line* line = nullptr;
    std::map<std::pair<uint32_t, uint32_t>, served> streams;            // by source camera and stream number
    std::map<std::pair<uint32_t, uint32_t>, sound_subscription> sounds; // by source and server camera
};
std::array<transport_state, 2>& transports = *new std::array<transport_state, 2>;

transport_state& state_of(peer_transport transport) {
    return transports[size_t(transport)];
}

// What is known of the camera, for one who may not have heard of the last change
void tell_document(const stream_request_record& asked, peer_line& line) {
    IMG_STRUCT* document = line.room() > 0 ? xml_config_picture(camera_number(asked.source_camera)) : nullptr;
    if (document) {
        line.send(make_block(document, DATA_XML, 0, asked.server_camera), true);
    }
}

void start(served& one, peer_line* line) {
    one.stream.reset(); // first, so that its encoding ends
    if (line) {
        one.stream = std::make_unique<served_stream>(one.asked, *line);
        tell_document(one.asked, *line);
    }
}

// A camera is heard once, however many of its streams are shown.
void follow_sounds(transport_state& state) {
    std::map<uint32_t, uint32_t> wanted;
    for (const auto& [key, one] : state.streams) {
        if (state.line && one.asked.flags & STREAM_AUDIO) {
            wanted.try_emplace(key.first, one.asked.server_camera);
        }
    }
    std::erase_if(state.sounds, [&wanted](const auto& sound) {
        const auto still = wanted.find(sound.first.first);
        return still == wanted.end() || still->second != sound.first.second;
    });
    for (const auto& key : wanted) {
        const auto send = [line = state.line, camera = int(key.first),
                           shown_as = key.second](const sound_block& sound) {
            const bool is_on = safe_get_live_cam_mask().has(camera);
            if (is_on && line->room() > sound->data.size()) {
                const std::string_view samples(reinterpret_cast<const char*>(sound->data.data()),
                                               sound->data.size());
                line->send(make_result(DATA_AUDIO, shown_as, {bytes(sound->header), samples}), true);
            }
        };
        state.sounds.try_emplace(key, audio_channels_of(mask64::only(int(key.first))), send);
    }
}

// Requests come over connections of their own, which may overtake each other.
bool is_older(const stream_request_record& a, const stream_request_record& b) {
    const int32_t number = int32_t(a.flags >> 16), later = int32_t(b.flags >> 16);
    return a.server_camera == b.server_camera && number != 0 && number < later && later - number < 0x7FFF;
}

bool is_alike(stream_request_record a, stream_request_record b) {
    a.state = b.state = a.flags = b.flags = 0;
    return std::ranges::equal(bytes(a), bytes(b));
}

// Calls for each line over which the camera is shown, with its number there.
void tell_viewers(camera_number camera, const std::function<void(peer_line& line, uint32_t shown_as)>& tell) {
    for (transport_state& state : transports) {
        std::lock_guard guard(state.lock);
        const auto shown = std::ranges::find_if(state.streams, [camera](const auto& entry) {
            return camera_number(entry.first.first) == camera;
        });
        if (state.line && state.line->room() > 0 && shown != state.streams.end()) {
            tell(*state.line, shown->second.asked.server_camera);
        }
    }
}

} // namespace

size_t peer_line::room() {
    const size_t size = kept();
    return size < MOST_KEPT && img_heap_has_room(size) ? MOST_KEPT - size : 0;
}

void serving_request(peer_transport transport, const stream_request_record& request) {
    transport_state& state = state_of(transport);
    std::lock_guard guard(state.lock);
    const std::pair key(request.source_camera, request.stream);
    if (const auto known = state.streams.find(key);
        known != state.streams.end() && is_older(request, known->second.asked)) {
        return;
    }
    if (request.state == STREAM_CLOSE) {
        state.streams.erase(key);
        follow_sounds(state);
    }
    if (request.state != STREAM_OPEN && request.state != STREAM_CHANGE) {
        return;
    }
    served& one = state.streams[key];
    const bool changed = !is_alike(one.asked, request);
    one.asked = request;
    follow_sounds(state);
    if (!one.stream || changed) {
        start(one, state.line);
    } else if (request.flags & STREAM_RESTART) {
        one.stream->restart();
    }
}

void serving_begin(peer_transport transport, peer_line& line) {
    transport_state& state = state_of(transport);
    std::lock_guard guard(state.lock);
    state.line = &line;
    for (auto& [key, one] : state.streams) {
        start(one, &line);
    }
    follow_sounds(state);
}

void serving_follow(peer_transport transport) {
    transport_state& state = state_of(transport);
    std::lock_guard guard(state.lock);
    for (auto& [key, one] : state.streams) {
        if (one.stream && !one.stream->is_current()) {
            start(one, state.line);
        }
    }
}

void serving_forget(peer_transport transport) {
    transport_state& state = state_of(transport);
    std::lock_guard guard(state.lock);
    state.streams.clear();
    state.sounds.clear();
}

void serving_end(peer_transport transport) {
    transport_state& state = state_of(transport);
    std::lock_guard guard(state.lock);
    state.streams.clear();
    state.sounds.clear();
    state.line = nullptr;
}

void serving_tell(IMG_STRUCT* document) {
    tell_viewers(document->pic->camera(), [document](peer_line& line, uint32_t camera) {
        imgrequest_hold_image_structure(document);
        line.send(make_block(document, DATA_XML, 0, camera), true);
    });
}

void serving_tell_motion(camera_number camera, mask64 triggered, const activity& found) {
    tell_viewers(camera, [&](peer_line& line, uint32_t shown_as) {
        const peer_motion motion = {triggered.low, 0, 0, 0, 0, 0};
        const peer_activity activity = {found.seen, 0, found.fired};
        line.send(make_result(DATA_MOTION, shown_as, {bytes(motion)}), true);
        line.send(make_result(DATA_ACTIVITY, shown_as, {bytes(activity)}), true);
    });
}
