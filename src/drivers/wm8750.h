#pragma once

// The driver of the sound codec, a WM8750. Channel 0 is its left side, 1 its right one. What is set before the
// codec has started is set then.

enum class codec_setting {
    sample_rate,
    input_volume, // 0 to 65535
    microphone_boost,
    output_volume, // 0 to 65535
    input_select,
    high_pass_filter,
    microphone_bias,
    gain_control,
    input_mode,
};

void wm8750_start();

// 0, or the sample rate that was chosen; -1: the codec doesn't answer, -2: there is no such channel or value.
int wm8750_set(codec_setting setting, int channel, int value);
