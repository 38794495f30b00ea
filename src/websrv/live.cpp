#include "websrv/live.h"

#include "base/pace.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "logs/userlog.h"
#include "net/listener.h"
#include "net/push.h"
#include "net/response.h"
#include "net/zqsock.h"
#include "os/timerfn.h"
#include "pictures/audiochannels.h"
#include "pictures/imgrequest.h"
#include "pictures/packets.h"
#include "pictures/pictext.h"
#include "pictures/picture.h"
#include "pictures/profiles.h"
#include "pictures/sound.h"
#include "video/cameras.h"
#include "websrv/camfail.h"
#include "websrv/datagrampush.h"
#include "websrv/forwarding.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr int PICTURES_WAITING = 2; // of each camera
constexpr int SOUNDS_WAITING = 20;  // a second
constexpr int SINGLE_TIMEOUT = 10000;

constexpr web_argument asked[] = {{"cam", "1"},
                                  {"fields", "0"},
                                  {"res", "med"},
                                  {"seq", "0"},
                                  {"dwell", "0"},
                                  {"id", "0"},
                                  {"dindex", "0"},
                                  {"presel", "0"},
                                  {"channel", "-1"},
                                  {"rate", "0"},
                                  {"forcedq", "0"},
                                  {"duration", "0"},
                                  {"nbuffers", "0"},
                                  {"telemq", "-1"},
                                  {"pkt_size", "0"},
                                  {"udp_port", "0"},
                                  {"audio", "0"},
                                  {"audmask", "0"},
                                  {"format", "jfif"},
                                  {"audmode", "udp"},
                                  {"txmode", "default"},
                                  {"pps", "default"},
                                  {"mp4rate", "0"},
                                  {"repcamfail", "8"},
                                  {"mp4mode", "default"},
                                  {"query_only", "0"},
                                  {"pframes", "on"},
                                  {"slaveip", "0.0.0.0"},
                                  {"opchan", "-1"},
                                  {"xml", "0"},
                                  {"proxymode", "transient"},
                                  {"proxypri", "1"},
                                  {"proxyretry", "0"}};

constexpr web_argument text_asked[] = {{"seq", "0"}, {"updatetime", "1000"}, {"cam", "0"}};

enum class picture_form {
    parts,        // of a pushed answer
    packets,      // as other units read them
    bare_packets, // without our header
};

struct wish {
    uint64_t cameras = 0;
    int profile = 0;
    int pictures = 0;      // 0: until the client leaves
    uint32_t bit_rate = 0; // bits a second, 0: no limit
    uint32_t interval = 0; // ms between two pictures of a camera
    uint32_t duration = 0; // ms, 0: no limit
    uint32_t dwell = 0;    // ms for each camera in turn, 0: all at the same time
    bool key_only = false;
    bool text_only = false;
    picture_form form = picture_form::parts;
    bool with_documents = false;   // an XML document in front of each picture
    uint32_t fail_interval = 8000; // between two pictures that say that a camera has failed
    mask64 sounds;                 // channels
    mask64 allowed;                // cameras, also for what is heard there
};

mask64 cameras_asked(const web_query<asked>& ask) {
    const mask64 chosen = ask.mask("seq");
    const int64_t camera = ask.number("cam");
    return chosen.empty() && camera >= 1 && camera <= MAX_CAMERAS ? mask64::only(int(camera)) : chosen;
}

