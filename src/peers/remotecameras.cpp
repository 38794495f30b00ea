#include "peers/remotecameras.h"

#include "base/errors.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "peers/link.h"
#include "peers/remotesettings.h"
#include "pictures/sound.h"
#include "streams/imgstreams.h"
#include "video/cameras.h"

#include <algorithm>
#include <list>
#include <set>

namespace {

using namespace std::chrono_literals;

constexpr auto CHECK_INTERVAL = 12s; // of a camera that nobody looks at

sv_mask by_datagrams; // enable_udp_streams

// A link stays, idle, when its unit is no longer named.
std::mutex lock;
std::list<peer_link>& links = *new std::list<peer_link>;
soon_task& updater = *new soon_task;
sv_mask remote_cameras;                                                // whose streams were chosen here
std::set<std::string>& without_datagrams = *new std::set<std::string>; // units, until people choose again

peer_link& link_of(const stream_record& stream) {
    std::lock_guard guard(lock);
    const auto known = std::ranges::find_if(links, [&stream](const peer_link& link) {
        return link.type == stream.type && str_icmp(link.host, stream.name) == 0;
    });
    return known != links.end() ? *known : links.emplace_back(stream.name, stream.type);
}

int open_link(stream_record& stream) {
    peer_link& link = link_of(stream);
    stream.requested = [&link](const stream_request_record& request) { return link.request(request); };
    link.open(stream);
    return 0;
}

void close_link(stream_record& stream) {
    link_of(stream).close();
}

bool is_remote(camera_number camera) {
    return get_cam_mode(camera) == CAMERA_REMOTE;
}

void choose_streams() {
    std::lock_guard guard(lock);
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (is_remote(camera)) {
            const std::string host = camera_source_host(camera);
            const bool by_udp = by_datagrams.has(camera) && !without_datagrams.contains(host);
            const char* transport = by_udp ? "/udp/" : "/ip/";
            img_stream_set_path(camera, host.empty() ? "" : transport + host);
            remote_cameras.add(camera);
        } else if (remote_cameras.has(camera)) {
            img_stream_set_path(camera, "");
            remote_cameras.remove(camera);
        }
    }
    for (peer_link& link : links) {
        link.sources_changed();
    }
}

// Its link knows how it is.
bool is_watched(camera_number camera) {
    std::lock_guard guard(lock);
    return std::ranges::any_of(links, [camera](peer_link& link) { return link.wants(camera); });
}

bool brings_pictures(const std::string& host) {
    std::lock_guard guard(lock);
    return std::ranges::any_of(
        links, [&host](peer_link& link) { return str_icmp(link.host, host) == 0 && link.brings_pictures(); });
}

void check(camera_number camera) {
    const camera_place source = get_camera_source(camera);
    const std::string host = camera_source_host(camera);
    peer_camera told;
    if (host.empty()) {
        camera_set_fault(camera, "its unit has no address");
    } else if (ip_stream_capability_request(host, source.number, told) == 0) {
        camera_set_fault(camera, "");
        remote_camera_learnt(camera, told);
    } else {
        const auto tell = brings_pictures(host) ? camera_end_fault : camera_set_fault;
        tell(camera, host + " can't be reached");
    }
}

soon_task::duration update() {
    choose_streams();
    bool any = false;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (is_remote(camera)) {
            any = true;
            if (!is_watched(camera)) {
                check(camera);
            }
        }
    }
    return any ? CHECK_INTERVAL : soon_task::DONE;
}

// The number behind "KEY=" in the capability
double value_of(std::string_view capability, std::string_view key) {
    for (const std::string_view item : str_split(capability, ";")) {
        if (item.starts_with(key)) {
            return strtod(std::string(item.substr(key.size())).c_str(), nullptr);
        }
    }
    return 0;
}

} // namespace

void remote_cameras_init() {
    create_sysvar(SV_IMAGE, {"enable_udp_streams", by_datagrams, [] {
                                 std::lock_guard guard(lock);
                                 without_datagrams.clear();
                                 updater.run_soon();
                             }});
    stream_set_transport(STREAM_TCP, {open_link, close_link});
    stream_set_transport(STREAM_UDP_TYPE, {open_link, close_link});
    sound_wanted_changed.listen([] {
        std::lock_guard guard(lock);
        for (peer_link& link : links) {
            link.sounds_changed();
        }
    });
    camera_source_changed.listen([] {
        choose_streams(); // at once, so that whoever comes next may choose another one
        updater.run_soon();
    });
}

void remote_cameras_start() {
    remote_settings_start();
    updater.start("ipstreams", update);
    updater.run_soon();
}

void remote_cameras_without_datagrams(const std::string& host) {
    log_printf(LOG_DEBUG, "IMG_STREAMS: %s does not support UDP, switching to TCP\n", host.c_str());
    std::lock_guard guard(lock);
    without_datagrams.insert(host);
    updater.run_soon();
}

void remote_camera_learnt(camera_number camera, const peer_camera& told) {
    if (told.capability.empty()) {
        const camera_place source = get_camera_source(camera);
        const std::string number = std::to_string(source.number);
        camera_set_fault(camera, told.comes_from_here
                                     ? source.address + " gets its camera " + number + " from this unit"
                                     : source.address + " has no camera " + number +
                                           ", or its page Network doesn't let this unit in yet");
        return;
    }
    const std::string_view capability = told.capability;
    camera_picture picture = camera_full_picture(camera);
    const camera_picture full{int(value_of(capability, "width=")), int(value_of(capability, "height=")),
                              int(value_of(capability, "rate="))};
    if (full.width > 0 && full.height > 0 && full.rate > 0) {
        picture = full;
    }
    const double type = value_of(capability, "lens_type="), radius = value_of(capability, "lens_ratio=");
    picture.lens = type != 1 && type != 2 ? 0 : radius > 0 ? std::clamp(radius, 0.1, 10.0) : 1;
    camera_set_full_picture(camera, picture);
}
