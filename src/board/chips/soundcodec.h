#pragma once

// The sound codec, a WM8750 at 0x34 on the I2C bus: how loud the inputs and outputs are. Its left side is
// physical channel 0, its right side channel 1.

#include <cstdint>
#include <span>

void sound_codec_start();

void sound_codec_record(int channel, std::span<int16_t> samples); // as its settings have them come out
void sound_codec_play(int channel, std::span<int16_t> samples);
