#include "multicast/sender.h"

#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/random.h"
#include "board/interfaces.h"
#include "board/media/resampler.h"
#include "multicast/groups.h"
#include "multicast/rtp.h"
#include "net/socket.h"
#include "net/udpdevice.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "pictures/audiochannels.h"
#include "pictures/jfif.h"
#include "pictures/seqcam.h"
#include "pictures/sound.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int PICTURES_WAITING = 16;                   // of each camera
constexpr size_t SOUNDS_WAITING = 20 * AUDIO_CHANNELS; // a second
constexpr uint32_t DEMAND_CHANGED = 2;
constexpr uint32_t SOUND_CAME = 4;
constexpr int ONE_SECOND = 100; // ticks

// What everybody in a group can take, and the headers around a packet's content
constexpr int LARGEST_PACKET = 1514;
constexpr int HEADERS = 54;

std::string device_name(uint32_t address, int port) {
    return strprintf("udp/%d/%s", port, ip4_text(address).c_str());
}

size_t longest_content() {
    const uint32_t own = mcast_own_address();
    for (const host_interface& interface : host_interfaces()) {
        if (interface.mtu > HEADERS + int(RTP_HEADER) &&
            std::ranges::count(interface.addresses, own, &host_interface::address::own) > 0) {
            return size_t(std::min(interface.mtu, LARGEST_PACKET) - HEADERS);
        }
    }
    return LARGEST_PACKET - HEADERS;
}

// One camera's way to its group
class channel {
  public:
    void begin() { has_begun = false; }

    void send(const IMG_STRUCT& img) {
        const pic_struct& header = *img.pic;
        const int codec = header.size > 0 ? vid_format_to_comp_type(header.vid_format) : 0;
        const bool is_key = header.size > 0 && vid_format_is_key(header.vid_format);
        has_begun = has_begun || is_key;
        if (codec <= 0 || !has_begun || !is_open(header.camera())) {
            return;
        }
        // Those that came from elsewhere may count the milliseconds of each second alone.
        const uint32_t time = uint32_t(header.session_time) * 1000 + header.ms % 1000;
        const uint32_t timestamp = time * (RTP_VIDEO_CLOCK / 1000);
        const std::string_view data(reinterpret_cast<const char*>(img.data()), img.size());
        if (codec == 4) {
            rtp_send_h264(stream, data, timestamp);
            return;
        }
        std::vector<uint8_t> sequence_header;
        if (is_key && mcast_is_undescribed(header.camera()) && !mp4_has_voss({img.data(), img.size()})) {
            sequence_header = mp4_build_vos_header(header.width, header.height);
        }
        rtp_send_mpeg4(stream,
                       {reinterpret_cast<const char*>(sequence_header.data()), sequence_header.size()}, data,
                       timestamp);
    }

    void send(const audio_block& sound, camera_number camera) {
        if (is_open(camera)) {
            const auto timestamp = uint32_t(audio_block_clock(sound.header) * (RTP_AUDIO_CLOCK / 1000));
            std::vector<int16_t> samples;
            at_audio_clock.convert(audio_block_samples(sound), audio_type_sample_rate(sound.header.type),
                                   samples);
            rtp_send_audio(audio, samples, timestamp, mcast_audio_format(), coder);
        }
    }

  private:
    bool is_open(camera_number camera) {
        const mcast_group wanted = mcast_group_of(camera);
        if (device && wanted == group) {
            return true;
        }
        group = wanted;
        device = udp_open(device_name(group.address, group.port).c_str(), sys::open_write);
        if (!device) {
            log_printf(LOG_DEBUG, "MULTICAST: multicast_init failed for camera %d video\n", camera.number());
            return false;
        }
        device->ioctl(UDP_SET_HOPS, &group.hops);
        device->ioctl(UDP_SET_MCAST_IF, group.interface.data());
        stream.longest = audio.longest = longest_content();
        stream.send = audio.send = [this](udp_pieces pieces) { device->ioctl(UDP_SEND_PIECES, &pieces); };
        return true;
    }

    mcast_group group;
    std::unique_ptr<tool_device> device;
    rtp_stream stream{lfsr_rand32()};
    rtp_stream audio{lfsr_rand32()};
    resampler at_audio_clock{RTP_AUDIO_CLOCK};
    adpcm_state coder;
    bool has_begun = false; // with a picture that decoders can begin with
};

// What comes waits for the thread that sends.
class sound_queue {
  public:
    explicit sound_queue(seqcam* to_wake) : woken(to_wake) {}

    void choose(mask64 cameras) { subscription.set_channels(audio_channels_of(cameras)); }

    std::vector<sound_block> take() {
        std::lock_guard guard(lock);
        return std::exchange(waiting, {});
    }

  private:
    void add(const sound_block& block) {
        std::lock_guard guard(lock);
        if (waiting.size() < SOUNDS_WAITING) {
            waiting.push_back(block);
            seqcam_set_event(woken, SOUND_CAME);
        }
    }

