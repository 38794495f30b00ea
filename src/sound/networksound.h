#pragma once

// Sound to and from other units, as the packets of RTP: port 2074 carries it, and on port 2075 whoever speaks says
// hello and goodbye. What comes is heard at the network's output and is sound of the network's input, which may be
// recorded, and which "/tool/rem_aud/in0" reads.

#include "os/notice.h"

#include <cstdint>

void network_sound_start();

// The unit speaks to somebody with one of its inputs, by its physical channel. A number for the other calls, or -1.
int audio_start_remote_session(uint32_t peer, int channel);
void audio_stop_session(int session);
bool audio_session_lasts(int session); // false: there is none, or its peer has hung up

extern notice<uint32_t> audio_peer_left; // by its address: it has hung up, and isn't spoken to any more
