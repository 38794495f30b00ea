#pragma once

// Sound on its way through the unit: blocks with a header, each decodable on its own. Whoever sends, stores
// or plays sound does so in this form.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

inline constexpr uint32_t AUDIO_VERSION = 0x00ABCDEF;

// In front of every stored block (little-endian) and of every sent one (big-endian).
struct audio_block_header {
    uint32_t version;
    uint32_t type;        // audio_type
    uint32_t channel;     // from 1: the member of a mask64 of channels
    uint32_t data_offset; // bytes between this header and the samples
    uint32_t size;        // of the samples
    int32_t time;
    uint32_t ms;
};
static_assert(sizeof(audio_block_header) == 28);

// In front of the samples where a stream sends nothing else
struct audio_short_header {
    uint32_t time;
    uint16_t ms;
    uint16_t type;
};
static_assert(sizeof(audio_short_header) == 8);

// Encoding and rate in one number, which is also the payload type of sound in the network. PCM is 16-bit
// samples in host order.
enum audio_type : uint32_t {
    AUDIO_PCM_10BIT = 1, // was 10 bits wide once
    AUDIO_ADPCM_10BIT = 2,
    AUDIO_ADPCM_8000 = 5,
    AUDIO_ADPCM_16000 = 6,
    AUDIO_PCM_44100 = 11,
    AUDIO_ADPCM_11025 = 16,
    AUDIO_ADPCM_22050 = 17,
    AUDIO_ADPCM_32000 = 96,
    AUDIO_ADPCM_44100 = 97,
    AUDIO_ADPCM_48000 = 98,
    AUDIO_PCM_8000 = 100,
    AUDIO_PCM_11025 = 101,
    AUDIO_PCM_16000 = 102,
    AUDIO_PCM_22050 = 103,
    AUDIO_PCM_32000 = 104,
    AUDIO_PCM_48000 = 105,
};
bool audio_type_is_pcm16(uint32_t type);
bool audio_type_is_adpcm(uint32_t type);   // false for an unknown one
int audio_type_sample_rate(uint32_t type); // 8000 for an unknown one
uint32_t audio_type_as_adpcm(uint32_t type);

struct audio_block {
    audio_block_header header{};
    std::vector<uint8_t> data;
};

audio_block audio_block_of(std::span<const int16_t> samples,
                           uint32_t type); // PCM; channel and time are the caller's
std::vector<int16_t> audio_block_samples(const audio_block& block);

int64_t audio_block_clock(const audio_block_header& header);  // ms since 1970 UTC
int64_t audio_block_length(const audio_block_header& header); // ms

void audio_header_hton(audio_block_header* header);
void audio_header_ntoh(audio_block_header* header);
void audio_short_header_hton(audio_short_header* header);

// IMA ADPCM. One state lives for as long as a channel is encoded; each block begins with the state at its
// start.
struct adpcm_state {
    int16_t predictor = 0;
    int8_t index = 0;
    bool operator==(const adpcm_state&) const = default;
};
inline constexpr size_t ADPCM_BLOCK_HEADER = 4;

size_t adpcm_encode(const int16_t* samples, uint8_t* codes, size_t count,
                    adpcm_state& state); // bytes written
void adpcm_decode(const uint8_t* codes, int16_t* samples, size_t count, adpcm_state& state);
size_t adpcm_encode_block(const int16_t* samples, uint8_t* block, size_t count, adpcm_state& state);
size_t adpcm_decode_block(int16_t* samples, const uint8_t* block,
                          size_t length); // samples: twice the codes' bytes

// With which a decoder begins and ends a block: what it has missed since the one before would show.
adpcm_state adpcm_state_before(std::span<const uint8_t> block);
adpcm_state adpcm_state_after(std::span<const uint8_t> block);

// The same sound as ADPCM; what already is comes back as it was.
audio_block audio_block_as_adpcm(const audio_block& block, adpcm_state& state);
