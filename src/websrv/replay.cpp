#include "websrv/replay.h"

#include "base/text.h"
#include "hub/cgi.h"
#include "hub/sysvar.h"
#include "logs/userlog.h"
#include "net/listener.h"
#include "net/response.h"
#include "net/socket.h"
#include "net/zqsock.h"
#include "os/clock.h"
#include "os/thread.h"
#include "pictures/audiochannels.h"
#include "pictures/packets.h"
#include "pictures/pictext.h"
#include "pictures/sound.h"
#include "recording/movie.h"
#include "unit/unitclock.h"
#include "video/converter.h"
#include "websrv/forwarding.h"
#include "websrv/replaystream.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <set>

namespace {

int tell_about(web_answer& to, const replay_wish& wish) {
    const replay_client client = {[&](const replayed_picture& picture) {
                                      return to.write(build_text_header(picture.header, picture.text));
                                  },
                                  [&] { return to.connected(); }};
    if (to.begin({"text/plain"})) {
        replay_run(wish, client);
    }
    return 200;
}

// The numbers that clients gave to their films, until these have arrived
std::mutex films_lock;
std::multiset<int64_t>& films = *new std::multiset<int64_t>;

std::string films_under_way() {
    std::lock_guard guard(films_lock);
    std::string numbers;
    for (const int64_t film : films) {
        numbers += (numbers.empty() ? "" : ",") + std::to_string(film);
    }
    return numbers;
}

class film_under_way {
  public:
    film_under_way(int socket, int64_t number) : socket(socket) {
        std::lock_guard guard(films_lock);
        place = films.insert(number);
    }
    ~film_under_way() {
        socket_wait_delivered(socket);
        std::lock_guard guard(films_lock);
        films.erase(place);
    }
    film_under_way(const film_under_way&) = delete;
    film_under_way& operator=(const film_under_way&) = delete;

  private:
    const int socket;
    std::multiset<int64_t>::iterator place;
};

int send_movie(web_answer& to, const replay_wish& wish, bool silent) {
    const movie_wish film = {.camera = *wish.cameras.begin(),
                             .clock = wish.clock,
                             .duration = wish.duration > 0 ? wish.duration : INT64_MAX / 2,
                             .domain = wish.domain,
                             .sound =
                                 silent ? 0 : audio_channel_of(camera_number(*wish.cameras.begin())) + 1};
    const auto begin = [&](int64_t local, const std::string& name) {
        return to.begin(
            {.type = "video/x-ms-asf", .file_name = name + utc_time_text(local, " %Y-%m-%d %H-%M-%S.asf")});
    };
    const auto write = [&](std::span<const uint8_t> data) {
        return to.write({reinterpret_cast<const char*>(data.data()), data.size()});
    };
    return record_movie(film, {begin, write}) || to.has_begun() ? 200 : 404;
}

// Recorded sound in datagrams to the client's machine. It comes in long blocks, and goes on as if somebody
// spoke.
class spoken_recording {
  public:
    explicit spoken_recording(uint32_t peer) : voice(sound_speaker_to(peer)) {
        if (voice) {
            thread.start("replay sound", [this] { run(); });
        }
    }
    ~spoken_recording() {
        std::unique_lock guard(lock);
        ended = true;
        changed.notify_all();
        guard.unlock();
        thread.join();
    }

    void speak(const audio_block& block) {
        const std::vector<int16_t> samples = audio_block_samples(block);
        const size_t most = size_t(audio_type_sample_rate(block.header.type)) / 20 & ~size_t(1);
        std::lock_guard guard(lock);
        for (size_t at = 0; at < samples.size() && waiting.size() < MOST_WAITING; at += most) {
            const size_t count = std::min(most, samples.size() - at);
            audio_block& piece = waiting.emplace_back();
            piece.header.type = audio_type_as_adpcm(block.header.type);
            piece.data.resize(ADPCM_BLOCK_HEADER + (count + 1) / 2);
            piece.header.size = uint32_t(adpcm_encode_block(&samples[at], piece.data.data(), count, coder));
        }
        changed.notify_all();
    }

  private:
    static constexpr size_t MOST_WAITING = 100; // 5 s, for a client who is often late

    void run() {
        std::unique_lock guard(lock);
        for (os_clock::time_point due;;) {
            changed.wait(guard, [this] { return ended || !waiting.empty(); });
            if (os_wait_until(changed, guard, due, [this] { return ended; })) {
                return;
            }
            const audio_block piece = std::move(waiting.front());
            waiting.pop_front();
            guard.unlock();
            voice->speak(piece);
            const std::chrono::milliseconds length(audio_block_length(piece.header));
            due = std::max(due, os_clock::now() - length) + length;
            guard.lock();
        }
    }

