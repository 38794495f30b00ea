// Sound is found on the disk as it was distributed.

#include "recording/soundrecorder.h"

#include "store/reading.h"
#include "storetest.h"

#include "../patience.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr int CHANNEL = 2;
constexpr int64_t LENGTH = 50; // ms of a block

class soundrecorder : public store_test {
  protected:
    void SetUp() override {
        store_test::SetUp();
        record_on(std::make_shared<memory_disk>(16 * MIB));
        open();
        ASSERT_EQ(write_picture(control, 1, START - 1000), WRITE_STORED); // where readers begin
        ASSERT_EQ(fs_flush_write(control), 0);
        recorder.choose(mask64::only(CHANNEL));
    }

    // The next block of a tone, which reaches the recorder or not
    void sound(uint32_t type, bool arrives = true, int64_t length = LENGTH) {
        const uint32_t pcm = type == AUDIO_ADPCM_8000 ? uint32_t(AUDIO_PCM_8000) : type;
        std::vector<int16_t> samples(size_t(length * audio_type_sample_rate(type) / 1000));
        for (int16_t& sample : samples) {
            sample = int16_t(9000 * std::sin(0.3 * phase++));
        }
        audio_block block = audio_block_of(samples, pcm);
        block = pcm == type ? block : audio_block_as_adpcm(block, state);
        block.header.channel = CHANNEL;
        block.header.time = int32_t(now / 1000);
        block.header.ms = uint32_t(now % 1000);
        now += length;
        if (arrives) {
            const std::vector<int16_t> heard = audio_block_samples(block);
            expected.insert(expected.end(), heard.begin(), heard.end());
            sound_distribute(std::make_shared<audio_block>(block));
        }
    }

    std::vector<audio_block> stored() {
        const std::unique_ptr<read_control, void (*)(read_control*)> reader(fs_open_read(), fs_close_read);
        EXPECT_GT(fs_find_pic(reader.get(), int32_t(START / 1000) - 1, -1, 1), 0);
        std::vector<audio_block> blocks;
        std::vector<uint8_t> room(20000);
        while (fs_read_aud(reader.get(), room.data(), CHANNEL, room.size(), 1, 0) == 0) {
            audio_block block{load<audio_block_header>(room.data()), {}};
            const auto data = room.begin() + sizeof block.header;
            block.data.assign(data, data + block.header.size);
            blocks.push_back(block);
        }
        return blocks;
    }

    sound_recorder recorder;
    int64_t now = START;
    int phase = 0;
    adpcm_state state;
    std::vector<int16_t> expected;
};

TEST_F(soundrecorder, joins_what_belongs_together) {
    const struct {
        uint32_t type;
        int blocks, lost; // the number of the one that doesn't arrive
        int64_t pause;    // ms before the last five
        std::vector<int64_t> lengths;
    } cases[] = {
        {AUDIO_ADPCM_8000, 45, -1, 0, {1000, 1000, 250}},
        {AUDIO_ADPCM_8000, 45, 10, 0, {500, 1000, 700}},
        {AUDIO_PCM_8000, 23, -1, 60'000, {900, 250}},
        {AUDIO_PCM_48000, 10, -1, 0, {150, 150, 150, 50}},
    };
    for (const auto& row : cases) {
        const size_t before = stored().size();
        const int64_t begun = now += 10'000;
        expected.clear();
        for (int index = 0; index < row.blocks; ++index) {
            now += index == row.blocks - 5 ? row.pause : 0;
            sound(row.type, index != row.lost);
            EXPECT_EQ(recorder.store(*control), 0U);
        }
        recorder.finish(*control);
        EXPECT_EQ(fs_flush_write(control), 0);

        std::vector<audio_block> blocks = stored();
        blocks.erase(blocks.begin(), blocks.begin() + int64_t(before));
        std::vector<int64_t> lengths;
        std::vector<int16_t> heard;
        for (const audio_block& block : blocks) {
            lengths.push_back(audio_block_length(block.header));
            const std::vector<int16_t> samples = audio_block_samples(block);
            heard.insert(heard.end(), samples.begin(), samples.end());
        }
        EXPECT_EQ(lengths, row.lengths) << row.type;
        EXPECT_EQ(heard, expected) << row.type;
        EXPECT_EQ(audio_block_clock(blocks.front().header), begun);
    }
}

TEST_F(soundrecorder, knows_when_it_began_though_that_was_noticed_late) {
    const int64_t begun = now;
    for (const int64_t late : {90, 40, 0, 0, 30}) {
        now += late;
        sound(AUDIO_ADPCM_8000);
        now -= late;
    }
    recorder.finish(*control);
    EXPECT_EQ(fs_flush_write(control), 0);
    const std::vector<audio_block> blocks = stored();
    ASSERT_EQ(blocks.size(), 1U);
    EXPECT_EQ(audio_block_clock(blocks[0].header), begun);
}

TEST_F(soundrecorder, takes_no_more_than_can_have_sounded) {
    for (int minute = 0; minute < 10; ++minute) {
        const int64_t length = minute == 0 ? 1 : LENGTH; // tiny ones count, too
        for (int index = 0; index < 60'000 / length; ++index) {
            sound(AUDIO_ADPCM_8000, true, length);
            recorder.store(*control);
        }
    }
    recorder.finish(*control);
    EXPECT_EQ(fs_flush_write(control), 0);
    int64_t length = 0;
    for (const audio_block& block : stored()) {
        length += audio_block_length(block.header);
    }
    EXPECT_NEAR(double(length), 5 * 60'000 * 10 / 9,
                30'000); // its clock may be fast, and some time goes by here
}

TEST_F(soundrecorder, keeps_the_rest_when_a_microphone_goes_silent) {
    for (int index = 0; index < 5; ++index) {
        sound(AUDIO_ADPCM_8000);
    }
    recorder.store(*control);
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_TRUE(stored().empty());
    EXPECT_TRUE(becomes_true([this] {
        recorder.store(*control);
        return fs_flush_write(control) == 0 && stored().size() == 1;
    }));
}

} // namespace
