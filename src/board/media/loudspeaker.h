#pragma once

// The sound outputs of the box, by their physical channels: each plays into a WAV file, on a sound card, or
// for nobody, and takes its samples in real time.

#include "board/media/microphone.h"

#include <chrono>
#include <functional>
#include <span>
#include <string>

// Takes the targets from the options. Each trouble is told once, and its end.
void loudspeakers_start(std::function<void(const std::string& sentence)> tell);

bool loudspeaker_connected(int channel); // false: it plays for nobody
bool loudspeaker_works(int channel);     // of one that is on: waits until its target has been tried

inline constexpr auto LOUDSPEAKER_AHEAD = std::chrono::milliseconds(60); // so that a card never runs dry

// Asked for silent samples to fill, on the output's own thread and so long before they are heard. It must not
// wait. False: they stay silent.
using sound_player = std::function<bool(std::span<int16_t> samples)>;
void loudspeaker_on(int channel, sound_player player);
void loudspeaker_off(int channel); // afterwards the player isn't asked any more
