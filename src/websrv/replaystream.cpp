#include "websrv/replaystream.h"

#include "base/text.h"
#include "logs/userlog.h"
#include "net/response.h"
#include "os/log.h"
#include "pictures/audiochannels.h"
#include "pictures/jfif.h"
#include "pictures/packets.h"
#include "pictures/pictext.h"
#include "recording/ciphers.h"
#include "recording/keys.h"
#include "sysvars/shared.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <array>

namespace {

bool is(const std::string& text, std::string_view word) {
    return equal_without_case(text, word);
}

mask64 channels_wanted(const replay_question& ask, mask64 shown, mask64 allowed) {
    const mask64 chosen = ask.mask("audmask");
    if (is(ask["audmode"], "inline")) {
        return audio_replayed_for(chosen, shown, allowed);
    }
    const mask64 channels = chosen.empty() ? audio_channels_for(chosen, shown, allowed)
                                           : audio_replayed_for(chosen, shown, allowed);
    if (channels.count() <= 1) {
        return channels;
    }
    log_printf(LOG_DEBUG, "REP_SERV: Warning, requested to send more than one audio channel in UDP mode\n");
    return mask64::only(*channels.begin());
}

mask64 cameras_asked(const replay_question& ask) {
    const mask64 chosen = ask.mask("seq");
    return chosen.empty() ? mask64::first(MAX_CAMERAS) : chosen;
}

replay_wish read_wish(const replay_question& ask, mask64 cameras) {
    replay_wish wish;
    wish.cameras = cameras & cameras_asked(ask);
    wish.clock = replay_start(ask["time"], ask["local"]);
    wish.pictures = int(ask.number("fields", 0, INT32_MAX));
    wish.duration = ask.number("duration", 0, INT32_MAX) * 1000;
    wish.domain = replay_domain(ask["domain"]);
    wish.halvings = is(ask["res"], "med") ? 1 : is(ask["res"], "lo") ? 2 : 0;
    if (is(ask["audio"], "on")) {
        wish.sounds = channels_wanted(ask, wish.cameras, cameras);
    }
    wish.text = ask["text"];
    wish.text_window = int(ask.number("timerange", 0, 24 * 366)) * 3600;
    const int multiple = int(ask.number("ffmult", 1, 1000));
    const int rate = int(ask.number("rate", 0, 99));
    if (is(ask["control"], "play")) {
        wish.control = replay_control::play;
        wish.speed = rate == 0 ? 100 : rate == 1 ? 0 : rate;
    } else if (is(ask["control"], "ffwd") || is(ask["control"], "rwnd")) {
        wish.control = is(ask["control"], "ffwd") ? replay_control::forward : replay_control::rewind;
        wish.speed = multiple * 100;
    }
    return wish;
}

std::string no_image(int camera, int64_t clock) {
    std::vector<uint8_t> file;
    jfif_load_file("/appdrive/webpages/images/noimage.jpg", file);
    return rebuild_jpeg_text_header(file, {.cam = camera,
                                           .time = int32_t(clock / 1000),
                                           .utc_offset = utc_offset_at(clock / 1000) / 60,
                                           .locale = safe_get_locale(),
                                           .name = "Noimage",
                                           .frame_number = 0,
                                           .more = "Site-Id: " + safe_get_site_id() + "\r\n"});
}

} // namespace

domain_selector replay_domain(const std::string& name) {
    return is(name, "primary")     ? domain_selector::primary
           : is(name, "secondary") ? domain_selector::secondary
                                   : domain_selector::any;
}

int64_t replay_start(const std::string& time, const std::string& local) {
    const int64_t own = moment_from_text(local).value_or(0);
    const int64_t asked = own > 1 ? own : moment_from_text(time).value_or(0);
    return (own > 0 ? utc_of_local(asked) : asked) * 1000;
}

void replay_tell_user_log(const replay_question& ask, const web_client& viewer) {
    constexpr size_t LONGEST = 9;
    std::string control = ask.given("control") ? ask["control"].substr(0, LONGEST) : "";
    if (ask.number("query_only") == 1) {
        return;
    }
    const bool back = is(control, "rwnd");
    if ((back || is(control, "ffwd")) && ask.number("fields") == 1) {
        control = back ? "Frame RWD" : "Frame ADV";
    } else if (back || is(control, "ffwd")) {
        control = (control + " x" + std::to_string(ask.number("ffmult", 1, INT32_MAX))).substr(0, LONGEST);
    }
    user_log_replay(viewer, cameras_asked(ask) & viewer.replay_cameras, control,
                    replay_start(ask["time"], ask["local"]) / 1000);
}

