#include "display/monitor.h"

#include "../data_folder.h"
#include "../patience.h"
#include "base/bytes.h"
#include "base/files.h"
#include "board/chips/multiplexer.h"
#include "display/browsermessage.h"
#include "display/osd.h"
#include "display/osdgraphics.h"
#include "display/voutconfig.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "video/dmsd.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t BLACK = 0x000000, RED = 0xFE0000, BLUE = 0x0000FE, GREEN = 0x00FF00, WHITE = 0xFFFFFF;

// The left half is red, the right one blue.
shown_picture two_colours(int camera = 1, bool swapped = false) {
    auto picture = std::make_shared<monitor_picture>();
    const frame_view size{nullptr, 640, 360};
    const std::shared_ptr<uint8_t[]> data(new uint8_t[size.size()]);
    picture->frame = {data.get(), size.width, size.height};
    picture->owner = data;
    picture->pixel = 1;
    picture->header.cam = camera;
    constexpr uint8_t values[3][2] = {{76, 29}, {85, 255}, {255, 107}};
    for (int index = 0; index < 3; ++index) {
        const frame_plane plane = picture->frame.plane(index);
        for (int y = 0; y < plane.padded_height; ++y) {
            uint8_t* line = plane.data + y * plane.pitch;
            std::fill_n(line, plane.width / 2, values[index][swapped]);
            std::fill(line + plane.width / 2, line + plane.pitch, values[index][!swapped]);
        }
    }
    return picture;
}

bool is_near(uint32_t pixel, uint32_t colour) {
    for (int shift = 0; shift < 24; shift += 8) {
        if (std::abs(int(pixel >> shift & 0xFF) - int(colour >> shift & 0xFF)) > 24) {
            return false;
        }
    }
    return true;
}

// Whether the monitor comes to show this colour there
bool shows(int x, int y, uint32_t colour) {
    return becomes_true([=] {
        const monitor_image image = monitor_copy();
        return is_near(image.pixels[size_t(y) * size_t(image.width) + size_t(x)], colour);
    });
}

class monitor : public testing::Test {
  public:
    static void SetUpTestSuite() {
        make_data_folder();
        named_pipes_init();
        voutconfig_init();
        monitor_init();
        voutconfig_activate();
        std::string problem;
        ASSERT_TRUE(monitor_start({[] {}, [](uint32_t, bool) {}, [](const std::string&) {}}, problem))
            << problem;
        osd_start(monitor_size().width, monitor_size().height);
        monitor_set_layout(voutconfig_get_layout(0, 0));
        monitor_show(0, two_colours());
        ASSERT_TRUE(shows(100, 360, RED));
    }
    static void TearDownTestSuite() { remove_data_folder(); }
};

TEST_F(monitor, draws_what_commands_say) {
    set_sysvar("priv_zones_enabled", "1");
    set_sysvar("web_features[0]", "4");
    const struct {
        const char* command;
        int x, y;
        uint32_t colour;
    } cases[] = {
        {"box(1,0,65280,72,58,288,288)", 300, 73, GREEN}, // on a picture of 720x576
        {"box(1,0,65280,72,58,288,288)", 300, 200, RED},
        {"box(1,0,16711935,72,58,288,288);box(1,0,65280,72,116,288,288)", 300, 73, RED}, // it has moved
        {"remove(0)", 300, 146, GREEN}, // it is no temporary one
        {"remove(1,0)", 300, 146, RED},
        {"box2(1000,0,65280,72,58,288,288)", 300, 73, GREEN},
        {"remove2(0)", 300, 73, RED},
        {"box(1,32,65280,72,58,288,288);box(1,-1,65280,72,58,288,288);clear(99);box(1,0)", 300, 73, RED},
        {"setzoom(0,50,100,50)", 100, 360, BLUE},
        {"setzoom_relative(0,0,50)", 1200, 360, BLUE},
        {"setzoom_relative(0,0,50);setzoom_relative(0,0,50)", 1200, 360, RED},
        {"telemctrl(0,7,500)", 100, 360, BLUE},
        {"telemctrl(0,6,0)", 100, 360, RED},
        {"privacy(0,100,100,199,199)", 199, 199, BLACK},
        {"privacy(0,100,100,199,199)", 200, 200, RED},
        {"privacy(0,100000,100,199,199)", 150, 150, RED},
        {"privacy(0,100,100,199,199);privacy(0,0,0,0,0)", 150, 150, RED},
    };
    for (const auto& each : cases) {
        osdgraphics_command(each.command);
        EXPECT_TRUE(shows(each.x, each.y, each.colour)) << each.command;
    }
}

