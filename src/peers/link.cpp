#include "peers/link.h"

#include "alarms/analytics.h"
#include "alarms/vmd.h"
#include "base/errors.h"
#include "base/format.h"
#include "logs/seclog.h"
#include "net/socket.h"
#include "os/log.h"
#include "peers/commands.h"
#include "peers/datagrams.h"
#include "peers/remotecameras.h"
#include "peers/remotesettings.h"
#include "peers/turns.h"
#include "pictures/audiochannels.h"
#include "pictures/cameraxml.h"
#include "pictures/sound.h"
#include "recording/recordtrouble.h"
#include "streams/imgstreams.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr int CONNECT_MS = 5000;
constexpr auto FIRST_PICTURE = 20s, NEXT_PICTURE = PEER_PATIENCE; // then the connection is given up
constexpr int ASK_AGAIN = 8; // seconds: whoever was started anew denies that there is a connection
constexpr auto PAUSE = 1s, PAUSE_AFTER_FAILURE = 5s;
constexpr auto SILENCE = 5s;       // of a stream before it is asked for again
constexpr auto FULL_TIME = 5s;     // that a connection waits for room in the stream
constexpr auto EXCESS_PAUSE = 5ms; // for a connection that brings too much: reading on would take a core
constexpr auto DATAGRAM_SILENCE = 15s;
constexpr size_t LONGEST_SOUND = 1 << 16; // bytes of a block
constexpr int SHORTEST_MS = 40;           // between two pictures

struct picture_start {
    data_message message;
    pic_struct header;
};

bool is_heard(uint32_t camera) {
    return sound_wanted().has(audio_channel_of(camera_number(int(camera))) + 1);
}

} // namespace

peer_link::peer_link(std::string host, stream_type type) : host(std::move(host)), type(type) {
    requests.start("str_req", [this] { return send_requests(); });
    zqthread_create((type == STREAM_UDP_TYPE ? "udp_str_" : "tcp_str_") + this->host, [this] { receive(); });
}

void peer_link::open(stream_record& opened) {
    std::lock_guard guard(lock);
    stream = &opened;
    changed.notify_all();
}

void peer_link::close() {
    std::lock_guard guard(lock);
    stream = nullptr;
    streams.clear();
    changed.notify_all();
}

int peer_link::request(const stream_request_record& wanted) {
    std::lock_guard guard(lock);
    wanted_stream& known = streams[{wanted.server_camera, wanted.stream}];
    known.request = wanted;
    known.due = true;
    requests.run_soon();
    return 0;
}

bool peer_link::wants(camera_number camera) {
    std::lock_guard guard(lock);
    return std::ranges::any_of(streams, [camera](const auto& entry) {
        return camera_number(entry.first.first) == camera && entry.second.request.state != STREAM_CLOSE;
    });
}

void peer_link::sources_changed() {
    std::lock_guard guard(lock);
    for (auto& [key, wanted] : streams) {
        wanted.due =
            wanted.due || get_camera_source(camera_number(key.first)).number != int(wanted.asked_camera);
    }
    requests.run_soon();
}

void peer_link::sounds_changed() {
    std::lock_guard guard(lock);
    for (auto& [key, wanted] : streams) {
        wanted.due =
            wanted.due || (wanted.request.state != STREAM_CLOSE && wanted.heard != is_heard(key.first));
    }
    requests.run_soon();
}

bool peer_link::is_wanted() {
    std::lock_guard guard(lock);
    return stream != nullptr;
}

void peer_link::pause(os_clock::duration time) {
    std::unique_lock guard(lock);
    os_wait_for(changed, guard, time, [this] { return !stream; });
}