    const std::unique_ptr<sound_speaker> voice;
    std::mutex lock;
    std::condition_variable changed;
    std::deque<audio_block> waiting;
    adpcm_state coder;
    bool ended = false;
    joined_thread thread;
};

// By cameras: each takes one of the 256 converters, and keeps it for a moment after its place is taken.
viewer_room& converting = *new viewer_room(200);

int replay_pic(web_answer& to, const replay_question& ask) {
    replay_tell_user_log(ask, to.client());
    if (ask["slaveip"] != NO_UNIT) {
        return forward_pictures(
            to, {ask["slaveip"], "replay_pic.cgi", ask.pieces(), int(ask.number("opchan", -1, INT32_MAX))});
    }
    if (!equal_without_case(ask["data_src"], "hdd")) {
        return 501;
    }
    replay_stream stream(ask, to.client().replay_cameras, false);
    if (stream.wish().cameras.empty()) {
        return 403;
    }
    if (!stream.is_possible()) {
        return 404;
    }
    const bool converts = !stream.wish().as_stored;
    const viewer_place place(to, converts ? converting : picture_viewers,
                             converts ? size_t(stream.wish().cameras.count()) : 1);
    if (!place || (converts && !picture_converter::has_place())) {
        return 503;
    }
    const only_waiting waiting;
    if (ask.number("query_only") == 1) {
        return tell_about(to, stream.wish());
    }
    if (equal_without_case(ask["format"], "asf")) {
        const bool silent = ask.given("audio") && equal_without_case(ask["audio"], "off");
        const film_under_way film(to.socket, ask.number("id"));
        return send_movie(to, stream.wish(), silent);
    }
    if (stream.is_single()) {
        const std::string picture = stream.picture([&to] { return to.connected(); });
        return picture.empty() ? 404 : to.whole({"image/jpeg"}, picture);
    }
    const int socket = to.connection();
    const auto write = [socket](std::string_view piece) { return zq_write(socket, piece) >= 0; };
    const std::string head = stream.sends_packets() ? packets_head() : http_push_header(to.client());
    std::optional<spoken_recording> spoken;
    if (stream.is_spoken()) {
        spoken.emplace(to.client().address);
    }
    if (write(head)) {
        stream.run(
            write, [socket] { return zq_is_connected(socket); },
            [&spoken](const audio_block& sound) { spoken->speak(sound); });
    }
    return 200;
}

constexpr web_argument reptime_asked[] = {{"id", "0"}, {"format", "html"}};

int get_reptime(web_answer& to, const web_query<reptime_asked>& ask) {
    const std::string seconds = std::to_string(replay_position(int(ask.number("id"))) / 1000);
    return equal_without_case(ask["format"], "html") ? to.html(seconds) : to.text(seconds);
}

constexpr web_argument arc_asked[] = {{"seq", "0"}, {"time", "0"},   {"local", "0"},   {"timerange", "0"},
                                      {"filename"}, {"seq_hi", "0"}, {"domain", "any"}};

int arc_pic(web_answer& to, const web_query<arc_asked>& ask) {
    replay_wish wish;
    const mask64 cameras = ask.mask("seq") | mask64(0, ask.mask("seq_hi").low);
    wish.cameras = cameras & to.client().replay_cameras;
    if (wish.cameras.empty()) {
        return cameras.empty() ? 404 : 403;
    }
    wish.cameras = mask64::only(*wish.cameras.begin());
    wish.clock = replay_start(ask["time"], ask["local"]);
    user_log_replay(to.client(), wish.cameras, "", wish.clock / 1000);
    wish.domain = replay_domain(ask["domain"]);
    wish.pictures = 1;
    std::string jpeg;
    const auto show = [&](const replayed_picture& picture) {
        jpeg = build_jfif_image(picture.header, picture.text, picture.data);
        return true;
    };
    if (!replay_run(wish, {show, [] { return true; }})) {
        return 404;
    }
    const std::string name = ask["filename"].empty() ? "picture.jpg" : ask["filename"];
    return to.whole({.type = "image/jpeg", .file_name = name}, jpeg);
}

} // namespace

void replay_pictures_init() {
    replay_init();
    create_sysvar(SV_VIEWERS, {"films_under_way", sv_get_text(films_under_way), SV_NO_STORE});
    web_cgi_register("replay_pic.cgi", replay_pic, cgi_effect::shows);
    web_cgi_register("get_reptime.cgi", get_reptime, cgi_effect::reads);
    web_cgi_register("arc_pic.cgi", arc_pic, cgi_effect::shows);
}