wish read_wish(const web_query<asked>& ask, const web_client& client) {
    wish wanted;
    wanted.cameras = (cameras_asked(ask) & safe_get_live_cam_mask() & client.live_cameras).bits();
    wanted.profile = get_trans_profile_number(ask["res"], str_icmp(ask["format"], "mp4") == 0);
    wanted.pictures = int(ask.number("fields", 0, INT32_MAX));
    wanted.bit_rate = uint32_t(ask.number("rate", 0, 4000000)) * 1000;
    wanted.duration = uint32_t(ask.number("duration", 0, 2000000)) * 1000;
    wanted.dwell = uint32_t(ask.number("dwell", 0, 2000000)) * 1000;
    wanted.fail_interval = uint32_t(ask.number("repcamfail", 1, 3600)) * 1000;
    wanted.key_only = str_icmp(ask["pframes"], "off") == 0;
    wanted.text_only = ask.number("query_only") == 1;
    wanted.with_documents = ask.number("xml") == 1;
    wanted.form = equal_without_case(ask["txmode"], "binary")    ? picture_form::packets
                  : equal_without_case(ask["txmode"], "minimal") ? picture_form::bare_packets
                                                                 : picture_form::parts;
    if (const int64_t rate = ask.number("pps", 0, 1000); rate > 0) {
        wanted.interval = uint32_t(1000 / rate);
    }
    wanted.allowed = client.live_cameras;
    if (ask.number("audio") != 0) {
        wanted.sounds = audio_channels_for(ask.mask("audmask"), mask64(wanted.cameras), wanted.allowed);
    }
    return wanted;
}

uint64_t lowest(uint64_t cameras) {
    return cameras & -cameras;
}

std::string_view view(const void* data, size_t size) {
    return {static_cast<const char*>(data), size};
}

push_message make_part(const IMG_STRUCT& img) {
    const pic_struct& header = *img.pic;
    std::string_view data = view(img.data(), img.size());
    push_message part;
    if (header.size <= 0) {
        const std::string picture = camfail_picture(header, pic_header_text(&header));
        part.header = http_push_part("image/jpeg", int64_t(picture.size())) + picture;
        return part;
    }
    part.header = picture_part_lead(header, pic_header_text(&header), data);
    part.pieces = {data};
    return part;
}

// The picture as one part of a pushed answer, built once for all viewers. Takes over one usage of the
// picture, and counts what the viewer keeps.
std::shared_ptr<const push_message> picture_part(IMG_STRUCT* img, std::atomic<size_t>& kept) {
    std::lock_guard guard(img->lock);
    if (!img->pushed) {
        img->pushed = std::make_shared<const push_message>(make_part(*img));
    }
    const auto* part = static_cast<const push_message*>(img->pushed.get());
    kept += img->total();
    return {part, [img, &kept](const push_message*) {
                kept -= img->total();
                imgrequest_release_image_structure(img);
            }};
}

push_message make_packet(const IMG_STRUCT& img, bool is_bare) {
    const pic_struct& header = *img.pic;
    std::string_view data = view(img.data(), img.size());
    push_message made;
    if (header.size <= 0) {
        made.header = packet(PACKET_JPEG, camfail_picture(header, pic_header_text(&header)));
        return made;
    }
    made.header = picture_packet_lead(header, pic_header_text(&header), data, is_bare);
    made.pieces = {data};
    return made;
}

// In a form that few ask for: it is built for each viewer.
std::shared_ptr<const push_message> own_message(IMG_STRUCT* img, const wish& wanted,
                                                std::atomic<size_t>& kept) {
    const bool in_parts = wanted.form == picture_form::parts;
    auto* message = new push_message(in_parts ? make_part(*img)
                                              : make_packet(*img, wanted.form == picture_form::bare_packets));
    if (wanted.with_documents) {
        const std::string document = picture_document(*img->pic);
        message->header = (in_parts ? http_push_part("text/xml", int64_t(document.size())) + document
                                    : packet(PACKET_XML, document)) +
                          message->header;
    }
    kept += img->total();
    return {message, [img, &kept](const push_message* sent) {
                delete sent;
                kept -= img->total();
                imgrequest_release_image_structure(img);
            }};
}

std::shared_ptr<const push_message> message_with(std::string bytes) {
    auto message = std::make_shared<push_message>();
    message->header = std::move(bytes);
    return message;
}

// Its text alone
std::shared_ptr<const push_message> text_part(IMG_STRUCT* img) {
    const std::string text = build_text_header(*img->pic, pic_header_text(img->pic));
    imgrequest_release_image_structure(img);
    return message_with(http_push_part("text/plain", int64_t(text.size())) + text);
}

class viewer : public picture_reader {
  public:
    explicit viewer(const wish& wanted) : wanted(wanted) {}

