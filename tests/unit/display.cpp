#include "../network.h"
#include "board/chips/multiplexer.h"
#include "display/connectionstring.h"
#include "display/edid.h"
#include "display/lens.h"
#include "display/osdchip.h"
#include "display/placing.h"

#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <numbers>
#include <numeric>
#include <sys/socket.h>

namespace {

TEST(display, fits_pictures_into_their_places) {
    const pixel_area quarter{0, 0, 640, 360}, wide{0, 0, 1280, 720};
    const struct {
        source_shape source;
        pixel_area segment;
        aspect_conversion conversion;
        zoom_window zoom;
        pixel_area from, to;
    } cases[] = {
        {{704, 576, 0}, wide, ASPECT_FIT, {}, {0, 0, 704, 576}, {176, 0, 936, 720}},
        {{704, 288, 0}, wide, ASPECT_FIT, {}, {0, 0, 704, 288}, {176, 0, 936, 720}}, // half of the lines
        {{352, 576, 0}, wide, ASPECT_FIT, {}, {0, 0, 352, 576}, {176, 0, 936, 720}}, // half of the columns
        {{1280, 720, 1}, quarter, ASPECT_FIT, {}, {0, 0, 1280, 720}, quarter},
        {{1280, 720, 1}, {0, 0, 640, 480}, ASPECT_FIT, {}, {0, 0, 1280, 720}, {0, 60, 640, 360}},
        {{640, 480, 1}, {0, 0, 650, 486}, ASPECT_FIT, {}, {0, 0, 640, 480}, {2, 0, 648, 486}},
        {{704, 576, 0}, wide, ASPECT_STRETCH, {}, {0, 0, 704, 576}, wide},
        {{1280, 720, 1}, {0, 0, 480, 480}, ASPECT_CROP, {}, {280, 0, 720, 720}, {0, 0, 480, 480}},
        {{1280, 720, 1}, wide, ASPECT_FIT, {500, 500, 500}, {320, 180, 640, 360}, wide},
        {{1280, 720, 1}, wide, ASPECT_FIT, {1000, 0, 500}, {640, 0, 640, 360}, wide}, // it stays within the
                                                                                      // picture
        {{1280, 720, 1}, {0, 0, 0, 720}, ASPECT_FIT, {}, {}, {}},
    };
    for (const auto& each : cases) {
        const picture_place place = place_picture(each.source, each.segment, 1, each.conversion, each.zoom);
        const auto text = [](const pixel_area& area) {
            return std::to_string(area.x) + "," + std::to_string(area.y) + " " + std::to_string(area.width) +
                   "x" + std::to_string(area.height);
        };
        EXPECT_EQ(text(place.source), text(each.from)) << each.source.width << "x" << each.source.height;
        EXPECT_EQ(text(place.target), text(each.to)) << each.source.width << "x" << each.source.height;
    }
}

TEST(display, understands_what_a_segment_shows) {
    const struct {
        std::string_view text;
        source_type type;
        std::string url;
        int camera;
    } cases[] = {
        {"", SOURCE_NONE, "", 0},
        {"127.0.0.1/imgtext.cgi?cam=3", SOURCE_LOCAL_LIVE, "127.0.0.1/imgtext.cgi?", 3},
        {"127.0.0.1/imgtext.cgi?cam=33", SOURCE_LOCAL_LIVE, "127.0.0.1/imgtext.cgi?", 1},
        {"127.0.0.1/replay_pic.cgi?control=play&time=5&cam=2", SOURCE_LOCAL_REPLAY,
         "127.0.0.1/replay_pic.cgi?control=play&time=5", 2},
        {"10.0.0.7/replay_pic.cgi?cam=2&time=5", SOURCE_REMOTE_REPLAY, "10.0.0.7/replay_pic.cgi?time=5", 2},
        {"10.0.0.7:81/display_pic.cgi?res=MED&seq=14&pps=2", SOURCE_REMOTE_LIVE,
         "10.0.0.7:81/display_pic.cgi?res=MED&pps=2", 3},
        {"slaveip=10.0.0.7,cam=3", SOURCE_REMOTE_LIVE, "10.0.0.7/zq_display_pic.cgi?", 3},
        {"slaveip=10.0.0.7;Ann;Secret,res=HI&cam=3", SOURCE_REMOTE_LIVE, "10.0.0.7/zq_display_pic.cgi?res=hi",
         3},
        {"10.0.0.7/display_pic.cgi?dwell=5;x", SOURCE_REMOTE_LIVE, "10.0.0.7/display_pic.cgi?dwell=5", 0},
    };
    for (const auto& each : cases) {
        const auto source = dissect_connection(each.text, "zq_display_pic.cgi?", 0, 0);
        ASSERT_TRUE(source) << each.text;
        EXPECT_EQ(source->type, each.type) << each.text;
        EXPECT_EQ(source->url, each.url);
        EXPECT_EQ(source->camera, each.camera) << each.text;
    }
    for (const std::string_view bad :
         {std::string_view("slaveip=10.0.0.7"), std::string_view("slaveip=10.0.0.7;ann,cam=1"),
          std::string_view("10.0.0.7/display_pic.cgi?res=hi"),
          std::string_view("10.0.0.7/display_pic.cgi?seq=0"),
          std::string_view("10.0.0.7/display_pic.cgi?cam=33"),
          std::string_view("10.0.0.7/other.cgi?cam=1")}) {
        EXPECT_FALSE(dissect_connection(bad, "zq_display_pic.cgi?", 0, 0)) << bad;
    }
    EXPECT_FALSE(dissect_connection("10.0.0.7/display_pic.cgi?cam=1&x=" + std::string(255, 'x'), "", 0, 0));
    EXPECT_EQ(connection_login("slaveip=10.0.0.7;Ann;Secret,cam=3")->password, "Secret");
    EXPECT_EQ(connection_login("slaveip=10.0.0.7;Ann;Sec;ret,cam=3")->password, "Sec;ret");
}

// They may be silent, as after a power cut, and know nothing of what leads here.
TEST(display, asks_no_name_server_what_a_segment_shows) {
    ASSERT_TRUE(enter_test_network());
    ASSERT_EQ(std::system("ip route add local default dev lo"), 0); // every server is here
    const int server = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53), .sin_addr = {}, .sin_zero = {}};
    ASSERT_EQ(bind(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const auto source = dissect_connection("office.example/replay_pic.cgi?cam=1", "", 0, 0);
    EXPECT_EQ(source->type, SOURCE_REMOTE_REPLAY);
    char question;
    EXPECT_EQ(recv(server, &question, sizeof question, MSG_DONTWAIT), -1);
    close(server);
}

std::array<uint8_t, EDID_BLOCK> edid_with(std::initializer_list<std::array<uint8_t, 18>> timings) {
    std::array<uint8_t, EDID_BLOCK> block = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
    auto at = block.begin() + 54;
    for (const auto& timing : timings) {
        at = std::ranges::copy(timing, at).out;
    }
    block.back() = uint8_t(-std::accumulate(block.begin(), block.end(), 0));
    return block;
}

TEST(display, chooses_what_a_digital_monitor_can_show) {
    constexpr std::array<uint8_t, 18> hd = {0x01, 0x1D, 0x00, 0xBC, 0x52, 0xD0, 0x1E, 0x20, 0xB8,
                                            0x28, 0x55, 0x40, 0x20, 0xC2, 0x31, 0x00, 0x00, 0x1E};
    constexpr std::array<uint8_t, 18> sd = {0x8C, 0x0A, 0xD0, 0x90, 0x20, 0x40, 0x31, 0x20, 0x0C,
                                            0x40, 0x55, 0x00, 0x20, 0xC2, 0x31, 0x00, 0x00, 0x18};
    edid_record both, one;
    ASSERT_TRUE(parse_edid_block(edid_with({hd, sd}), both, "TEST"));
    EXPECT_EQ(supported_formats(both), 0x28u);
    EXPECT_EQ(choose_format(0x28, false), HDMI_720P_50);
    EXPECT_EQ(choose_format(0x28, true), 0u);
    ASSERT_TRUE(parse_edid_block(edid_with({sd}), one, "TEST"));
    EXPECT_EQ(choose_format(supported_formats(one), false), HDMI_576P);
    auto damaged = edid_with({hd});
    damaged[60] ^= 1;
    EXPECT_FALSE(parse_edid_block(damaged, one, "TEST"));
    std::array<uint8_t, EDID_BLOCK> extension = {2, 3, 0xFF, 0x40}; // timings begin behind its end
    extension.back() = uint8_t(-std::accumulate(extension.begin(), extension.end(), 0));
    EXPECT_TRUE(parse_edid_block(extension, one, "TEST"));
    EXPECT_EQ(one.timings.size(), 1u);
}

// What a lens that sees half a room makes of a wall with an upright bar
void draw_bent_bar(const frame_plane& seen, double radius, double bar, double half_bar) {
    const double focal = radius * seen.width / std::numbers::pi;
    for (int y = 0; y < seen.height; ++y) {
        for (int x = 0; x < seen.width; ++x) {
            const double across = x - (seen.width - 1) / 2.0, down = y - (seen.height - 1) / 2.0;
            const double distance = std::hypot(across, down), on_wall = focal * std::tan(distance / focal);
            seen.data[y * seen.pitch + x] = std::abs(across * on_wall / distance - bar) < half_bar ? 255 : 0;
        }
    }
}

TEST(display, straightens_what_a_wide_angle_lens_bends) {
    constexpr int WIDTH = 704, HEIGHT = 576, BAR = 120, HALF_BAR = 4;
    std::vector<uint8_t> pixels(frame_view{nullptr, WIDTH, HEIGHT}.size());
    const frame_view bent{pixels.data(), WIDTH, HEIGHT};
    lens_straightener lens;
    for (const double radius : {1.2, 1.5}) { // the setting may change
        for (const int index : {0, 1, 2}) {
            const int part = bent.plane(0).width / bent.plane(index).width; // colours have fewer points
            draw_bent_bar(bent.plane(index), radius, double(BAR) / part, HALF_BAR);
            const frame_plane straight = lens.straighten(bent, radius).plane(index);
            for (int y = 0; y < straight.height; y += 25) {
                const uint8_t* const line = straight.data + y * straight.pitch;
                const auto bar = std::max_element(line, line + straight.width) - line;
                EXPECT_GT(line[bar], 128) << y;
                EXPECT_NEAR(double(bar), (straight.width - 1) / 2.0 + BAR / part, HALF_BAR + 1)
                    << radius << " " << index << " " << y;
            }
        }
    }
}

TEST(display, draws_into_a_chip_that_does_it_by_itself) {
    osd_device& chip = osd_chip_start();
    const auto point = multiplexer_point;
    EXPECT_EQ(chip.clear(), 1);
    // The blanks that clear a page of texts fit, and so does what stands there.
    const std::u32string blanks(52, U' ');
    EXPECT_EQ(chip.draw_text({.column = 3, .row = 29, .text = blanks}), 0);
    EXPECT_EQ(chip.draw_text({.column = 3, .row = 10, .foreground = 4, .background = 7, .text = U"H"}), 0);
    int red = 0, white = 0;
    for (int y = 176; y < 184; ++y) {
        for (int x = 72; x < 84; ++x) {
            red += point(x, y) == 0x30;
            white += point(x, y) == 0x3F;
        }
    }
    EXPECT_GT(red, 10);
    EXPECT_EQ(red + white, 12 * 8);
    EXPECT_EQ(chip.draw_text({.column = 30, .row = 0, .text = U"H"}), -1);

    const osd_run run{0x80F080F0, 50};
    EXPECT_EQ(chip.draw_rl_graphic({&run, 1}, 620, 500, 100, 1), 0);
    EXPECT_EQ(chip.draw_rl_graphic({&run, 1}, 622, 500, 100, 1), -1);
    EXPECT_EQ(point(619, 500), MULTIPLEXER_NOTHING);
    EXPECT_EQ(point(620, 500), point(719, 500));

    // One that is wider than what is left of a line doesn't go on in the next.
    const osd_run wide{0x3F3F3F3F, 30};
    EXPECT_EQ(chip.draw_8bit_graphic({&wide, 1}, 600, 490, 120, 1), 0);
    EXPECT_EQ(point(719, 490), 0x3F);
    EXPECT_EQ(chip.draw_8bit_graphic({&wide, 1}, 604, 491, 116, 1), -1);
    EXPECT_EQ(point(604, 491), MULTIPLEXER_NOTHING);

    // What was cleared doesn't come back beside what is drawn later in the same four points.
    EXPECT_EQ(chip.clear(), 1);
    EXPECT_EQ(chip.draw_rl_graphic({&run, 1}, 78, 180, 2, 1), 0);
    EXPECT_EQ(point(77, 180), MULTIPLEXER_NOTHING);
    EXPECT_EQ(point(719, 490), MULTIPLEXER_NOTHING);
    EXPECT_NE(point(78, 180), MULTIPLEXER_NOTHING);
}

TEST(display, draws_boxes_and_bars_with_a_chip) {
    osd_device& chip = osd_chip_start();
    const auto point = multiplexer_point;
    chip.clear();
    const osd_box box{100, 300, 200, 400};
    const osd_colour white{235, 128, 128};
    EXPECT_EQ(chip.draw_box(true, 0, white, box), 0);
    EXPECT_EQ(point(150, 300), 0x3F);
    EXPECT_EQ(point(150, 350), MULTIPLEXER_NOTHING);
    EXPECT_EQ(point(97, 350), 0x3F);
    chip.set_box(box);
    EXPECT_EQ(chip.clear_box(true, 0), 0);
    for (const auto& [x, y] :
         {std::pair(150, 300), std::pair(97, 350), std::pair(199, 350), std::pair(150, 401)}) {
        EXPECT_EQ(point(x, y), MULTIPLEXER_NOTHING) << x << " " << y;
    }
    EXPECT_EQ(chip.draw_box(false, 4, white, box), -1);
    EXPECT_EQ(chip.draw_box(true, 0, white, {700, 0, 721, 10}), -1);

    const std::array<uint32_t, 3> colours = {0xFFFFFF, 0xFF0000, 0x0000FF};
    EXPECT_EQ(chip.draw_bars(colours), 0);
    EXPECT_EQ(point(0, 0), 0x3F);
    EXPECT_EQ(point(360, 575), 0x30);
    EXPECT_EQ(point(719, 288), 0x03);
    EXPECT_EQ(chip.fill_screen(0x0C0C0C0C), 0);
    EXPECT_EQ(point(719, 575), 0x0C);
}

} // namespace
