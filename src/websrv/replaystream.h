#pragma once

// What a client may ask of recordings, and the form in which their pictures travel to him.

#include "hub/cgi.h"
#include "recording/playback.h"

#include <functional>
#include <string>

inline constexpr web_argument replay_asked[] = {{"fields", "0"},
                                                {"seq", "0"},
                                                {"id", "0"},
                                                {"control", "stop"},
                                                {"time", "0"},
                                                {"local", "0"},
                                                {"rate", "0"},
                                                {"text"},
                                                {"timerange", "2"},
                                                {"audio", "off"},
                                                {"audmode", "udp"},
                                                {"audmask", "0"},
                                                {"ffmult", "0"},
                                                {"duration", "0"},
                                                {"res", "hi"},
                                                {"pkt_size", "0"},
                                                {"udp_port", "0"},
                                                {"format", "default"},
                                                {"txmode", "default"},
                                                {"segmask", "0"},
                                                {"slaveip", "0.0.0.0"},
                                                {"opchan", "-1"},
                                                {"proxymode", "transient"},
                                                {"proxyretry", "0"},
                                                {"query_only", "0"},
                                                {"pframes", "auto"},
                                                {"data_src", "hdd"},
                                                {"arch_cam", "1"},
                                                {"crypto", "NONE"},
                                                {"xml", "0"},
                                                {"domain", "any"}};
using replay_question = web_query<replay_asked>;

// "local" is the time itself when it is larger than 1, else it says which clock "time" goes by. In ms since
// 1970 UTC.
int64_t replay_start(const std::string& time, const std::string& local);
domain_selector replay_domain(const std::string& name); // "primary", "secondary", or any

void replay_tell_user_log(const replay_question& ask, const web_client& viewer);

class replay_stream {
  public:
    using sound_taker = std::function<void(const audio_block& sound)>;

    replay_stream(const replay_question& ask, mask64 cameras, bool packets);

    bool is_possible() const { return possible; } // false: it names a cipher that isn't there
    bool sends_packets() const { return packets; }
    bool is_single() const;                   // one JPEG, without anything around it
    bool is_spoken() const { return speaks; } // its sound goes beside it, in datagrams
    const replay_wish& wish() const { return wanted; }

    // All of it, as far as the client takes it. He is asked now and then whether he is still there.
    void run(const std::function<bool(std::string_view piece)>& write, const std::function<bool()>& idle,
             const sound_taker& speak = {});
    std::string picture(const std::function<bool()>& idle); // the single one

  private:
    std::string part(replayed_picture picture) const;

    replay_wish wanted;
    shared_position position;
    int cipher = 0;
    bool packets = false; // else parts of a pushed answer
    bool minimal = false;
    bool speaks = false;
    bool tells = false; // of each picture in XML whose and when it is
    bool possible = true;
};
