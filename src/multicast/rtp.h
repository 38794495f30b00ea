#pragma once

// Compressed pictures and sound cut into RTP packets (RFC 3550).

#include "pictures/audioblock.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

enum rtp_payload : uint8_t { RTP_MPEG4 = 96, RTP_H264 = 97, RTP_AUDIO = 98 };
inline constexpr int RTP_VIDEO_CLOCK = 90000;
inline constexpr int RTP_AUDIO_CLOCK = 8000;

// One camera's packets on their way to their group
struct rtp_stream {
    uint32_t ssrc = 0;
    size_t longest = 1460; // bytes of a packet behind its header
    std::function<void(std::span<const std::string_view> pieces)> send{}; // one packet
    uint16_t sequence = 0;
};

inline constexpr size_t RTP_HEADER = 12;
size_t rtp_put_header(uint8_t* header, uint32_t ssrc, uint32_t timestamp, uint16_t sequence, bool marker,
                      rtp_payload payload);

// A picture as the encoder gives it. The last packet has the marker.
void rtp_send_h264(rtp_stream& stream, std::string_view picture, uint32_t timestamp);

// The sequence header, if there is one, goes in front of the picture.
void rtp_send_mpeg4(rtp_stream& stream, std::string_view sequence_header, std::string_view picture,
                    uint32_t timestamp);

enum class rtp_audio_codec { l16, pcmu, dvi4 };

// Samples at the clock of sound. The last packet has the marker.
void rtp_send_audio(rtp_stream& stream, std::span<const int16_t> samples, uint32_t timestamp,
                    rtp_audio_codec codec, adpcm_state& state);