TEST_F(monitor, hides_private_places_as_wanted) {
    set_sysvar("web_features[0]", "4");
    osdgraphics_command("privacy(0,632,100,651,199)"); // over both colours, which blocks of 16 mix
    const struct {
        const char* kind;
        uint32_t first, last;
    } cases[] = {
        {"0", RED, BLUE}, {"1", BLACK, BLACK}, {"2", 0x800080, BLUE}, {"3", RED, RED}, {"4", BLACK, BLACK}};
    for (const auto& each : cases) {
        set_sysvar("priv_zones_enabled", each.kind);
        EXPECT_TRUE(shows(634, 150, each.first)) << each.kind;
        EXPECT_TRUE(shows(650, 150, each.last)) << each.kind;
    }
    set_sysvar("web_features[0]", "0");
    EXPECT_TRUE(shows(634, 150, RED));
    osdgraphics_command("privacy(0,0,0,0,0)");
}

// The ink of what stands over the picture at its upper right
std::vector<bool> caption_of(const char* title, int32_t time, int32_t offset_minutes) {
    auto picture = std::make_shared<monitor_picture>(*two_colours());
    std::strcpy(picture->header.title, title);
    picture->header.session_time = time;
    picture->header.utc_offset = offset_minutes;
    monitor_show(0, two_colours());
    EXPECT_TRUE(shows(1270, 10, BLUE));
    monitor_show(0, picture);
    EXPECT_TRUE(shows(1270, 10, 0x00003F)); // darker behind the text
    const monitor_image image = monitor_copy();
    std::vector<bool> ink(size_t(60) * size_t(image.width));
    std::transform(image.pixels.begin(), image.pixels.begin() + ptrdiff_t(ink.size()), ink.begin(),
                   [](uint32_t pixel) { return is_near(pixel, WHITE); });
    return ink;
}

TEST_F(monitor, tells_whose_picture_it_is_and_its_local_time) {
    const std::vector<bool> gate = caption_of("Gate", 1000000000, 0);
    EXPECT_TRUE(gate == caption_of("Gate", 1000000000 - 3600, 60));
    EXPECT_TRUE(gate != caption_of("Gate", 1000000001, 0));
    EXPECT_TRUE(gate != caption_of("Door", 1000000000, 0));
    monitor_show(0, two_colours());
    EXPECT_TRUE(shows(1270, 10, BLUE));
}

TEST_F(monitor, zooms_only_the_camera_that_was_chosen) {
    osdgraphics_command("setzoom(0,50,100,50)");
    EXPECT_TRUE(shows(100, 360, BLUE));
    monitor_show_instead(0, nullptr, monitor_pictures(0)); // it is gone for a moment
    EXPECT_TRUE(shows(100, 360, BLACK));
    monitor_show(0, two_colours());
    EXPECT_TRUE(shows(100, 360, BLUE));
    monitor_show(0, two_colours(2));
    EXPECT_TRUE(shows(100, 360, RED));
}

TEST_F(monitor, frames_a_camera_in_alarm) {
    auto alarmed = std::make_shared<monitor_picture>(*two_colours());
    alarmed->in_alarm = true;
    monitor_show(0, alarmed);
    EXPECT_TRUE(shows(1278, 360, 0xFF0000));
    EXPECT_TRUE(shows(1270, 360, BLUE));
    monitor_show(0, two_colours());
    EXPECT_TRUE(shows(1278, 360, BLUE));
}

