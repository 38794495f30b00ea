#pragma once

// One client's replay: which pictures he gets, and when. Playing goes by the recorded times, for all cameras
// alike; a client or a unit that falls behind goes on with what is due.

#include "pictures/audioblock.h"
#include "recording/replay.h"

#include <atomic>
#include <functional>
#include <string>

enum class replay_control { stop, play, forward, rewind };

struct replay_wish {
    mask64 cameras;
    replay_control control = replay_control::stop;
    int64_t clock = 0;      // where it begins, in ms since 1970 UTC
    int pictures = 0;       // 0: no limit
    int speed = 100;        // percent of real time; 0: as fast as the client takes them
    int64_t duration = 0;   // ms, 0: no limit
    bool as_stored = false; // in the recorded codecs
    bool keys_only = false; // of these, only pictures that need no others
    domain_selector domain = domain_selector::any;
    int halvings = 0;   // of pictures that are converted
    mask64 sounds = {}; // channels that he hears where pictures go by their times

    std::string text = {}; // of an alarm: where it begins, at the first picture that carries it
    int text_window = 0;   // seconds, 0: no limit
};

// A client's call for each picture; false: he has left. Without one, `idle` is asked now and then.
struct replay_client {
    std::function<bool(const replayed_picture& picture)> show;
    std::function<bool()> idle;
    std::function<void(const audio_block& sound)> hear = {};
};

void replay_init(); // registers the commands REP_STATS and REPLAYDEBUG, and FFWD_AUDIO

// Returns when the client has left, or has all that he asked for. False: there is no such picture.
bool replay_run(const replay_wish& wish, const replay_client& client);

// Clients who share an identifier share a position. The one who comes ends the one before.
class shared_position {
  public:
    explicit shared_position(int id); // 0: of nobody else

    int64_t clock() const; // 0: none yet
    void set(int64_t clock);
    bool is_taken() const; // by a later one

  private:
    const int id;
    const uint64_t turn;
};
int64_t replay_position(int id); // 0: unknown