// The end of a connection that brought nothing is no event: there is a new one each second, and events are
// few.
void peer_link::set_connected(bool now, bool pictures_came) {
    std::set<int> cameras;
    {
        std::lock_guard guard(lock);
        connected = now;
        if (stream) {
            stream_set_connected(*stream, now);
        }
        for (auto& [key, wanted] : streams) { // the other unit has forgotten them
            wanted.asked_camera = 0;
            wanted.due = true;
            cameras.insert(int(key.first));
        }
    }
    if (now) {
        requests.run_soon();
        remote_settings_send_again();
        return;
    }
    for (const int camera : pictures_came ? cameras : std::set<int>()) {
        seclog_zone_event(
            SECURITY_TO_DATABASE | SECURITY_TO_ZONE | SECURITY_TO_LOG, camera, "IP stream disconnect",
            strprintf("IP stream disconnect from camera %d, IP address %s", camera, host.c_str()));
    }
}

bool peer_link::brings_pictures() {
    std::lock_guard guard(lock);
    return std::ranges::any_of(streams,
                               [this](const auto& entry) { return has_pictures(entry.first.first); });
}

void peer_link::tell_fault(const std::string& fault) {
    const auto tell = brings_pictures() ? camera_end_fault : camera_set_fault;
    std::lock_guard guard(lock);
    for (const auto& [key, wanted] : streams) {
        if (wanted.request.state != STREAM_CLOSE) {
            tell(camera_number(key.first), fault);
        }
    }
}

void peer_link::receive() {
    for (;;) {
        {
            std::unique_lock guard(lock);
            changed.wait(guard, [this] { return stream != nullptr; });
        }
        uint32_t address = 0;
        if (net_resolve(host.c_str(), address) != resolve_status::found) {
            tell_fault("nobody knows the address of " + host);
            pause(PAUSE_AFTER_FAILURE);
        } else if (type == STREAM_UDP_TYPE) {
            read_datagrams(address);
        } else {
            read_connection(address);
        }
        pause(PAUSE);
    }
}

void peer_link::read_connection(uint32_t address) {
    const int socket = socket_connect({address, PEER_PICTURE_PORT}, CONNECT_MS);
    if (socket < 0) {
        tell_fault(host + " can't be reached");
        pause(PAUSE_AFTER_FAILURE);
        return;
    }
    socket_keep_alive(socket, ASK_AGAIN);
    set_connected(true);
    auto last_sign = os_clock::now();
    os_clock::duration patience = FIRST_PICTURE;
    block_reader reader([this](std::vector<uint8_t>& message) { deliver(message, FULL_TIME); });
    while (is_wanted() && os_clock::now() - last_sign < patience && reader.skipped() == 0) {
        const std::span<uint8_t> room = reader.room();
        const ssize_t size = socket_receive(socket, room.data(), room.size(), 1000);
        if (size == 0 || (size < 0 && sys::error() != sys::eagain)) {
            break;
        }
        if (size > 0) {
            reader.filled(size_t(size));
            last_sign = os_clock::now();
            patience = NEXT_PICTURE;
        }
    }
    const bool some_came = patience == NEXT_PICTURE;
    set_connected(false, some_came);
    socket_close(socket);
}

void peer_link::read_datagrams(uint32_t address) {
    const auto start = os_clock::now();
    block_reader reader([this](std::vector<uint8_t>& message) { deliver(message, {}); });
    const datagram_source source(address, {[&reader](std::span<const uint8_t> bytes) { reader.add(bytes); },
                                           [this, &reader] {
                                               reader.restart();
                                               miss_pictures();
                                           }});
    set_connected(true);
    while (is_wanted() && os_clock::now() - std::max(start, source.last_sign()) < DATAGRAM_SILENCE) {
        pause(PAUSE);
    }
    const bool some_came = source.last_sign() >= start;
    const bool none_came = !some_came && has_consent();
    set_connected(false, some_came);
    if (none_came) {
        remote_cameras_without_datagrams(host);
    }
}

// Whether the other unit has agreed to send anything
bool peer_link::has_consent() {
    std::lock_guard guard(lock);
    return std::ranges::any_of(streams, [](const auto& entry) { return entry.second.asked_camera != 0; });
}