    void start(uint64_t cameras) { live = profile_attach_live(mask64(cameras), wanted.profile, *this); }
    void stop() { profile_detach_live(std::move(live)); } // afterwards nobody calls take() any more

  protected:
    bool is_due(const IMG_STRUCT& img) {
        const size_t camera = img.pic->camera().index() % MAX_CAMERAS;
        const uint64_t now = timerfn_now64();
        if (!(safe_get_live_cam_mask().bits() >> camera & 1)) {
            return false; // it was switched off meanwhile
        }
        if (img.pic->size <= 0) {
            return img.pic->size == PIC_CAMERA_FAILED && fail_rates[camera].take(now, wanted.fail_interval);
        }
        fail_rates[camera] = {};
        if (now < next || !rates[camera].take(now, wanted.interval)) {
            return false;
        }
        if (wanted.bit_rate > 0) {
            next = now + img.total() * 8000 / wanted.bit_rate;
        }
        return true;
    }

    const wish wanted;

  private:
    std::unique_ptr<live_attachment> live;
    std::array<pace, MAX_CAMERAS> rates;
    std::array<pace, MAX_CAMERAS> fail_rates;
    uint64_t next = 0; // when the bit rate allows another picture
};

// Not once its cameras were switched off
bool may_be_heard(const audio_block& sound, mask64 allowed_cameras) {
    return audio_channels_of(safe_get_live_cam_mask() & allowed_cameras).has(int(sound.header.channel));
}

class push_viewer : public viewer {
  public:
    using viewer::viewer;

    void run(int socket) {
        connection.emplace(socket, PICTURES_WAITING * std::popcount(wanted.cameras), SOUNDS_WAITING);
        if (!wanted.sounds.empty()) {
            sound.emplace(wanted.sounds, [this](const sound_block& block) { hear(*block); });
        }
        uint64_t left = wanted.duration > 0 ? wanted.duration : UINT64_MAX;
        uint64_t shown = wanted.dwell > 0 ? 0 : wanted.cameras;
        while (left > 0 && !connection->ended()) {
            const uint64_t time = wanted.dwell > 0 ? std::min<uint64_t>(left, wanted.dwell) : left;
            if (wanted.dwell > 0) {
                const uint64_t later = wanted.cameras & ~(shown | (shown - 1));
                shown = lowest(later ? later : wanted.cameras);
            }
            start(shown);
            connection->wait_end(time > INT32_MAX ? -1 : int(time));
            stop();
            left -= time;
        }
        if (!connection->ended()) {
            end();
            connection->wait_end(SINGLE_TIMEOUT);
        }
    }

  private:
    void end() {
        if (!std::exchange(finished, true)) {
            connection->finish(wanted.form == picture_form::parts ? message_with(http_push_close())
                                                                  : nullptr);
        }
    }

    void hear(const audio_block& block) {
        if (!may_be_heard(block, wanted.allowed)) {
            return;
        }
        const bool in_parts = wanted.form == picture_form::parts;
        connection->send_ahead(message_with(
            in_parts ? sound_part(audio_block_as_adpcm(block, coders[block.header.channel % coders.size()]))
                     : sound_packet(block, wanted.form == picture_form::bare_packets)));
    }

    bool has_room() override { return connection->has_room() && img_heap_has_room(kept); }

    bool take(IMG_STRUCT* img) override {
        const size_t camera = img->pic->camera().index() % MAX_CAMERAS;
        const bool is_key = img->pic->size <= 0 || vid_format_is_key(img->pic->vid_format);
        const bool usable = is_key || !(incomplete[camera] || wanted.key_only);
        if (finished || !usable || !is_due(*img)) {
            incomplete[camera] = true; // what follows builds on a picture that the client doesn't have
            imgrequest_release_image_structure(img);
            return true;
        }
        if (!has_room()) {
            return false;
        }
        incomplete[camera] = img->pic->size <= 0;
        if (connection->send(message_of(img)) && wanted.pictures > 0 && ++count >= wanted.pictures) {
            end();
        }
        return true;
    }

    std::shared_ptr<const push_message> message_of(IMG_STRUCT* img) {
        const bool is_usual = wanted.form == picture_form::parts && !wanted.with_documents;
        return wanted.text_only ? text_part(img)
               : is_usual       ? picture_part(img, kept)
                                : own_message(img, wanted, kept);
    }