    seqcam* const woken;
    std::mutex lock;
    std::vector<sound_block> waiting;
    sound_subscription subscription{mask64(), [this](const sound_block& block) { add(block); }};
};

[[noreturn]] void multicast_task(seqcam* pictures) {
    std::array<channel, MAX_CAMERAS> channels;
    sound_queue sounds(pictures);
    mask64 sent;
    for (;;) {
        const mask64 active = mcast_active_mask() & safe_get_live_cam_mask();
        if (active != sent) {
            log_printf(LOG_DEBUG, "MULTICAST: Changing active camera mask from 0x%08X to 0x%08X\n", sent.low,
                       active.low);
            for (const camera_number camera : (active & ~sent).cameras()) {
                channels[camera.index()].begin();
            }
            seqcam_set_cameras(pictures, active);
            sounds.choose(active);
            sent = active;
        }
        uint32_t events = 0;
        seqcam_wait_event(pictures, SEQCAM_PICTURE | DEMAND_CHANGED | SOUND_CAME, &events,
                          active.empty() ? OS_WAIT_FOREVER : ONE_SECOND);
        for (IMG_STRUCT* img = nullptr; seqcam_read(pictures, &img) == 0;) {
            if (active.has(img->pic->cam)) {
                channels[img->pic->camera().index()].send(*img);
            }
            imgrequest_release_image_structure(img);
        }
        for (const sound_block& sound : sounds.take()) {
            for (const camera_number camera : active.cameras()) {
                if (audio_channel_of(camera) + 1 == int(sound->header.channel)) {
                    channels[camera.index()].send(*sound, camera);
                }
            }
        }
    }
}

// Hears the receivers of all cameras.
class report_listener {
  public:
    void wake() { poller.wake(); }

    [[noreturn]] void run() {
        std::array<port, MAX_CAMERAS> ports;
        for (;;) {
            bool all_open = true;
            for (const camera_number camera : EVERY_CAMERA.cameras()) {
                all_open = keep_open(ports[camera.index()], camera) && all_open;
            }
            std::array<socket_poller::event, MAX_CAMERAS> events;
            const int count = poller.wait(events, all_open ? -1 : 1000);
            for (const socket_poller::event& event : std::span(events).first(size_t(count))) {
                if (event.tag) {
                    receive(*static_cast<port*>(event.tag));
                }
            }
        }
    }

  private:
    struct port {
        camera_number camera;
        mcast_group group; // of port 0 while nobody may report
        std::unique_ptr<tool_device> device;
        int socket = -1;
        bool has_failed = false;
    };

    // False when it has to be tried again
    bool keep_open(port& at, camera_number camera) {
        const mcast_group wanted =
            mcast_receivers_mask().has(camera) ? mcast_group_of(camera) : mcast_group();
        if (wanted == at.group && (at.device || wanted.port == 0)) {
            return true;
        }
        if (at.device) {
            poller.forget(at.socket);
            at.device.reset();
        }
        at.camera = camera;
        at.group = wanted;
        if (wanted.port == 0) {
            return true;
        }
        const std::string name = device_name(wanted.address, wanted.port + 1);
        at.device = udp_mcast_open(name.c_str(), sys::open_read, wanted.interface);
        if (!at.device) {
            if (!std::exchange(at.has_failed, true)) {
                log_printf(LOG_DEBUG, "MULTICAST: rtcp_task %d, udp_mcast_open %s failed, errno %d\n",
                           camera.number(), name.c_str(), sys::error());
            }
            return false;
        }
        at.has_failed = false;
        at.device->ioctl(UDP_SOCKET, &at.socket);
        return poller.watch(at.socket, SOCKET_READ, &at);
    }

    void receive(port& at) {
        constexpr uint8_t RECEIVER_REPORT = 201;
        std::array<uint8_t, 128> packet;
        if (at.device->read(packet.data(), packet.size()) >= 2 && packet[1] == RECEIVER_REPORT) {
            mcast_received(at.camera);
        }
        poller.watch(at.socket, SOCKET_READ, &at);
    }

    socket_poller poller;
};

} // namespace

void multicast_start() {
    log_printf(LOG_DEBUG, "MULTICAST: Starting multicast task\n");
    seqcam_settings settings;
    settings.profile = MCAST_PROFILE;
    settings.buffqueue_size = PICTURES_WAITING * MAX_CAMERAS;
    seqcam* pictures = seqcam_init(settings);
    if (!pictures) {
        return;
    }
    auto* reports = new report_listener; // both run as long as the unit
    mcast_changed.listen([pictures, reports] {
        seqcam_set_event(pictures, DEMAND_CHANGED);
        reports->wake();
    });
    zqthread_create("mcast", [pictures] { multicast_task(pictures); });
    zqthread_create("rtcp", [reports] { reports->run(); });
}
