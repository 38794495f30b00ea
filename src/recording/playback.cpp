#include "recording/playback.h"

#include "base/number.h"
#include "base/pace.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "recording/soundtrack.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <mutex>

namespace {

constexpr int64_t LONGEST_WAIT = 2000; // ms between two pictures, however long nothing was recorded
constexpr int64_t BEHIND = 300;        // a picture so late isn't shown any more
constexpr int64_t TOO_SLOW = 1000;     // only pictures that need no others are decoded until it has caught up
constexpr int64_t FAR_BEHIND = 3000;   // what is due is looked for anew
constexpr int64_t FOLLOW = 100;        // between two looks for what has been recorded meanwhile
constexpr int SHORTEST_INTERVAL = 40;  // between two pictures of a camera, however fast it goes
constexpr int LONGEST_GROUP = 10000;   // entries of all cameras up to the next key picture of one
constexpr uint32_t SLOWEST = 200;      // however late, a picture of each camera so often
constexpr int MOST_THREADS = 4;        // that convert the pictures of several cameras
constexpr size_t MOST_COMING = 8;      // pictures that are being converted
constexpr int64_t SOUND_AHEAD = 200;   // so much earlier it is sent
constexpr int64_t SOUND_STOCK = 1500;  // of it is there before pictures begin that are just being recorded

struct replay_counters {
    std::atomic<int> sessions = 0; // now
    std::atomic<uint32_t> started = 0;
    std::atomic<uint32_t> shown = 0;
    std::atomic<uint32_t> late = 0; // pictures passed because they were overdue
    std::atomic<uint32_t> broken = 0;
} counters;

std::atomic<bool> debug = false;
sv_text<16> fast_forward_audio("0,1"); // whether it is heard, and up to which multiple of real time

bool is_heard(const replay_wish& wish) {
    if (wish.control != replay_control::forward) {
        return wish.control == replay_control::play && wish.speed == 100;
    }
    const std::string setting = fast_forward_audio.get();
    std::string_view rest = setting;
    const bool wanted = take_number(rest).value_or(0) != 0;
    rest.remove_prefix(std::min<size_t>(1, rest.size()));
    return wanted && wish.speed <= 100 * std::clamp(take_number(rest).value_or(1), 1, 1000);
}

// When pictures are due: by their own times from the first one on, without long pauses.
class schedule {
  public:
    explicit schedule(int speed) : speed(speed) {}

    int64_t due(int64_t clock) {
        const int64_t now = int64_t(timerfn_now64());
        if (speed == 0) {
            return now;
        }
        if (!running) {
            begin(clock, now);
        }
        int64_t time = start_time + (clock - start_clock) * 100 / speed;
        if (time > last + LONGEST_WAIT) {
            log_printf(LOG_DEBUG, "REP_SERV: Limiting long pacing delay to %d secs from %d\n",
                       int(LONGEST_WAIT / 1000), int((time - last) / 1000));
            time = std::max(last, now) + LONGEST_WAIT;
            begin(clock, time);
        }
        last = std::max(last, time);
        return time;
    }

    bool is_running() const { return running; }
    int64_t clock_now() const { return start_clock + (int64_t(timerfn_now64()) - start_time) * speed / 100; }
    void restart() { running = false; }

  private:
    void begin(int64_t clock, int64_t time) {
        running = true;
        start_clock = clock;
        start_time = last = time;
    }

    const int speed; // percent; below 0: backwards
    bool running = false;
    int64_t start_clock = 0;
    int64_t start_time = 0;
    int64_t last = 0;
};

class player {
  public:
    player(const replay_wish& wanted, const replay_client& receiver)
        : wish(wanted), client(receiver), direction(wanted.control == replay_control::rewind ? -1 : 1),
          threads(threads_for(wanted)),
          reader(wanted.cameras, wanted.domain, kind_for(wanted), wanted.halvings, threads),
          plan(direction * wanted.speed),
          end(wanted.duration > 0 ? timerfn_now64() + uint64_t(wanted.duration) : UINT64_MAX) {
        if (client.hear && is_heard(wanted)) {
            for (const int channel : wanted.sounds) {
                tracks.emplace_back(channel, wanted.domain);
            }
        }
        cut_off.fill(wish.as_stored);
    }

    bool run() {
        const bool stands = wish.control == replay_control::stop;
        const bool found = !wish.text.empty() ? find_text() : stands || find(wish.clock);
        if (!found) {
            return false;
        }
        if (stands) {
            return show_moment();
        }
        while (is_wanted() && client.idle()) {
            if (reader.step(direction)) {
                serve();
            } else if (direction > 0) { // recording goes on, and all that comes is wanted
                wish.clock = 0;
                plan.restart();
                wait_until(int64_t(timerfn_now64()) + FOLLOW);
            } else {
                log_printf(LOG_DEBUG, "REP_SERV: reached end of image data\n");
                break;
            }
        }
        while (!left && !coming.empty()) {
            show_next();
        }
        return shown > 0;
    }