TEST_F(monitor, keeps_a_picture_that_came_before_its_status) {
    const uint64_t before = monitor_pictures(0);
    monitor_show(0, two_colours());
    monitor_show_instead(0, nullptr, before);
    monitor_show(1, two_colours()); // which the thread draws afterwards
    monitor_set_layout(voutconfig_get_layout(0, 1));
    EXPECT_TRUE(shows(740, 100, RED));
    EXPECT_TRUE(shows(100, 100, RED));
    monitor_set_layout(voutconfig_get_layout(0, 0));
    EXPECT_TRUE(shows(740, 600, BLUE));
}

TEST_F(monitor, forgets_what_a_smaller_layout_hides) {
    monitor_set_layout(voutconfig_get_layout(0, 1));
    monitor_show(1, two_colours());
    EXPECT_TRUE(shows(740, 100, RED));
    monitor_set_layout(voutconfig_get_layout(0, 0));
    EXPECT_TRUE(shows(740, 600, BLUE));
    monitor_set_layout(voutconfig_get_layout(0, 1));
    EXPECT_TRUE(shows(740, 100, BLACK)); // it may be long ago
    EXPECT_TRUE(shows(100, 100, RED));
    monitor_set_layout(voutconfig_get_layout(0, 0));
}

// A layout may come from a file that people write.
TEST_F(monitor, stays_within_the_screen_and_below_what_covers_it) {
    const vout_layout layout{
        "test",
        {{.width = 1280, .height = 720, .plane = 1},
         {.top_left_x = 1000, .top_left_y = 600, .width = 2000000000, .height = 2000000000},
         {.top_left_x = -400, .top_left_y = -500, .width = 500, .height = 600}}};
    monitor_set_layout(&layout);
    monitor_show(1, two_colours());
    monitor_show(2, two_colours());
    EXPECT_TRUE(shows(1050, 719, RED));
    EXPECT_TRUE(shows(20, 50, RED));
    monitor_show(0, two_colours(1, true)); // below them
    EXPECT_TRUE(shows(300, 360, BLUE));
    EXPECT_TRUE(shows(20, 50, RED));
    monitor_show(0, two_colours());
    monitor_set_layout(voutconfig_get_layout(0, 0));
    EXPECT_TRUE(shows(1279, 719, BLUE));
}

TEST_F(monitor, lays_texts_and_graphics_over_all) {
    // White letters on red ground, at the third column and the second row
    EXPECT_EQ(osd_draw_text({.column = 3, .row = 2, .foreground = 7, .background = 4, .text = U"H"}), 0);
    EXPECT_TRUE(becomes_true([] {
        const monitor_image image = monitor_copy();
        const auto first = image.pixels.begin() + (16 + 2 * 8 + 3) * image.width + 48 + 3 * 12;
        return is_near(first[1 - 3 * image.width], 0xFE0000) &&
               std::any_of(first, first + 12, [](uint32_t pixel) { return is_near(pixel, 0xEBEBEB); });
    }));
    EXPECT_EQ(osd_draw_text({.column = 200, .text = U"H"}), -1);
    EXPECT_EQ(osd_draw_text({.text = U"\xE000"}), -1); // no such letter
    EXPECT_EQ(osd_draw_text({.font = 2, .text = U"H"}), -1);

    const uint32_t green = 0x91229136; // Cb, Y, Cr and Y
    const uint32_t graphic[] = {green, green, 0, 0, green, green, 0, 0};
    osd_set_graphics_origin(600, 300);
    EXPECT_EQ(osd_draw_graphic(0, 0, graphic, 4, 2, 4), 0);
    EXPECT_TRUE(shows(601, 301, GREEN));
    EXPECT_TRUE(shows(603, 301, BLACK)); // not what lies below
    const osd_run runs[] = {{green, 10}, {green, 10}};
    osd_set_graphics_origin(0, 0);
    EXPECT_EQ(osd_draw_rl_graphic(runs, 1260, 718, 20, 2), 0);
    EXPECT_TRUE(shows(1279, 719, GREEN));
    EXPECT_EQ(osd_draw_rl_graphic(runs, 1262, 718, 20, 2), -1);
    EXPECT_EQ(osd_draw_rl_graphic(runs, -2, 0, 20, 2), -1);

    EXPECT_EQ(osd_clear_area(601, 300, 2, 2), -1);
    EXPECT_EQ(osd_clear_area(600, 300, 2, 1000), 0);
    EXPECT_TRUE(shows(601, 301, RED));
    EXPECT_TRUE(shows(603, 301, BLACK));
    osd_clear();
    EXPECT_TRUE(shows(603, 301, RED));
    EXPECT_TRUE(shows(1279, 719, BLUE));
}

