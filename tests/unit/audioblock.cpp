#include "pictures/audioblock.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using samples = std::vector<int16_t>;
using bytes = std::vector<uint8_t>;

TEST(audioblock, adpcm) {
    const struct {
        samples sound;
        bytes block;
        samples heard;
    } cases[] = {
        {{0, 1000, 2000, 3000, -3000, -32768, 32767, 5},
         {0, 0, 0, 0, 0x07, 0x77, 0xFF, 0x79},
         {0, 11, 41, 104, -32, -325, 306, 35}},
        {{0, 1000, 2000}, {0, 0, 0, 0, 0x07, 0x70}, {0, 11, 41, 45}},
    };
    for (const auto& row : cases) {
        adpcm_state state;
        const audio_block coded = audio_block_as_adpcm(audio_block_of(row.sound, AUDIO_PCM_16000), state);
        EXPECT_EQ(coded.data, row.block);
        EXPECT_EQ(coded.header.size, row.block.size());
        EXPECT_EQ(coded.header.type, AUDIO_ADPCM_16000);
        EXPECT_EQ(audio_block_samples(coded), row.heard);
    }
}

// The state in front of a block is what decoding it alone begins with.
TEST(audioblock, each_block_stands_alone) {
    for (const int16_t predictor : {-1, 0x80, -32768}) {
        adpcm_state state{predictor, 40};
        const int16_t silence[2] = {predictor, predictor};
        uint8_t block[5];
        ASSERT_EQ(adpcm_encode_block(silence, block, 2, state), sizeof block);
        int16_t heard[2];
        ASSERT_EQ(adpcm_decode_block(heard, block, sizeof block), 2U);
        EXPECT_EQ(heard[1], state.predictor);
    }
}

TEST(audioblock, bad_blocks) {
    audio_block block;
    for (const bytes& data : {bytes{}, bytes{1, 2, 3, 4}, bytes{0, 0, 255, 0, 0x7F}}) {
        block.data = data;
        EXPECT_EQ(audio_block_samples(block).size(), data.size() > 4 ? 2U : 0U);
    }
}

} // namespace