  private:
    static int threads_for(const replay_wish& wish) {
        const bool goes_on = wish.control != replay_control::stop && wish.pictures == 0 && !wish.as_stored;
        return goes_on && wish.cameras.count() > 1 ? std::min<int>(wish.cameras.count(), MOST_THREADS) : 0;
    }

    static replay_kind kind_for(const replay_wish& wish) {
        const bool backwards = wish.control == replay_control::rewind;
        if (wish.as_stored) {
            const bool in_order = !backwards && wish.control != replay_control::stop && wish.speed <= 100;
            return in_order && !wish.keys_only ? replay_kind::as_stored : replay_kind::alone_as_stored;
        }
        const bool fast = backwards || wish.speed > 200;
        return fast && wish.pictures != 1 ? replay_kind::alone : replay_kind::every;
    }

    bool is_wanted() const {
        return !left && (wish.pictures == 0 || shown < wish.pictures) && timerfn_now64() < end;
    }

    // Pictures are found by whole seconds; those on the wrong side of the time are passed.
    bool find(int64_t clock) { return reader.find(direction > 0 ? clock : clock + 1000); }

    // Whichever way it goes on, it begins with the picture that carries the text.
    bool find_text() {
        const auto from = int32_t(wish.clock / 1000);
        const int64_t end = int64_t(from) + wish.text_window;
        const int32_t to = wish.text_window > 0 ? int32_t(std::min<int64_t>(end, INT32_MAX)) : 0;
        if (!reader.find_text(wish.text, from, to)) {
            log_printf(LOG_DEBUG, "REP_SERV: failed to find picture with text %s at time %d\n",
                       wish.text.c_str(), from);
            return false;
        }
        wish.clock = reader.clock() + (direction < 0);
        return true;
    }

    // Of each camera the picture nearest to the time; the one with the text comes first
    bool show_moment() {
        mask64 cameras = wish.cameras;
        if (!wish.text.empty() && reader.step(1)) {
            cameras.remove(reader.camera());
            show_or_next_key(reader.camera());
        }
        for (const int camera : cameras) {
            if (is_wanted() && reader.find(wish.clock, camera) && reader.step(1)) {
                show_or_next_key(camera);
            }
        }
        return shown > 0;
    }

    // The oldest pictures may lean on one that is gone.
    void show_or_next_key(int camera) {
        const int before = shown;
        show();
        for (int steps = LONGEST_GROUP; steps > 0 && shown == before && reader.step(1); --steps) {
            if (reader.camera() == camera && !is_predicted()) {
                show();
            }
        }
    }

    bool is_predicted() const { return reader.entry().flags & (INDEX_MP4_P | INDEX_PREDICTED); }

    // Whoever decodes the recorded video himself can't follow what comes behind it.
    void pass(int camera) {
        cut_off[size_t(camera)] = wish.as_stored;
        reader.pass();
    }

    void leave_out(int camera) {
        cut_off[size_t(camera)] = true;
        reader.leave_out();
    }

    void serve() {
        const int64_t clock = reader.clock();
        const bool is_before = direction > 0 ? clock < wish.clock : clock >= wish.clock;
        const int camera = std::clamp(reader.camera(), 0, MAX_CAMERAS);
        if (is_before) {
            reader.pass();
            return;
        }
        if (wish.pictures == 1) {
            show();
            return;
        }
        if (is_predicted() && cut_off[size_t(camera)]) {
            if (wish.as_stored) {
                log_printf(LOG_DEBUG, "REP_SERV: Expected I-frame for first pic, skipping\n");
            }
            leave_out(camera);
            return;
        }
        await_sound(clock);
        const int64_t due = plan.due(clock);
        // Who takes them as fast as he can misses none.
        const int64_t late = wish.speed == 0 ? 0 : int64_t(timerfn_now64()) - due;
        if (late > FAR_BEHIND) {
            wish.clock = plan.clock_now();
            find(wish.clock);
            cut_off.fill(true);
            plan.restart();
        } else if (late > TOO_SLOW && is_predicted()) {
            ++counters.late;
            leave_out(camera);
        } else if (late > BEHIND && !overdue[size_t(camera)].take(timerfn_now64(), SLOWEST)) {
            ++counters.late;
            pass(camera);
        } else if (wish.speed > 100 && !rates[size_t(camera)].take(uint64_t(due), SHORTEST_INTERVAL)) {
            pass(camera);
        } else if (wait_until(due)) {
            cut_off[size_t(camera)] = false;
            show();
        }
    }

    void show() {
        if (threads > 0) {
            coming.push_back(reader.begin_reading());
            if (coming.size() > MOST_COMING) {
                show_next();
            }
            return;
        }
        replayed_picture picture;
        if (reader.read(picture)) {
            show(picture);
        } else {
            ++counters.broken;
        }
    }

    void show_next() {
        const std::optional<replayed_picture> picture = coming.front().get();
        coming.pop_front();
        if (picture) {
            show(*picture);
        } else {
            ++counters.broken;
        }
    }

