#include "multicast/announcer.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "multicast/groups.h"
#include "multicast/rtp.h"
#include "net/netmgr.h"
#include "net/push.h"
#include "net/response.h"
#include "net/udpdevice.h"
#include "os/task.h"
#include "pictures/audiochannels.h"
#include "pictures/jfif.h"
#include "pictures/profiles.h"
#include "unit/unitclock.h"
#include "video/cameras.h"
#include "websrv/viewers.h"

#include <array>
#include <chrono>
#include <tuple>

namespace {

constexpr int H264 = 4;
constexpr web_argument asked[] = {{"cam", "0"}, {"seq", "1"}};

int codec_of(camera_number camera) {
    return get_profile_setting(PROFILE_CODEC, camera, MCAST_PROFILE);
}

// A text as one word of a line
std::string word(std::string text) {
    for (char& character : text) {
        if (character == ' ' || is_control(character)) {
            character = '_';
        }
    }
    return text;
}

std::string mcast_sdp_mpeg4(camera_number camera) {
    const camera_picture size = camera_full_picture(camera);
    std::string configuration;
    for (const uint8_t byte : mp4_build_vos_header(size.width, size.height)) {
        configuration += strprintf("%02X", byte);
    }
    return strprintf("a=rtpmap:%d MP4V-ES/%d\r\na=fmtp:%d profile-level-id=1;config=%s\r\n", RTP_MPEG4,
                     RTP_VIDEO_CLOCK, RTP_MPEG4, configuration.c_str());
}

std::string mcast_sdp_h264() {
    return strprintf("a=rtpmap:%d H264/%d\r\na=fmtp:%d profile-level-id=42E015;packetization-mode=1\r\n",
                     RTP_H264, RTP_VIDEO_CLOCK, RTP_H264);
}

// Announcements to all who listen

constexpr const char* ANNOUNCEMENTS = "udp/9875/224.2.127.254";
constexpr std::chrono::seconds ANNOUNCEMENT_PAUSE{5};

class announcer {
  public:
    soon_task::duration announce() {
        const mask64 cameras = mcast_receivers_mask() & safe_get_cam_mask();
        if (cameras.empty()) {
            return soon_task::DONE;
        }
        if (const std::unique_ptr<tool_device> output = udp_open(ANNOUNCEMENTS, sys::open_write)) {
            int everywhere = 255;
            output->ioctl(UDP_SET_HOPS, &everywhere);
            output->ioctl(UDP_SET_MCAST_IF, mcast_group_of(camera_number(1)).interface.data());
            for (const camera_number camera : cameras.cameras()) {
                const std::string packet = sap_packet(camera);
                output->write(packet.data(), packet.size());
            }
        }
        return ANNOUNCEMENT_PAUSE;
    }

  private:
    // Receivers know a session by its number. Where cameras share a port, the port alone would make one of
    // them.
    static uint16_t session_number(camera_number camera) {
        const uint16_t port = mcast_group_of(camera).port;
        return port == mcast_group_of(camera_number(1)).port ? uint16_t(port + int(camera.index())) : port;
    }

    std::string sap_packet(camera_number camera) {
        constexpr uint8_t VERSION_1 = 0x20;
        const camera_picture size = camera_full_picture(camera);
        const auto kind = std::tuple(codec_of(camera), size.width, size.height);
        auto& known = kinds[camera.index()];
        if (known != kind) {
            known = kind;
            session_time = time_current_secs();
        }
        std::array<uint8_t, 8> head = {VERSION_1};
        store_be(&head[2], session_number(camera));
        store_be(&head[4], mcast_own_address());
        constexpr std::string_view type("application/sdp", sizeof "application/sdp"); // with its zero
        return std::string(head.begin(), head.end()).append(type).append(mcast_sdp(camera, session_time)) +
               '\0';
    }

    std::array<std::tuple<int, int, int>, MAX_CAMERAS> kinds; // codec and size
    int32_t session_time = 0;
};

int zq_mcastdisplaypic_cgi(web_answer& to, const web_query<asked>& ask) {
    const int camera = int(ask.number("cam", 0, MAX_CAMERAS + 1));
    const mask64 wanted = camera > 0 ? mask64::only(camera) : ask.mask("seq");
    const mask64 cameras = wanted & safe_get_live_cam_mask() & to.client().live_cameras;
    if (!mcast_may_hold() || cameras.empty()) {
        return 404;
    }
    const viewer_place place(to);
    if (!place) {
        return 503;
    }
    const int32_t now = time_current_secs();
    http_header header;
    header.content_type = "*/*";
    header.last_modified = utc_time_text(now, "%a, %d %b %Y %H:%M:%S GMT");
    auto answer = std::make_shared<push_message>();
    answer->header = http_header_text(header);
    for (const camera_number each : cameras.cameras()) {
        answer->header += mcast_sdp(each, now);
    }
    answer->header += "\r\n";
    push_connection client(to.connection());
    client.send(std::move(answer));
    const mcast_hold hold(cameras);
    client.wait_end();
    return 200;
}

std::string sdp_of_sound(int port) {
    return strprintf("m=audio %d RTP/AVP %d\r\na=control:audio\r\na=rtpmap:%d %s/%d\r\n", port, RTP_AUDIO,
                     RTP_AUDIO, mcast_audio_name().c_str(), RTP_AUDIO_CLOCK);
}

} // namespace

std::string mcast_sdp(camera_number camera, int32_t session_time) {
    const mcast_group group = mcast_group_of(camera);
    const std::string title = word(safe_get_cam_title(camera));
    const std::string session = strprintf("%u%02d", uint32_t(session_time), int(camera.index()));
    const bool is_h264 = codec_of(camera) == H264;
    return strprintf("v=0\r\no=- %s %s IN IP4 %s\r\ns=%s_%s\r\nc=IN IP4 %s/%d\r\nt=0 0\r\n", session.c_str(),
                     session.c_str(), ip4_text(mcast_own_address()).c_str(),
                     word(net_system_name_get()).c_str(), title.c_str(), ip4_text(group.address).c_str(),
                     group.hops) +
           strprintf("m=video %d RTP/AVP %d\r\ni=%s\r\na=control:video\r\n", group.port,
                     is_h264 ? RTP_H264 : RTP_MPEG4, title.c_str()) +
           (is_h264 ? mcast_sdp_h264() : mcast_sdp_mpeg4(camera)) +
           (audio_may_come_from(camera) ? sdp_of_sound(group.port) : "");
}

void mcast_announcer_start() {
    static announcer& announcements = *new announcer;
    static soon_task& task = *new soon_task;
    task.start("sap", [] { return announcements.announce(); });
    mcast_changed.listen([] { task.run_soon(); });
    task.run_soon();
    web_cgi_register("zq_mcastdisplaypic.cgi", zq_mcastdisplaypic_cgi, cgi_effect::reads);
}
