#include "multicast/rtp.h"

#include "base/bytes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

using namespace std::string_view_literals;

constexpr uint8_t VERSION = 0x80;
constexpr uint8_t MARKER = 0x80;

// H.264 (RFC 6184): a fragment has an indicator with the unit's importance, and a header with its type.
constexpr uint8_t NAL_TYPE = 0x1F;
constexpr uint8_t FRAGMENT = 28;
constexpr uint8_t FIRST_FRAGMENT = 0x80;
constexpr uint8_t LAST_FRAGMENT = 0x40;

std::string_view text(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Takes the next unit off a picture, without its start code and the zeros that may follow it.
std::string_view take_nal_unit(std::string_view& picture) {
    constexpr auto START = "\0\0\1"sv;
    std::string_view unit;
    for (size_t start; unit.empty() && (start = picture.find(START)) != picture.npos;) {
        picture.remove_prefix(start + START.size());
        const size_t end = std::min(picture.find(START), picture.size());
        unit = picture.substr(0, end);
        unit = unit.substr(0, unit.find_last_not_of('\0') + 1);
        picture.remove_prefix(end);
    }
    return unit;
}

void send_packet(rtp_stream& stream, uint32_t timestamp, rtp_payload payload, bool marker,
                 std::span<const std::string_view> content) {
    std::array<uint8_t, RTP_HEADER> header;
    rtp_put_header(header.data(), stream.ssrc, timestamp, stream.sequence++, marker, payload);
    std::array<std::string_view, 3> pieces = {text(header)};
    const auto end = std::ranges::copy(content, pieces.begin() + 1).out;
    stream.send({pieces.begin(), end});
}

void send_nal_unit(rtp_stream& stream, std::string_view unit, uint32_t timestamp, bool ends_picture) {
    if (unit.size() <= stream.longest) {
        send_packet(stream, timestamp, RTP_H264, ends_picture, {&unit, 1});
        return;
    }
    const uint8_t nal = uint8_t(unit[0]);
    std::array<uint8_t, 2> head = {uint8_t((nal & ~NAL_TYPE) | FRAGMENT),
                                   uint8_t((nal & NAL_TYPE) | FIRST_FRAGMENT)};
    unit.remove_prefix(1);
    while (!unit.empty()) {
        const std::string_view part = unit.substr(0, stream.longest - head.size());
        unit.remove_prefix(part.size());
        if (unit.empty()) {
            head[1] |= LAST_FRAGMENT;
        }
        const std::array content = {text(head), part};
        send_packet(stream, timestamp, RTP_H264, ends_picture && unit.empty(), content);
        head[1] = nal & NAL_TYPE;
    }
}

// G.711: the position of the highest bit and the four behind it, inverted
uint8_t mu_law(int16_t sample) {
    constexpr int BIAS = 132;
    constexpr int LOUDEST = 32635;
    const int size = std::min(std::abs(int(sample)), LOUDEST) + BIAS;
    const int exponent = std::bit_width(unsigned(size)) - 8;
    return uint8_t(~((sample < 0 ? 0x80 : 0) | exponent << 4 | (size >> (exponent + 3) & 15)));
}

std::vector<uint8_t> coded(std::span<const int16_t> samples, rtp_audio_codec codec, adpcm_state& state) {
    std::vector<uint8_t> bytes;
    if (codec == rtp_audio_codec::l16) {
        bytes.resize(samples.size_bytes());
        for (size_t index = 0; index < samples.size(); ++index) {
            store_be(&bytes[2 * index], uint16_t(samples[index]));
        }
    } else if (codec == rtp_audio_codec::pcmu) {
        bytes.resize(samples.size());
        std::ranges::transform(samples, bytes.begin(), mu_law);
    } else {
        bytes.resize(ADPCM_BLOCK_HEADER + (samples.size() + 1) / 2);
        adpcm_encode_block(samples.data(), bytes.data(), samples.size(), state);
    }
    return bytes;
}

} // namespace

size_t rtp_put_header(uint8_t* header, uint32_t ssrc, uint32_t timestamp, uint16_t sequence, bool marker,
                      rtp_payload payload) {
    header[0] = VERSION;
    header[1] = uint8_t((marker ? MARKER : 0) | payload);
    store_be(header + 2, sequence);
    store_be(header + 4, timestamp);
    store_be(header + 8, ssrc);
    return RTP_HEADER;
}

void rtp_send_h264(rtp_stream& stream, std::string_view picture, uint32_t timestamp) {
    std::string_view unit = take_nal_unit(picture);
    while (!unit.empty()) {
        const std::string_view next = take_nal_unit(picture);
        send_nal_unit(stream, unit, timestamp, next.empty());
        unit = next;
    }
}

void rtp_send_mpeg4(rtp_stream& stream, std::string_view sequence_header, std::string_view picture,
                    uint32_t timestamp) {
    do {
        const std::string_view part = picture.substr(0, stream.longest - sequence_header.size());
        picture.remove_prefix(part.size());
        const std::array content = {sequence_header, part};
        send_packet(stream, timestamp, RTP_MPEG4, picture.empty(), content);
        sequence_header = {};
    } while (!picture.empty());
}

void rtp_send_audio(rtp_stream& stream, std::span<const int16_t> samples, uint32_t timestamp,
                    rtp_audio_codec codec, adpcm_state& state) {
    const size_t most = codec == rtp_audio_codec::l16    ? stream.longest / sizeof(int16_t)
                        : codec == rtp_audio_codec::pcmu ? stream.longest
                                                         : 2 * (stream.longest - ADPCM_BLOCK_HEADER);
    while (!samples.empty()) {
        const std::span<const int16_t> part = samples.first(std::min(samples.size(), most));
        samples = samples.subspan(part.size());
        const std::vector<uint8_t> bytes = coded(part, codec, state);
        const std::string_view content = text(bytes);
        send_packet(stream, timestamp, RTP_AUDIO, samples.empty(), {&content, 1});
        timestamp += uint32_t(part.size());
    }
}