// Their readers go on with pictures that a decoder can begin with.
void peer_link::miss_pictures() {
    std::lock_guard guard(lock);
    for (auto& [key, wanted] : streams) {
        wanted.gap |= DATA_AFTER_GAP;
    }
}

uint32_t peer_link::take_gap(const stream_key& key) {
    std::lock_guard guard(lock);
    const auto known = streams.find(key);
    return known != streams.end() ? std::exchange(known->second.gap, 0) : 0;
}

void peer_link::note_gap(const stream_key& key, uint32_t flags) {
    std::lock_guard guard(lock);
    if (const auto known = streams.find(key); known != streams.end()) {
        known->second.gap |= flags;
    }
}

// The other unit sends a picture once, even if several cameras of this one are that camera.
std::vector<uint32_t> peer_link::cameras_of(uint32_t camera, uint32_t number) {
    std::lock_guard guard(lock);
    std::vector<uint32_t> cameras;
    const auto known = streams.find({camera, number});
    const uint32_t source = known != streams.end() ? known->second.asked_camera : 0;
    for (auto& [key, wanted] : streams) {
        if (key.second == number && (key.first == camera || (source != 0 && wanted.asked_camera == source))) {
            wanted.last_sign = wanted.last_picture = os_clock::now();
            cameras.push_back(key.first);
        }
    }
    return cameras;
}

// What the other unit knows of a camera that it sends
void peer_link::take_document(const pic_struct& header, std::span<const uint8_t> message) {
    const size_t text = sizeof(picture_start) + header.start_offset;
    if (header.size <= 0 || text + size_t(header.size) > message.size()) {
        return;
    }
    std::unique_lock guard(lock);
    const auto own = std::ranges::find_if(
        streams, [&header](const auto& entry) { return int(entry.first.first) == header.cam; });
    const bool may_come = own != streams.end() && own->second.flow.admits(message.size());
    guard.unlock();
    if (may_come) {
        const auto document = message.subspan(text, size_t(header.size));
        xml_config_set(header.camera(), std::string(document.begin(), document.end()));
    }
}

// All that show what this one shows
std::set<int> peer_link::cameras_like(uint32_t camera) {
    std::lock_guard guard(lock);
    const auto known = std::ranges::find_if(streams, [camera](const auto& entry) {
        return entry.first.first == camera && entry.second.asked_camera != 0;
    });
    std::set<int> cameras;
    for (const auto& [key, wanted] : streams) {
        if (known != streams.end() && wanted.asked_camera == known->second.asked_camera) {
            cameras.insert(int(key.first));
        }
    }
    return cameras;
}

void peer_link::take_motion(const pic_struct& header, std::span<const uint8_t> result) {
    peer_motion found;
    if (result.size() >= sizeof found) {
        std::memcpy(&found, result.data(), sizeof found);
        for (const int camera : cameras_like(uint32_t(header.cam))) {
            vmd_deliver_zones(camera_number(camera), mask64(found.triggered & 0xFFFF, 0));
        }
    }
}

void peer_link::take_activity(const pic_struct& header, std::span<const uint8_t> result) {
    peer_activity found;
    if (result.size() >= sizeof found) {
        std::memcpy(&found, result.data(), sizeof found);
        for (const int camera : cameras_like(uint32_t(header.cam))) {
            vmd_deliver_activity(camera_number(camera), {found.seen != 0, found.cells});
        }
    }
}

// A length, and what the camera's analytics tell
void peer_link::take_analytics(const pic_struct& header, std::span<const uint8_t> result) {
    constexpr size_t LONGEST = 4096;
    uint32_t length = 0;
    if (result.size() < sizeof length) {
        return;
    }
    std::memcpy(&length, result.data(), sizeof length);
    const auto text = result.subspan(sizeof length);
    if (length > text.size() || length > LONGEST) {
        return;
    }
    for (const int camera : cameras_like(uint32_t(header.cam))) {
        analytics_events(camera_number(camera), {reinterpret_cast<const char*>(text.data()), length});
    }
}

