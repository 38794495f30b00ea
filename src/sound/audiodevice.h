#pragma once

// "/tool/aud/in1" and "/tool/aud/out1": the unit's own sound inputs and outputs by their physical channels,
// as 16-bit samples of one channel. No call waits, but for closing an output, which first plays what it has.

#include <cstdint>

void audio_device_init();

// By physical channels, as the ioctl code below; 0, or less for a channel that the codec doesn't have
int audio_set_input_gain(int channel, int gain);      // 0 to 15
int audio_set_output_volume(int channel, int volume); // 0 to 64; more is as loud

// Before its samples a writer sends this; behind them comes the next one.
enum audio_command : uint32_t { AUDIO_DATA = 0, AUDIO_FLUSH = 1 };
struct audio_command_header {
    uint32_t command;
    uint32_t size; // bytes of samples that follow
    uint32_t time; // ms, as the writer counts them
};
static_assert(sizeof(audio_command_header) == 12);

// ioctl codes, each with a 32-bit value
enum audio_ioctl : uint32_t {
    AUDIO_PURGE = 0x2000A000,
    AUDIO_GET_WAITING = 0x2000A001, // samples
    AUDIO_SET_MOST_QUEUED = 0x4004A002,
    AUDIO_SET_DAMPING = 0x4004A003,
    AUDIO_SET_VOLUME = 0x4004A004,
    AUDIO_SET_BOOST = 0x4004A005,
    AUDIO_SET_RATE = 0x4004A006,
    AUDIO_SET_GAIN_CONTROL = 0x4004A007,
    AUDIO_SET_BIAS = 0x4004A008,
    AUDIO_SELECT_INPUT = 0x4004A00A,
    AUDIO_SET_INPUT_MODE = 0x4004A00B,
    AUDIO_SET_FILTER = 0x4004A00C,
    AUDIO_SET_TEST_RATE = 0x4004A00E,
    AUDIO_GET_HARDWARE_RATE = 0x8004A00D,
};
