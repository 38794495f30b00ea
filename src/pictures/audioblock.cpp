#include "pictures/audioblock.h"

#include "base/bytes.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

struct type_row {
    uint32_t type;
    int rate;
    uint32_t as_adpcm;
    bool pcm;
};
constexpr type_row types[] = {
    {AUDIO_PCM_10BIT, 8000, AUDIO_ADPCM_8000, true},
    {AUDIO_ADPCM_10BIT, 8000, AUDIO_ADPCM_8000, false},
    {AUDIO_ADPCM_8000, 8000, AUDIO_ADPCM_8000, false},
    {AUDIO_ADPCM_16000, 16000, AUDIO_ADPCM_16000, false},
    {AUDIO_PCM_44100, 44100, AUDIO_ADPCM_44100, true},
    {AUDIO_ADPCM_11025, 11025, AUDIO_ADPCM_11025, false},
    {AUDIO_ADPCM_22050, 22050, AUDIO_ADPCM_22050, false},
    {AUDIO_ADPCM_32000, 32000, AUDIO_ADPCM_32000, false},
    {AUDIO_ADPCM_44100, 44100, AUDIO_ADPCM_44100, false},
    {AUDIO_ADPCM_48000, 48000, AUDIO_ADPCM_48000, false},
    {AUDIO_PCM_8000, 8000, AUDIO_ADPCM_8000, true},
    {AUDIO_PCM_11025, 11025, AUDIO_ADPCM_11025, true},
    {AUDIO_PCM_16000, 16000, AUDIO_ADPCM_16000, true},
    {AUDIO_PCM_22050, 22050, AUDIO_ADPCM_22050, true},
    {AUDIO_PCM_32000, 32000, AUDIO_ADPCM_32000, true},
    {AUDIO_PCM_48000, 48000, AUDIO_ADPCM_48000, true},
};

const type_row& row_of(uint32_t type) {
    static constexpr type_row unknown = {UINT32_MAX, 8000, AUDIO_ADPCM_8000, false};
    const auto* row = std::find_if(std::begin(types), std::end(types),
                                   [type](const type_row& each) { return each.type == type; });
    return row == std::end(types) ? unknown : *row;
}

constexpr int steps[] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,    28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,   118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,   494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767,
};
constexpr int LAST_STEP = int(std::size(steps)) - 1;

// Both directions move the predictor by what the code says, so that they never drift apart.
void follow(adpcm_state& state, int code) {
    const int step = steps[state.index];
    const int change =
        (step >> 3) + (code & 4 ? step : 0) + (code & 2 ? step >> 1 : 0) + (code & 1 ? step >> 2 : 0);
    state.predictor = int16_t(std::clamp(state.predictor + (code & 8 ? -change : change), -32768, 32767));
    constexpr int adjustments[] = {-1, -1, -1, -1, 2, 4, 6, 8};
    state.index = int8_t(std::clamp(state.index + adjustments[code & 7], 0, LAST_STEP));
}

int code_for(const adpcm_state& state, int sample) {
    int code = sample < state.predictor ? 8 : 0;
    int difference = std::abs(sample - state.predictor);
    for (int bit = 4, step = steps[state.index]; bit > 0; bit >>= 1, step >>= 1) {
        if (difference >= step) {
            code |= bit;
            difference -= step;
        }
    }
    return code;
}

} // namespace

bool audio_type_is_pcm16(uint32_t type) {
    return row_of(type).pcm;
}

bool audio_type_is_adpcm(uint32_t type) {
    const type_row& row = row_of(type);
    return row.type == type && !row.pcm;
}

int audio_type_sample_rate(uint32_t type) {
    return row_of(type).rate;
}

uint32_t audio_type_as_adpcm(uint32_t type) {
    return row_of(type).as_adpcm;
}

audio_block audio_block_of(std::span<const int16_t> samples, uint32_t type) {
    audio_block block;
    block.data.resize(samples.size_bytes());
    std::memcpy(block.data.data(), samples.data(), block.data.size());
    block.header.version = AUDIO_VERSION;
    block.header.type = type;
    block.header.size = uint32_t(block.data.size());
    return block;
}