replay_stream::replay_stream(const replay_question& ask, mask64 cameras, bool packets)
    : wanted(read_wish(ask, cameras)), position(int(ask.number("id"))), packets(packets) {
    minimal = is(ask["txmode"], "minimal");
    speaks = !wanted.sounds.empty() && !is(ask["audmode"], "inline");
    this->packets |= minimal || is(ask["txmode"], "binary");
    const bool plays = wanted.control != replay_control::stop;
    wanted.as_stored = is(ask["format"], "mp4") || (this->packets && plays && is(ask["format"], "default"));
    wanted.keys_only = is(ask["pframes"], "off");
    if (wanted.keys_only) {
        log_printf(LOG_DEBUG, "REP_SERV: selecting I-frame only MP4 playback stream\n");
    }
    tells = ask.number("xml") == 1;
    if (wanted.clock == 0) { // on from the picture that was shown last
        wanted.clock = position.clock() + (wanted.control == replay_control::rewind ? 0 : 1);
    }
    if (!is(ask["crypto"], "none")) {
        const cipher_row* row = cipher_by_name(ask["crypto"]);
        log_printf(LOG_DEBUG, row ? "REP_SERV: selected %s cipher\n" : "REP_SERV: unknown cipher %s\n",
                   ask["crypto"].c_str());
        possible = row;
        cipher = row ? row->code : 0;
    }
}

bool replay_stream::is_single() const {
    return wanted.pictures == 1 && !packets && !wanted.as_stored && cipher == 0;
}

std::string replay_stream::part(replayed_picture picture) const {
    if (cipher != 0 && !encipher_sent(picture.header, cipher, picture.data)) {
        return "";
    }
    const std::string document = tells ? picture_document(picture.header) : "";
    const bool is_file = vid_format_to_comp_type(picture.header.vid_format) == 0 && (!packets || minimal);
    if (is_file && jfif_find_eoi(picture.data) != int(picture.data.size())) {
        picture.data.insert(picture.data.end(), {0xFF, 0xD9});
    }
    std::string_view data(reinterpret_cast<const char*>(picture.data.data()), picture.data.size());
    std::string part = !tells    ? ""
                       : packets ? packet(PACKET_XML, document)
                                 : http_push_part("text/xml", int64_t(document.size())) + document;
    part += packets ? picture_packet_lead(picture.header, picture.text, data, minimal)
                    : picture_part_lead(picture.header, picture.text, data);
    return part.append(data);
}

void replay_stream::run(const std::function<bool(std::string_view piece)>& write,
                        const std::function<bool()>& idle, const sound_taker& speak) {
    const auto show = [&](const replayed_picture& picture) {
        const std::string piece = position.is_taken() ? "" : part(picture);
        position.set(picture.clock());
        return !piece.empty() && write(piece);
    };
    std::array<adpcm_state, AUDIO_CHANNELS + 1> coders; // of sound that was recorded as PCM
    const sound_taker send = [&](const audio_block& sound) {
        write(packets
                  ? sound_packet(sound, minimal)
                  : sound_part(audio_block_as_adpcm(sound, coders[sound.header.channel % coders.size()])));
    };
    if (!replay_run(wanted, {show, [&] { return !position.is_taken() && idle(); }, speaks ? speak : send})) {
        const std::string jpeg = no_image(*wanted.cameras.begin(), wanted.clock);
        write(packets ? packet(PACKET_JPEG, jpeg)
                      : http_push_part("image/jpeg", int64_t(jpeg.size())) + jpeg);
    }
    if (!packets) {
        write(http_push_close());
    }
}

std::string replay_stream::picture(const std::function<bool()>& idle) {
    std::string jpeg;
    const auto show = [&](const replayed_picture& picture) {
        jpeg = build_jfif_image(picture.header, picture.text, picture.data);
        position.set(picture.clock());
        return true;
    };
    const bool found = replay_run(wanted, {show, idle});
    return found ? jpeg : no_image(*wanted.cameras.begin(), wanted.clock);
}