    std::atomic<size_t> kept = 0; // bytes of pictures
    std::optional<push_connection> connection;
    std::optional<sound_subscription> sound;
    std::array<adpcm_state, AUDIO_CHANNELS + 1> coders; // of sound that comes as PCM
    std::array<bool, MAX_CAMERAS> incomplete = {};
    int count = 0;
    bool finished = false;
};

class single_viewer : public viewer {
  public:
    using viewer::viewer;
    ~single_viewer() override {
        if (picture) {
            imgrequest_release_image_structure(picture);
        }
    }

    IMG_STRUCT* wait() {
        start(wanted.cameras);
        std::unique_lock guard(lock);
        arrived.wait_for(guard, std::chrono::milliseconds(SINGLE_TIMEOUT),
                         [this] { return picture != nullptr; });
        guard.unlock();
        stop();
        return picture;
    }

  private:
    bool has_room() override { return true; }

    bool take(IMG_STRUCT* img) override {
        std::lock_guard guard(lock);
        if (picture || (img->pic->size <= 0 && img->pic->size != PIC_CAMERA_FAILED)) {
            imgrequest_release_image_structure(img);
            return true;
        }
        picture = img;
        arrived.notify_all();
        return true;
    }

    std::mutex lock;
    std::condition_variable arrived;
    IMG_STRUCT* picture = nullptr;
};

// His own task sends the datagrams: the newest picture as soon as the one before has left.
class datagram_viewer : public viewer {
  public:
    using viewer::viewer;
    ~datagram_viewer() override {
        if (picture) {
            imgrequest_release_image_structure(picture);
        }
    }

    void run(datagram_push& push) {
        const uint64_t end = wanted.duration > 0 ? timerfn_now64() + wanted.duration : UINT64_MAX;
        start(wanted.cameras);
        for (int left = wanted.pictures > 0 ? wanted.pictures : INT32_MAX;
             left > 0 && timerfn_now64() < end;) {
            IMG_STRUCT* img = next_picture();
            if (img && !push.send(bytes_of(*img))) {
                left = 0;
            }
            if (img) {
                --left;
                imgrequest_release_image_structure(img);
            }
        }
        stop();
    }

  private:
    bool has_room() override { return true; }

    bool take(IMG_STRUCT* img) override {
        const bool is_key = img->pic->size <= 0 || vid_format_is_key(img->pic->vid_format);
        std::lock_guard guard(lock);
        const bool builds_on_lost = !is_key && (picture || lost || wanted.key_only);
        if (builds_on_lost || !is_due(*img)) {
            lost = lost || builds_on_lost || !is_key;
            imgrequest_release_image_structure(img);
            return true;
        }
        lost = false;
        if (IMG_STRUCT* const older = std::exchange(picture, img)) {
            imgrequest_release_image_structure(older);
        }
        arrived.notify_all();
        return true;
    }

    IMG_STRUCT* next_picture() {
        std::unique_lock guard(lock);
        arrived.wait_for(guard, std::chrono::seconds(1), [this] { return picture != nullptr; });
        return std::exchange(picture, nullptr);
    }

    std::string bytes_of(const IMG_STRUCT& img) const {
        const pic_struct& header = *img.pic;
        const std::string_view text = pic_header_text(&header);
        std::string_view data = view(img.data(), img.size());
        if (header.size <= 0) {
            return camfail_picture(header, text);
        }
        if (wanted.form == picture_form::parts && vid_format_to_comp_type(header.vid_format) == 0) {
            return build_jfif_image(header, text, {img.data(), img.size()});
        }
        return picture_packet_lead(header, text, data, wanted.form == picture_form::bare_packets)
            .append(data);
    }

    std::mutex lock;
    std::condition_variable arrived;
    IMG_STRUCT* picture = nullptr;
    bool lost = false; // a picture on which the next ones lean
};

