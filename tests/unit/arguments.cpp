#include "startup/arguments.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

std::string parse(const std::vector<const char*>& words, board_options& out) {
    return parse_arguments(words, out);
}

TEST(Arguments, DefaultsAndValues) {
    board_options unit;
    EXPECT_EQ(parse({}, unit), "");
    EXPECT_EQ(unit.product, "hxr2");
    EXPECT_EQ(unit.data.substr(unit.data.size() - 10), "/data/hxr2");
    EXPECT_TRUE(unit.cameras.empty()); // those that were named before stay
    EXPECT_EQ(unit.disks[0].file, unit.data + "/disk0.img");
    EXPECT_EQ(unit.card.file, unit.data + "/card.img");

    board_options other;
    EXPECT_EQ(parse({"wmt5", "--data", "/d", "--camera", "7=none", "--disk", "1=/x:y.img:8G", "--card",
                     "none", "--port-offset", "0"},
                    other),
              "");
    EXPECT_EQ(other.cameras[7], "none");
    EXPECT_EQ(other.disks[1].file, "/x:y.img");
    EXPECT_EQ(other.disks[1].size, int64_t(8) << 30);
    EXPECT_EQ(other.disks[0].file, "/d/disk0.img");
    EXPECT_EQ(other.card.file, "");
    EXPECT_EQ(other.port_offset, 0);

    board_options without;
    EXPECT_EQ(
        parse({"--disk", "0=none", "--microphone", "1=alsa:hw:1", "--loudspeaker", "1=said.wav"}, without),
        "");
    EXPECT_EQ(without.microphones[1] + without.loudspeakers[1].substr(0, 1),
              "alsa:hw:1/"); // files by whole paths
    EXPECT_TRUE(without.disks.empty());

    board_options apart;
    EXPECT_EQ(parse({"--own-network", "unit0", "--port-offset", "7000"}, apart), "");
    EXPECT_EQ(apart.bind + " " + std::to_string(apart.port_offset), "0.0.0.0 0");
}

TEST(Arguments, EachMistakeIsTold) {
    for (const std::vector<const char*>& words : std::vector<std::vector<const char*>>{
             {"vcr"},
             {"--colour", "red"},
             {"--data"},
             {"--port-offset", "many"},
             {"--port-offset", "-1"},
             {"--camera", "33=test"},
             {"--camera", "1="},
             {"--disk", "disk.img"},
             {"--serial", "10=/dev/ttyS0"},
             {"--microphone", "2=tone"},
             {"wmt5", "--camera", "2=film.mp4"}, // which has one sensor
             {"--own-network", "../eth0"},
             {"--bind", "localhost"}, // nothing but an address, or a slip would open the unit to everybody
         }) {
        board_options unit;
        EXPECT_NE(parse(words, unit), "") << words[0];
    }
}

} // namespace