// It may be of several cameras here.
void peer_link::take_sound(const pic_struct& header, std::span<const uint8_t> content) {
    audio_block block;
    if (content.size() < sizeof block.header) {
        return;
    }
    std::memcpy(&block.header, content.data(), sizeof block.header);
    const auto samples = content.subspan(sizeof block.header);
    if (block.header.version != AUDIO_VERSION || block.header.size > samples.size() ||
        samples.size() > LONGEST_SOUND) {
        return;
    }
    block.header.data_offset = 0;
    block.data.assign(samples.begin(), samples.begin() + block.header.size);
    for (const int camera : cameras_like(uint32_t(header.cam))) {
        block.header.channel = uint32_t(audio_channel_of(camera_number(camera)) + 1);
        sound_distribute(std::make_shared<audio_block>(block));
    }
}

void peer_link::deliver(std::vector<uint8_t>& message, os_clock::duration patience) {
    picture_start start{};
    if (message.size() < sizeof start) {
        return;
    }
    std::memcpy(&start, message.data(), sizeof start);
    if (start.message.type == DATA_XML) {
        take_document(start.header, message);
    }
    const auto behind_header = std::span<const uint8_t>(message).subspan(sizeof start);
    if (start.message.type == DATA_MOTION) {
        take_motion(start.header, behind_header);
    } else if (start.message.type == DATA_ACTIVITY) {
        take_activity(start.header, behind_header);
    } else if (start.message.type == DATA_ANALYTICS) {
        take_analytics(start.header, behind_header);
    } else if (start.message.type == DATA_AUDIO) {
        take_sound(start.header, behind_header);
    }
    if (start.message.type != DATA_VIDEO) {
        return;
    }
    std::vector<uint32_t> cameras = cameras_of(uint32_t(start.header.cam), start.message.stream);
    for (; !cameras.empty(); cameras.pop_back()) {
        const stream_key key = {cameras.back(), start.message.stream};
        const uint32_t gap = take_gap(key);
        std::vector<uint8_t> own = cameras.size() > 1 ? message : std::move(message);
        start.message.flags = DATA_DELIVER | gap;
        pic_header_adopt(&start.header, camera_number(cameras.back()));
        std::memcpy(own.data(), &start, sizeof start);
        if (comes_too_fast(key, own.size())) {
            note_gap(key, gap | DATA_AFTER_GAP);
            record_trouble_note_excess(std::max(start.header.interval_ms, SHORTEST_MS) / 1e3, host);
            pause(std::min<os_clock::duration>(patience, EXCESS_PAUSE));
        } else if (!put(own, patience)) {
            note_gap(key, gap | DATA_AFTER_LOSS);
        }
        camera_set_fault(start.header.camera(), start.header.size > 0 ? "" : host + " gets no picture of it");
    }
}

bool peer_link::comes_too_fast(const stream_key& key, size_t size) {
    std::lock_guard guard(lock);
    const auto known = streams.find(key);
    return stream_is_recorded(key.second) && known != streams.end() && !known->second.flow.admits(size);
}

bool peer_link::put(std::vector<uint8_t>& message, os_clock::duration patience) {
    std::unique_lock guard(lock);
    const auto end = os_clock::now() + patience;
    while (stream && stream_put(stream, message) <= 0) {
        if (os_clock::now() >= end) {
            return false;
        }
        changed.wait_for(guard, 10ms);
    }
    return stream != nullptr;
}

soon_task::duration peer_link::send_requests() {
    mark_silent();
    tell_failures();
    while (send_next()) {
    }
    std::lock_guard guard(lock);
    return stream ? 1s : soon_task::DONE;
}

// Where recordings fill the line, those that are only watched come one after the other.
os_clock::duration peer_link::longest_silence(const wanted_stream& wanted) const {
    const int watched = stream_is_recorded(wanted.request.stream) ? 0 : int(streams.size());
    return SILENCE + std::chrono::milliseconds(3 * wanted.request.interval) + watched * WATCHED_PAUSE;
}