int send_single(web_answer& to, const wish& wanted) {
    single_viewer client(wanted);
    const IMG_STRUCT* img = client.wait();
    if (!img) {
        return 503;
    }
    const pic_struct& header = *img->pic;
    const std::string picture =
        header.size <= 0 ? camfail_picture(header, pic_header_text(&header))
                         : build_jfif_image(header, pic_header_text(&header), {img->data(), img->size()});
    return to.whole({"image/jpeg"}, picture);
}

int push(web_answer& to, const wish& wanted) {
    push_viewer client(wanted);
    const bool in_parts = wanted.form == picture_form::parts || wanted.text_only;
    const std::string head = in_parts ? http_push_header(to.client()) : packets_head();
    if (zq_write(to.connection(), head) > 0) {
        client.run(to.connection());
    }
    return 200;
}

int push_datagrams(web_answer& to, const wish& wanted, const datagram_wish& how) {
    const only_waiting waiting;
    datagram_push push(to.connection(), to.client().address, how);
    if (push.is_open()) {
        datagram_viewer(wanted).run(push);
    }
    return 200;
}

// Sound beside the connection, in datagrams to the client's machine: of one channel
class spoken_sound {
  public:
    spoken_sound(uint32_t peer, const wish& wanted)
        : allowed(wanted.allowed), voice(sound_speaker_to(peer)),
          sound(voice ? mask64::only(*wanted.sounds.begin()) : mask64(), [this](const sound_block& block) {
              if (may_be_heard(*block, allowed)) {
                  voice->speak(*block);
              }
          }) {}

  private:
    const mask64 allowed; // cameras
    const std::unique_ptr<sound_speaker> voice;
    const sound_subscription sound;
};

int display_pic(web_answer& to, const web_query<asked>& ask) {
    user_log_live(to.client(), cameras_asked(ask) & to.client().live_cameras);
    if (ask["slaveip"] != NO_UNIT) {
        return forward_pictures(
            to, {ask["slaveip"], "display_pic.cgi", ask.pieces(), int(ask.number("opchan", -1, INT32_MAX))});
    }
    wish wanted = read_wish(ask, to.client());
    if (wanted.cameras == 0 || wanted.profile < 0) {
        return 404;
    }
    const viewer_place place(to);
    if (!place) {
        return 503;
    }
    std::optional<spoken_sound> spoken;
    if (!wanted.sounds.empty() && !equal_without_case(ask["audmode"], "inline")) {
        spoken.emplace(to.client().address, wanted);
        wanted.sounds = {};
    }
    if (const int64_t port = ask.number("udp_port", INT32_MIN, UINT16_MAX); port != 0) {
        const auto size = size_t(ask.number("pkt_size", 0, UINT16_MAX));
        return push_datagrams(to, wanted, {int(port), size, wanted.bit_rate});
    }
    if (wanted.pictures == 1 && wanted.profile <= 2 && wanted.form == picture_form::parts &&
        !wanted.text_only) {
        wanted.cameras = lowest(wanted.cameras);
        return send_single(to, wanted);
    }
    return push(to, wanted);
}

// The text of the cameras' pictures, without a camera that of all
int image_text(web_answer& to, const web_query<text_asked>& ask) {
    wish wanted;
    wanted.text_only = true;
    wanted.interval = uint32_t(ask.number("updatetime", 0, INT32_MAX));
    wanted.profile = get_trans_profile_number("lo", false);
    const mask64 chosen = ask.mask("seq") | mask64::only(int(ask.number("cam", 0, MAX_CAMERAS)));
    const mask64 allowed = safe_get_live_cam_mask() & to.client().live_cameras;
    wanted.cameras = (chosen.empty() ? allowed : chosen & allowed).bits();
    user_log_live(to.client(), mask64(wanted.cameras));
    if (wanted.cameras == 0 || wanted.profile < 0) {
        return 404;
    }
    const viewer_place place(to);
    return place ? push(to, wanted) : 503;
}

} // namespace

void live_pictures_init() {
    web_cgi_register("display_pic.cgi", display_pic, cgi_effect::shows);
    web_cgi_register("display_pic.asf", display_pic, cgi_effect::shows);
    web_cgi_register("imgtext.cgi", image_text, cgi_effect::reads);
}