TEST_F(monitor, browser_gets_each_picture_once) {
    const int reader = sys::open("/tool/pipe/browser02", sys::open_read);
    const int pipe = browsermessage_open(2);
    ASSERT_GE(pipe, 0);
    const auto received = [reader] {
        std::vector<uint8_t> bytes(1000);
        bytes.resize(size_t(std::max<ssize_t>(0, sys::read(reader, bytes.data(), bytes.size()))));
        return bytes;
    };
    pic_struct header{};
    header.cam = 7;
    const std::vector<uint8_t> data(100, 'x');
    EXPECT_EQ(browsermessage_send_picture(pipe, 4, header, data), 0);
    const std::vector<uint8_t> message = received();
    ASSERT_EQ(message.size(), 8 + 168 + 100u);
    EXPECT_EQ(load<uint32_t>(&message[0]), 3u);
    EXPECT_EQ(load<uint32_t>(&message[4]), 268u);
    EXPECT_EQ(load<uint32_t>(&message[8 + 8]), 5u); // the segment's number takes the place of the camera's
    EXPECT_EQ(message.back(), 'x');
    EXPECT_EQ(browsermessage_send_picture(pipe, 4, header, data), 0);
    EXPECT_TRUE(received().empty());
    header.session_time = 1;
    EXPECT_EQ(browsermessage_send_picture(pipe, 4, header, data), 0);
    EXPECT_FALSE(received().empty());
    browsermessage_close(pipe);
    sys::close(reader);
}

// Last, since from then on the chip draws texts and graphics, too
TEST_F(monitor, draws_outlines_with_the_chip_of_a_multiplexer) {
    constexpr int MULTIPLEXER = 5;
    static constexpr dmsd_ops decoder{};
    dmsd_register_driver(0, MULTIPLEXER, &decoder);
    EXPECT_EQ(osd_draw_box(false, 0, {235, 128, 128}, {0, 0, 100, 100}), -1); // there is none yet
    osd_start(monitor_size().width, monitor_size().height);
    EXPECT_EQ(osd_clear_area(0, 0, 2, 2), -1); // which only the plane in memory can
    const struct {
        const char* command;
        uint8_t before, after; // at the first place of the box, and at the second
    } cases[] = {
        {"box2(1000,0,16711680,72,58,288,288)", 0x30, MULTIPLEXER_NOTHING},
        {"box2(1000,0,16711680,360,58,500,288)", MULTIPLEXER_NOTHING, 0x30},
        {"remove2(0)", MULTIPLEXER_NOTHING, MULTIPLEXER_NOTHING},
        {"box2(1,0,16711680,72,58,288,288)", 0x30, MULTIPLEXER_NOTHING},
        {"remove2(1,0)", MULTIPLEXER_NOTHING, MULTIPLEXER_NOTHING},
        {"box2(1,0,16711680,72,58,288,288);clear(0)", MULTIPLEXER_NOTHING, MULTIPLEXER_NOTHING},
        {"box(1,0,16711680,72,58,288,288);clear(0)", MULTIPLEXER_NOTHING, MULTIPLEXER_NOTHING},
    };
    for (const auto& each : cases) {
        osdgraphics_command(each.command);
        EXPECT_EQ(multiplexer_point(100, 58), each.before) << each.command;
        EXPECT_EQ(multiplexer_point(400, 58), each.after) << each.command;
    }
    monitor_set_layout(voutconfig_get_layout(0, 1)); // the second of four
    ASSERT_TRUE(becomes_true([] { return !monitor_segment_area(1).empty(); }));
    osdgraphics_command("box2(1,1,16711680,72,58,288,288)");
    EXPECT_EQ(multiplexer_point(100, 29), MULTIPLEXER_NOTHING);
    EXPECT_EQ(multiplexer_point(450, 29), 0x30);
    monitor_set_layout(voutconfig_get_layout(0, 0));
}

} // namespace