bool peer_link::has_pictures(uint32_t camera) const {
    return std::ranges::any_of(streams, [camera](const auto& entry) {
        return entry.first.first == camera && os_clock::now() - entry.second.last_picture <= SILENCE;
    });
}

// One that was asked for and doesn't come is asked for again.
void peer_link::mark_silent() {
    std::lock_guard guard(lock);
    for (auto& [key, wanted] : streams) {
        if (wanted.request.state != STREAM_CLOSE &&
            os_clock::now() - wanted.last_sign > longest_silence(wanted)) {
            wanted.due = true;
            if (connected && wanted.asked_camera != 0 && !has_pictures(key.first)) {
                camera_set_fault(camera_number(key.first), host + " sends no pictures of it");
            }
        }
    }
}

// Every second those who wait for a camera hear that there is no picture.
void peer_link::tell_failures() {
    std::vector<stream_key> failed;
    {
        std::lock_guard guard(lock);
        for (const auto& [key, wanted] : streams) {
            if (wanted.request.state != STREAM_CLOSE && !camera_fault(camera_number(key.first)).empty()) {
                failed.push_back(key);
            }
        }
    }
    for (const auto& [camera, number] : failed) {
        img_stream_tell_failure(camera_number(camera), number);
    }
}

// True when another camera of this unit shows the same: the other unit then goes on for that one.
bool peer_link::hand_over(const stream_key& from, uint32_t asked_camera) {
    for (auto& [key, wanted] : streams) {
        if (key != from && key.second == from.second && wanted.asked_camera == asked_camera &&
            wanted.request.state != STREAM_CLOSE) {
            return wanted.due = true;
        }
    }
    return false;
}

// False when there is nothing to do, or the other unit doesn't answer.
bool peer_link::send_next() {
    std::unique_lock guard(lock);
    // Whoever has waited longest comes first: a request that is missed holds up no other.
    const auto next = std::ranges::min_element(
        streams, {}, [](const auto& entry) { return std::pair(!entry.second.due, entry.second.last_sign); });
    if (!connected || next == streams.end() || !next->second.due) {
        return false;
    }
    const stream_key key = next->first;
    wanted_stream& wanted = next->second;
    const uint32_t camera = uint32_t(get_camera_source(camera_number(key.first)).number);
    stream_request_record request = wanted.request;
    request.source_camera = camera;
    if (wanted.asked_camera != 0 && wanted.asked_camera != camera) {
        request.source_camera = wanted.asked_camera; // which has another number now
        request.state = STREAM_CLOSE;
    }
    wanted.heard = is_heard(key.first);
    request.flags = (request.flags & 0x3FFF) | (wanted.heard ? uint32_t(STREAM_AUDIO) : 0) |
                    (type == STREAM_UDP_TYPE ? uint32_t(STREAM_UDP) : 0) | uint32_t(wanted.count++) << 16;
    const bool closes = request.state == STREAM_CLOSE;
    wanted.due = closes && wanted.request.state != STREAM_CLOSE;
    if (closes && hand_over(key, request.source_camera)) {
        wanted.asked_camera = 0;
        if (!wanted.due) {
            streams.erase(next);
        }
        return true;
    }
    guard.unlock();
    peer_camera told;
    const bool done = ip_stream_request(host, request, told) == 0;
    if (done && !closes) {
        remote_camera_learnt(camera_number(key.first), told);
    }
    if (!done) {
        tell_fault(host + " can't be reached");
    }
    guard.lock();
    const auto asked = streams.find(key);
    if (asked == streams.end()) {
        return done;
    }
    asked->second.last_sign = os_clock::now();
    asked->second.asked_camera = told.capability.empty() || closes ? 0 : camera;
    asked->second.due = asked->second.due || !done;
    if (done && closes && asked->second.request.state == STREAM_CLOSE) {
        streams.erase(asked);
    }
    return done;
}
