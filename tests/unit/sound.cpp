#include "sound/audiodevice.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "base/files.h"
#include "board/chips/soundcodec.h"
#include "board/media/loudspeaker.h"
#include "board/options.h"
#include "hub/config.h"
#include "hub/tool.h"
#include "os/timerfn.h"
#include "pictures/audiochannels.h"
#include "pictures/sound.h"
#include "sound/audioinput.h"
#include "sound/audiooutput.h"
#include "sound/soundsource.h"

#include "../data_folder.h"
#include "../patience.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <iterator>
#include <mutex>
#include <vector>

namespace {

std::string played_file() {
    return options.data + "/out.wav";
}

std::vector<int16_t> played() {
    std::ifstream file(played_file(), std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    std::vector<int16_t> samples(bytes.size() < 44 ? 0 : (bytes.size() - 44) / 2);
    std::copy_n(bytes.end() - ptrdiff_t(samples.size() * 2), samples.size() * 2,
                reinterpret_cast<char*>(samples.data()));
    return samples;
}

class Sound : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        make_data_folder();
        timerfn_set_clock(1'800'000'000'000);
        options.loudspeakers[1] = played_file();
        options.microphones[1] = "tone";
        config.audio_inputs = config.audio_outputs = mask64::first(2);
        sound_codec_start();
        audio_device_init();
        audio_channels_init();
        audio_channels_start();
        audio_set_input_gain(1, 15);
        audio_set_output_volume(1, 64);
        sound_source_start();
    }
    static void TearDownTestSuite() { remove_data_folder(); }
    void SetUp() override { before = played().size(); }

    size_t before = 0;
};

void add(std::vector<uint8_t>& bytes, std::initializer_list<uint32_t> words) {
    for (const uint32_t word : words) {
        bytes.resize(bytes.size() + 4);
        store(bytes.data() + bytes.size() - 4, word);
    }
}

TEST_F(Sound, AWriterSendsCommandsInAnyPieces) {
    auto device = tool_open_device("aud/OUT1", sys::open_write);
    ASSERT_TRUE(device);
    int32_t rate = BOARD_SOUND_RATE;
    EXPECT_EQ(device->ioctl(AUDIO_SET_RATE, &rate), 0);
    std::vector<uint8_t> bytes;
    add(bytes, {AUDIO_DATA, 8, 1000, 0x00020001, 0x00040003});
    add(bytes, {AUDIO_FLUSH, 0, 0, AUDIO_DATA, 4, 1010, 0x00060005});
    size_t at = 0;
    for (const size_t piece : {5, 2, 9, 1000}) { // an odd byte isn't taken
        const size_t size = std::min(piece, bytes.size() - at);
        const ssize_t taken = device->write(bytes.data() + at, size);
        EXPECT_EQ(taken, ssize_t(size & ~size_t(1)));
        at += size_t(taken);
    }
    EXPECT_EQ(at, bytes.size());
    const uint32_t nonsense[] = {7, 4, 0, 0x00080008};
    EXPECT_EQ(device->write(nonsense, sizeof nonsense), ssize_t(sizeof nonsense));
    device.reset(); // once all is heard
    std::vector<int16_t> heard;
    EXPECT_TRUE(becomes_true([&] {
        heard = played();
        heard.erase(heard.begin(), heard.begin() + ptrdiff_t(before));
        std::erase(heard, 0);
        return heard.size() >= 6;
    }));
    EXPECT_EQ(heard, (std::vector<int16_t>{1, 2, 3, 4, 5, 6}));
}

TEST_F(Sound, WritersAreHeardTogether) {
    EXPECT_TRUE(becomes_true([&] { // on a busy machine the first one may have ended too early
        audio_output slow(1, 8000), fast(1, BOARD_SOUND_RATE);
        EXPECT_TRUE(slow.write_all(std::vector<int16_t>(4000, 1000)));
        EXPECT_TRUE(fast.write_all(std::vector<int16_t>(16000, 20000)));
        EXPECT_TRUE(slow.drain() && fast.drain());
        const auto is_sum = [](int sample) { return std::abs(sample - 21000) <= 30; };
        return std::ranges::count_if(played(), is_sum) > 8000;
    }));
}

