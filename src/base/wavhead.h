#pragma once

// The beginning of a WAV file with 16-bit samples of one channel.

#include "base/bytes.h"

#include <algorithm>
#include <array>
#include <string_view>

inline constexpr uint32_t WAV_HEAD = 44;

inline std::array<uint8_t, WAV_HEAD> wav_head(int rate, uint32_t bytes_of_samples) {
    std::array<uint8_t, WAV_HEAD> head{};
    const auto text = [&head](size_t at, std::string_view word) { std::ranges::copy(word, &head[at]); };
    text(0, "RIFF");
    store(&head[4], WAV_HEAD - 8 + bytes_of_samples);
    text(8, "WAVEfmt ");
    store(&head[16], uint32_t(16)); // bytes of the form
    store(&head[20], uint16_t(1));  // plain samples
    store(&head[22], uint16_t(1));  // channels
    store(&head[24], uint32_t(rate));
    store(&head[28], uint32_t(rate) * 2);
    store(&head[32], uint16_t(2));
    store(&head[34], uint16_t(16)); // bits
    text(36, "data");
    store(&head[40], bytes_of_samples);
    return head;
}
