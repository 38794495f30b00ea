#include "drivers/wm8750.h"

#include "board/chips/i2c.h"
#include "board/chips/soundcodec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

namespace {

// What went over the bus since the last call
std::string sent() {
    std::string text;
    for (const i2c_transfer& transfer : i2c_take_trace()) {
        char pair[8];
        std::snprintf(pair, sizeof pair, "%02X %02X ", transfer.sub_address.at(0), transfer.data.at(0));
        text += pair;
    }
    return text;
}

int loudest(void (*process)(int channel, std::span<int16_t> samples), int channel, int height) {
    std::vector<int16_t> samples(320);
    for (size_t at = 0; at < samples.size(); ++at) {
        samples[at] = int16_t(height * std::sin(2 * std::numbers::pi * double(at) / 32));
    }
    std::vector<int16_t> copy;
    for (int piece = 0; piece < 400; ++piece) { // until the gain control has settled
        copy = samples;
        process(channel, copy);
    }
    return *std::ranges::max_element(copy);
}

class SoundCodec : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        sound_codec_start();
        EXPECT_EQ(wm8750_set(codec_setting::input_volume, 1, 0x5C00), 0); // it waits for the start
        i2c_take_trace();
        wm8750_start();
        EXPECT_NE(sent().find("03 57 "), std::string::npos);
    }
};

TEST_F(SoundCodec, HearsItsSettingsAsBytes) {
    constexpr struct {
        codec_setting setting;
        int channel, value, result;
        const char* bytes;
    } cases[] = {
        {codec_setting::sample_rate, 0, 8000, 8000, "10 4D "},
        {codec_setting::sample_rate, 0, 9999, 8000, "10 4D "},
        {codec_setting::sample_rate, 0, 38050, 44100, "10 63 "},
        {codec_setting::sample_rate, 0, 46050, 48000, "10 41 "},
        {codec_setting::sample_rate, 0, INT32_MAX, 48000, "10 41 "},
        {codec_setting::output_volume, 0, 65535, 0, "05 FF "},
        {codec_setting::output_volume, 1, 0, 0, "07 80 "},
        {codec_setting::input_volume, 0, 0x5C00, 0, "01 57 "},
        {codec_setting::input_volume, 0, 0, 0, "01 C0 "},
        {codec_setting::microphone_boost, 1, 7, 0, "42 30 "}, // the most that there is
        {codec_setting::input_select, 1, 2, 0, "42 B0 "},     // the boost stays
        {codec_setting::input_select, 0, 3, -2, ""},
        {codec_setting::gain_control, 0, 1, 0, "23 7F "},
        {codec_setting::gain_control, 1, 1, 0, "23 FF "},
        {codec_setting::input_mode, 0, 2, 0, "3E 00 22 FF 01 57 "},
        {codec_setting::input_mode, 0, 3, -1, ""},
        {codec_setting::high_pass_filter, 0, 0, 0, "0A 01 "},
        {codec_setting::microphone_bias, 0, 1, 0, "32 FE "},
        {codec_setting::output_volume, 2, 1, -2, ""},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(wm8750_set(each.setting, each.channel, each.value), each.result) << each.bytes;
        EXPECT_EQ(sent(), each.bytes);
    }
}

TEST_F(SoundCodec, MakesSoundLouderAndLess) {
    const auto record = [](int volume, bool control, int height) {
        wm8750_set(codec_setting::microphone_boost, 0, 0);
        wm8750_set(codec_setting::input_volume, 0, volume);
        wm8750_set(codec_setting::gain_control, 0, control);
        return loudest(sound_codec_record, 0, height);
    };
    EXPECT_EQ(record(15 << 12, false, 8000), 8000);
    EXPECT_NEAR(record(13 << 12, false, 8000), 4000, 40); // 6 dB less
    EXPECT_EQ(record(0, false, 8000), 0);
    EXPECT_NEAR(record(0, true, 32000), 16384, 200); // whatever the volume
    EXPECT_NEAR(record(0, true, 700), 16384, 200);
    EXPECT_LE(record(0, true, 100), 100 * 32);     // silence is no voice
    EXPECT_NEAR(record(0, true, 400), 12649, 200); // by 30 dB at most
    // A voice that gets loud within a piece makes the whole of it less, but nobody hears a crack where it
    // begins.
    std::vector<int16_t> raised(320, 400);
    raised.back() = 32000;
    sound_codec_record(0, raised);
    EXPECT_NEAR(raised.front(), 12649, 1500);
    EXPECT_LT(raised[100], 400);
    const auto play = [](int volume) {
        wm8750_set(codec_setting::output_volume, 0, volume);
        return loudest(sound_codec_play, 0, 8000);
    };
    EXPECT_EQ(play(65535), 8000);
    EXPECT_LT(play(30000), 500);
    EXPECT_EQ(play(0), 0);
}

} // namespace