    void show(const replayed_picture& picture) {
        if (debug) {
            log_printf(LOG_DEBUG, "REP_SERV: camera %d, %d.%03u\n", picture.header.cam,
                       picture.header.session_time, picture.header.ms % 1000);
        }
        left = !client.show(picture);
        ++shown;
        ++counters.shown;
    }

    void hear() {
        if (!plan.is_running()) {
            return;
        }
        const int64_t clock = plan.clock_now();
        for (sound_track& track : tracks) {
            while (const std::optional<audio_block> block = track.next(clock, clock + SOUND_AHEAD)) {
                client.hear(*block);
            }
        }
    }

    void await_sound(int64_t clock) {
        const int64_t before = clock + (plan.is_running() ? SOUND_AHEAD : SOUND_STOCK);
        while (std::ranges::any_of(tracks, [&](auto& track) { return track.is_coming(clock, before); })) {
            plan.restart();
            if (!wait_until(int64_t(timerfn_now64()) + FOLLOW)) {
                return;
            }
        }
    }

    bool wait_until(int64_t time) {
        hear();
        for (int64_t now = int64_t(timerfn_now64()); now < time; now = int64_t(timerfn_now64())) {
            if (left || !client.idle()) {
                left = true;
                return false;
            }
            if (!coming.empty()) {
                show_next();
                continue;
            }
            timerfn_sleep(int(std::min(time - now, FOLLOW)));
            hear();
        }
        return is_wanted();
    }

    replay_wish wish;
    const replay_client& client;
    const int direction;
    const int threads;
    replay_reader reader;
    std::deque<std::future<std::optional<replayed_picture>>> coming;
    schedule plan;
    const uint64_t end;
    std::deque<sound_track> tracks;
    std::array<pace, MAX_CAMERAS + 1> rates;
    std::array<pace, MAX_CAMERAS + 1> overdue;
    std::array<bool, MAX_CAMERAS + 1> cut_off; // from the last picture: one that needs no others is next
    int shown = 0;
    bool left = false;
};

void replay_statistics(tn_session&) {
    console_printf("Sessions %d, started %u\r\nPictures shown %u, late %u, broken %u\r\n",
                   counters.sessions.load(), counters.started.load(), counters.shown.load(),
                   counters.late.load(), counters.broken.load());
}

void replay_debug(tn_session& session) {
    const std::string_view argument = tn_cmd_arguments(session);
    if (argument == "0" || argument == "1") {
        debug = argument == "1";
        console_printf(debug ? "Enabling replay server debug messages\r\n"
                             : "Disabling replay server debug messages\r\n");
    } else {
        console_printf(argument.empty() ? "No parameter specified (1:Debug On, 0:Debug Off)\r"
                                        : "Usage: REPLAYDEBUG <1 | 0>\r");
    }
}

struct position {
    int64_t clock = 0;
    uint64_t turn = 0;
    uint64_t used = 0;
};

constexpr size_t MOST_POSITIONS = 512;
std::mutex positions_lock;
std::map<int, position>& positions = *new std::map<int, position>;
uint64_t last_turn = 0;

void forget_oldest() {
    const auto oldest =
        std::ranges::min_element(positions, {}, [](const auto& row) { return row.second.used; });
    positions.erase(oldest);
}

uint64_t take_turn(int id) {
    std::lock_guard guard(positions_lock);
    ++last_turn;
    if (id != 0) {
        if (positions.size() >= MOST_POSITIONS && !positions.contains(id)) {
            forget_oldest();
        }
        position& own = positions[id];
        own.turn = last_turn;
        own.used = timerfn_now64();
    }
    return last_turn;
}

} // namespace

bool replay_run(const replay_wish& wish, const replay_client& client) {
    if (wish.text.empty() && wish.clock <= 0) {
        return false;
    }
    ++counters.started;
    ++counters.sessions;
    const bool found = player(wish, client).run();
    --counters.sessions;
    return found;
}

void replay_init() {
    tn_cmd_add("REP_STATS", replay_statistics, "Replay statistics\r\n");
    tn_cmd_add("REPLAYDEBUG", replay_debug, "Replay server debug messages on (1), off (0)\r\n");
    create_sysvars<SV_SYSTEM>({{"FFWD_AUDIO", fast_forward_audio}});
}

shared_position::shared_position(int id) : id(id), turn(take_turn(id)) {}

int64_t shared_position::clock() const {
    return replay_position(id);
}

void shared_position::set(int64_t clock) {
    std::lock_guard guard(positions_lock);
    const auto own = positions.find(id);
    if (own != positions.end() && own->second.turn == turn) {
        own->second.clock = clock;
        own->second.used = timerfn_now64();
    }
}

bool shared_position::is_taken() const {
    std::lock_guard guard(positions_lock);
    const auto own = positions.find(id);
    return id != 0 && (own == positions.end() || own->second.turn != turn);
}

int64_t replay_position(int id) {
    std::lock_guard guard(positions_lock);
    const auto known = positions.find(id);
    return known == positions.end() ? 0 : known->second.clock;
}