TEST_F(Sound, WhoListensNextHearsNothingOfTheTimeBefore) {
    std::vector<int16_t> first(BOARD_SOUND_RATE / 25), next(first.size());
    ASSERT_TRUE(audio_input(1, BOARD_SOUND_RATE).read_all(first));
    for (int turn = 0; turn < 30; ++turn) {
        ASSERT_TRUE(audio_input(1, BOARD_SOUND_RATE).read_all(next));
        ASSERT_EQ(next, first) << turn; // the tone begins anew each time
    }
}

TEST_F(Sound, LiveSoundThatComesTooFastCatchesUp) {
    audio_output output(1, BOARD_SOUND_RATE);
    output.set_most_queued(1000);
    output.set_damping(10);
    size_t queued, later;
    do { // until enough of it still waited at the second call
        output.purge();
        output.write(std::vector<int16_t>(5000, 1));
        queued = output.queued();
        EXPECT_EQ(output.write(std::vector<int16_t>(2000, 1)), 2000U);
        later = output.queued();
    } while (later <= 3000);
    EXPECT_LE(later, queued + 1850);
}

TEST_F(Sound, OnlyWhoMaySeeAllCamerasHearsWhatTheNetworkSaid) {
    const mask64 nothing, network(1, 0), own(2, 0), both(3, 0), camera(1, 0);
    const struct {
        mask64 asked, allowed, heard;
    } rows[] = {{nothing, EVERY_CAMERA, both},
                {nothing, camera, own},
                {own, EVERY_CAMERA, network},
                {own, camera, nothing},
                {camera, EVERY_CAMERA, own}};
    for (const auto& row : rows) {
        EXPECT_EQ(audio_replayed_for(row.asked, camera, row.allowed), row.heard);
    }
}

TEST_F(Sound, ANameLeadsToItsChannel) {
    for (const char* name : {"aud/in2", "aud/in", "aud/out1x", "aud/in-1", "aud/other"}) {
        EXPECT_FALSE(tool_open_device(name, sys::open_read)) << name;
    }
    std::vector<std::unique_ptr<tool_device>> readers;
    for (int count = 0; count < 15; ++count) {
        readers.push_back(tool_open_device("aud/in1", sys::open_read));
        EXPECT_TRUE(readers.back());
    }
    EXPECT_FALSE(tool_open_device("aud/in1", sys::open_read));
    std::atomic<bool> is_recorded = false; // the unit itself has its place
    const sound_subscription recorder(mask64::only(2), [&](const sound_block&) { is_recorded = true; });
    EXPECT_TRUE(becomes_true([&] { return is_recorded.load(); }));
    readers.pop_back();
    EXPECT_TRUE(tool_open_device("aud/in1", sys::open_read));
}

// Blocks follow one another in time, are whole by themselves, and end with the last who wants them.
TEST_F(Sound, WhoeverWantsSoundGetsBlocks) {
    std::mutex lock;
    std::vector<sound_block> blocks;
    const auto begin_of = [](const sound_block& block) {
        return int64_t(block->header.time) * 1000 + block->header.ms;
    };
    const auto five_follow = [&] { // a machine that stands still leaves a gap
        std::lock_guard guard(lock);
        for (size_t i = 1; i < blocks.size(); ++i) {
            if (std::abs(begin_of(blocks[i]) - begin_of(blocks[i - 1]) - 50) > 1) {
                blocks.erase(blocks.begin(), blocks.begin() + ptrdiff_t(i));
                return false;
            }
        }
        return blocks.size() >= 5;
    };
    for (const sound_form form : {sound_form{AUDIO_PCM_11025, true}, sound_form{AUDIO_PCM_16000, false}}) {
        sound_source_set_form(form);
        {
            const sound_subscription subscription(mask64::only(2), [&](const sound_block& block) {
                std::lock_guard guard(lock);
                blocks.push_back(block);
            });
            ASSERT_TRUE(becomes_true(five_follow));
        }
        const int rate = audio_type_sample_rate(form.type);
        std::vector<int16_t> samples;
        for (const sound_block& block : blocks) {
            EXPECT_EQ(block->header.type, form.as_adpcm ? audio_type_as_adpcm(form.type) : form.type);
            EXPECT_EQ(block->header.channel, 2U);
            samples = audio_block_samples(*block);
            EXPECT_EQ(samples.size(), size_t(rate / 20) & ~size_t(1));
        }
        EXPECT_GT(*std::ranges::max_element(samples), 7000);
        blocks.clear();
    }
}

} // namespace
