#pragma once

// The sound inputs of the box, by their physical channels. Each has a source (a tone, a file that begins
// again at its end, a sound card, an address in the network) that is open only while somebody listens.

#include "base/cameranumber.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>

inline constexpr int MOST_SOUND_CHANNELS = 36;
inline constexpr int BOARD_SOUND_RATE = 32000; // what inputs give and outputs take: one channel of 16 bits

// Takes the sources from the options, and adds the command "microphone". Each trouble is told once, and its
// end.
void microphones_start(std::function<void(const std::string& sentence)> tell);

// A camera that may have a microphone: when it has none, nobody is told. It is asked only while its pictures
// come: one that allows a single connection needs it for them. "none" disconnects it.
void microphone_of_camera(int channel, camera_number camera, const std::string& address);

bool microphone_connected(int channel);    // there is a source
std::string microphone_fault(int channel); // why nothing comes from it; empty while all is well

// Samples go to the listener as they come, on the input's own thread; nothing while there is no source.
using sound_listener = std::function<void(std::span<const int16_t> samples)>;
void microphone_on(int channel, sound_listener listener);
void microphone_off(int channel); // afterwards the listener isn't called any more
