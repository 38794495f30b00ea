#include "multicast/rtp.h"

#include "base/bytes.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

using namespace std::string_literals;

constexpr size_t LONGEST = 100;

struct Rtp : testing::Test {
    std::vector<std::string> packets;
    rtp_stream stream{.ssrc = 0x11223344, .longest = LONGEST, .send = [this](auto pieces) {
                          std::string& packet = packets.emplace_back();
                          for (const std::string_view piece : pieces) {
                              packet += piece;
                          }
                      }};

    // All packets' contents, whose headers must be in order
    std::vector<std::string> contents(uint8_t payload) {
        std::vector<std::string> found;
        for (size_t i = 0; i < packets.size(); ++i) {
            const auto* header = reinterpret_cast<const uint8_t*>(packets[i].data());
            EXPECT_EQ(header[0], 0x80);
            EXPECT_EQ(header[1], payload | (i + 1 == packets.size() ? 0x80 : 0)) << i;
            EXPECT_EQ(load_be<uint16_t>(header + 2), uint16_t(0xFFFF + i)) << i;
            EXPECT_EQ(load_be<uint32_t>(header + 4), 90000u);
            EXPECT_EQ(load_be<uint32_t>(header + 8), 0x11223344u);
            EXPECT_LE(packets[i].size(), RTP_HEADER + LONGEST);
            found.push_back(packets[i].substr(RTP_HEADER));
        }
        return found;
    }
};

TEST_F(Rtp, CutsUnitsThatDontFit) {
    stream.sequence = 0xFFFF;
    const std::string small = "\x67" + std::string(LONGEST - 1, 'p');
    const std::string large = "\x65" + std::string(LONGEST, 'i');
    // Start codes of both lengths, an empty unit, and zeros behind one
    const std::string picture = "\0\0\0\1"s + small + "\0\0\1\0\0\1"s + large + "\0\0\0\0\1"s + "\x41x";
    rtp_send_h264(stream, picture, 90000);
    const std::vector<std::string> found = contents(97);
    ASSERT_EQ(found.size(), 4u);
    EXPECT_EQ(found[0], small);
    EXPECT_EQ(found[1], "\x7C\x85" + std::string(LONGEST - 2, 'i'));
    EXPECT_EQ(found[2], "\x7C\x45ii");
    EXPECT_EQ(found[3], "\x41x");
}

TEST_F(Rtp, PutsTheSequenceHeaderInFront) {
    stream.sequence = 0xFFFF;
    const std::string picture(2 * LONGEST - 4, 'm');
    rtp_send_mpeg4(stream, "head", picture, 90000);
    const std::vector<std::string> found = contents(96);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0] + found[1], "head" + picture);
}

TEST_F(Rtp, CodesSound) {
    const std::vector<int16_t> samples = {0, 1, -1, 1000, -1000, 32767, -32768, 8031};
    const struct {
        rtp_audio_codec codec;
        std::string content;
    } cases[] = {
        {rtp_audio_codec::l16, "\0\0\0\1\xFF\xFF\x03\xE8\xFC\x18\x7F\xFF\x80\0\x1F\x5F"s},
        {rtp_audio_codec::pcmu, "\xFF\xFF\x7F\xCE\x4E\x80\0\xA0"s},
        {rtp_audio_codec::dvi4, "\0\0\0\0\x01\x97\xF7\xF7"s},
    };
    for (const auto& [codec, content] : cases) {
        packets.clear();
        adpcm_state state;
        stream.sequence = 0xFFFF;
        rtp_send_audio(stream, samples, 90000, codec, state);
        EXPECT_EQ(contents(98), std::vector{content});
    }
    packets.clear();
    adpcm_state state;
    rtp_send_audio(stream, std::vector<int16_t>(LONGEST), 0, rtp_audio_codec::l16, state);
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(load_be<uint32_t>(reinterpret_cast<const uint8_t*>(packets[1].data()) + 4), LONGEST / 2);
}

} // namespace