std::vector<int16_t> audio_block_samples(const audio_block& block) {
    std::vector<int16_t> samples;
    if (audio_type_is_pcm16(block.header.type)) {
        samples.resize(block.data.size() / sizeof(int16_t));
        std::copy_n(block.data.data(), samples.size() * sizeof(int16_t),
                    reinterpret_cast<uint8_t*>(samples.data())); // also of none
    } else if (block.data.size() > ADPCM_BLOCK_HEADER) {
        samples.resize(2 * (block.data.size() - ADPCM_BLOCK_HEADER));
        adpcm_decode_block(samples.data(), block.data.data(), block.data.size());
    }
    return samples;
}

int64_t audio_block_clock(const audio_block_header& header) {
    return header.time * int64_t(1000) + header.ms;
}

int64_t audio_block_length(const audio_block_header& header) {
    const int64_t samples =
        audio_type_is_pcm16(header.type)
            ? header.size / sizeof(int16_t)
            : 2 * (std::max<int64_t>(header.size, ADPCM_BLOCK_HEADER) - ADPCM_BLOCK_HEADER);
    return samples * 1000 / audio_type_sample_rate(header.type);
}

void audio_header_hton(audio_block_header* header) {
    uint32_t words[sizeof *header / sizeof(uint32_t)];
    std::memcpy(words, header, sizeof words);
    for (uint32_t& word : words) {
        word = __builtin_bswap32(word);
    }
    std::memcpy(header, words, sizeof words);
}

void audio_header_ntoh(audio_block_header* header) {
    audio_header_hton(header);
}

void audio_short_header_hton(audio_short_header* header) {
    header->time = __builtin_bswap32(header->time);
    header->ms = __builtin_bswap16(header->ms);
    header->type = __builtin_bswap16(header->type);
}

size_t adpcm_encode(const int16_t* samples, uint8_t* codes, size_t count, adpcm_state& state) {
    for (size_t index = 0; index < count; ++index) {
        const int code = code_for(state, samples[index]);
        follow(state, code);
        uint8_t& pair = codes[index / 2]; // the earlier sample in its upper half
        pair = index % 2 == 0 ? uint8_t(code << 4) : uint8_t(pair | code);
    }
    return (count + 1) / 2;
}

void adpcm_decode(const uint8_t* codes, int16_t* samples, size_t count, adpcm_state& state) {
    for (size_t index = 0; index < count; ++index) {
        follow(state, index % 2 == 0 ? codes[index / 2] >> 4 : codes[index / 2] & 15);
        samples[index] = state.predictor;
    }
}

size_t adpcm_encode_block(const int16_t* samples, uint8_t* block, size_t count, adpcm_state& state) {
    store_be(block, uint16_t(state.predictor));
    block[2] = uint8_t(state.index);
    block[3] = 0;
    return ADPCM_BLOCK_HEADER + adpcm_encode(samples, block + ADPCM_BLOCK_HEADER, count, state);
}

size_t adpcm_decode_block(int16_t* samples, const uint8_t* block, size_t length) {
    if (length <= ADPCM_BLOCK_HEADER) {
        return 0;
    }
    adpcm_state state = adpcm_state_before({block, length});
    const size_t count = 2 * (length - ADPCM_BLOCK_HEADER);
    adpcm_decode(block + ADPCM_BLOCK_HEADER, samples, count, state);
    return count;
}

adpcm_state adpcm_state_before(std::span<const uint8_t> block) {
    return {int16_t(load_be<uint16_t>(block.data())), int8_t(std::min<int>(block[2], LAST_STEP))};
}

adpcm_state adpcm_state_after(std::span<const uint8_t> block) {
    adpcm_state state = adpcm_state_before(block);
    for (const uint8_t pair : block.subspan(ADPCM_BLOCK_HEADER)) {
        follow(state, pair >> 4);
        follow(state, pair & 15);
    }
    return state;
}

audio_block audio_block_as_adpcm(const audio_block& block, adpcm_state& state) {
    if (!audio_type_is_pcm16(block.header.type)) {
        return block;
    }
    const std::vector<int16_t> samples = audio_block_samples(block);
    audio_block coded;
    coded.data.resize(ADPCM_BLOCK_HEADER + (samples.size() + 1) / 2);
    adpcm_encode_block(samples.data(), coded.data.data(), samples.size(), state);
    coded.header = block.header;
    coded.header.type = audio_type_as_adpcm(block.header.type);
    coded.header.size = uint32_t(coded.data.size());
    return coded;
}
