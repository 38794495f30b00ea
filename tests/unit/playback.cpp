// What a client gets of a recording, and in which order: pictures of two cameras, one of them as video with a
// key picture every 400 ms.

#include "recording/playback.h"
#include "../patience.h"
#include "base/errors.h"
#include "base/text.h"
#include "hub/tool.h"
#include "recording/stills.h"
#include "storetest.h"
#include "unit/unitclock.h"
#include "websrv/replay.h"
#include "websrv/replaystream.h"

#include <gtest/gtest.h>

namespace {

constexpr int64_t HOUR = 3'600'000;

std::string name_of(const pic_struct& header) {
    return std::to_string(header.cam) + ":" +
           std::to_string(header.session_time * INT64_C(1000) + header.ms % 1000 - START) + " ";
}

class playback : public store_test {
  protected:
    void SetUp() override {
        store_test::SetUp();
        record_on(std::make_shared<memory_disk>(8 * MIB));
        open();
        for (int64_t clock = 0; clock < 2000; clock += 40) {
            write(1, clock, PIC_MODE_JPEG_411);
            write(2, clock + 10, clock % 400 == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
        }
        write(1, HOUR, PIC_MODE_JPEG_411);
        ASSERT_EQ(fs_flush_write(control), 0);
    }

    void write(int camera, int64_t clock, uint32_t format, const char* alarm = "") {
        pic_struct header = picture_header(camera, START + clock, 1000, format);
        str_ncopy(header.alarm_text, alarm, sizeof header.alarm_text - 1);
        ASSERT_EQ(fs_write_pic(control, header, picture_data(header)), WRITE_STORED);
    }

    // A second of it, on channel 2
    void write_sound(int64_t clock) {
        const int64_t time = START + clock;
        const audio_block_header header = {AUDIO_VERSION,        AUDIO_PCM_8000,       2, 0, 16000,
                                           int32_t(time / 1000), uint32_t(time % 1000)};
        ASSERT_EQ(fs_write_audio(control, header, std::vector<uint8_t>(header.size)), WRITE_STORED);
    }

    static std::string play(replay_wish wish) {
        std::string shown;
        wish.clock += START;
        wish.as_stored = true;
        replay_run(wish, {[&](const replayed_picture& picture) {
                              shown += name_of(picture.header);
                              return true;
                          },
                          [] { return true; }});
        return shown;
    }

    // Of three seconds. Whether all come, and none before its sound
    bool show_new_pictures(int64_t begin, bool has_sound) {
        const int64_t end = begin + 3000;
        for (int64_t clock = begin; clock < end + 1000; clock += 40) {
            write(1, clock, PIC_MODE_JPEG_411);
        }
        write_sound(begin);
        EXPECT_EQ(fs_flush_write(control), 0);
        int64_t shown = 0;
        int64_t stored = begin + 1000;
        int64_t heard = 0;
        int asked = 0;
        bool is_ahead = false;
        const auto show = [&](const replayed_picture& picture) {
            shown = picture.clock() - START;
            is_ahead |= has_sound && shown >= heard;
            asked = 0;
            return shown < end;
        };
        const auto idle = [&] {
            timerfn_set_clock(START + begin + 2000);
            if (has_sound && ++asked > 5) { // no picture comes any more
                write_sound(stored);
                EXPECT_EQ(fs_flush_write(control), 0);
                stored += 1000;
            }
            return true;
        };
        const auto hear = [&](const audio_block& sound) {
            heard = audio_block_clock(sound.header) + audio_block_length(sound.header) - START;
        };
        replay_run({.cameras = mask64::only(1),
                    .control = replay_control::play,
                    .clock = START + begin,
                    .duration = 100'000,
                    .sounds = mask64::only(has_sound ? 2 : 3)},
                   {show, idle, hear});
        return shown >= end && !is_ahead;
    }
};

TEST_F(playback, shows_what_a_decoder_can_follow) {
    const mask64 first = mask64::only(1);
    const mask64 second = mask64::only(2);
    const struct {
        replay_wish wish;
        const char* shown;
    } cases[] = {
        {{.cameras = first | second, .clock = 1000}, "1:1000 2:810 "},
        {{.cameras = first | second,
          .control = replay_control::play,
          .clock = 1000,
          .pictures = 8,
          .speed = 0},
         "1:1000 1:1040 1:1080 1:1120 1:1160 1:1200 2:1210 1:1240 "},
        {{.cameras = second, .control = replay_control::play, .pictures = 3, .speed = 0, .keys_only = true},
         "2:10 2:410 2:810 "},
        {{.cameras = second, .control = replay_control::rewind, .clock = 1000, .pictures = 9, .speed = 0},
         "2:810 2:410 2:10 "},
        {{.cameras = second, .control = replay_control::forward, .clock = 1000, .pictures = 2, .speed = 400},
         "2:1210 2:1610 "},
        {{.cameras = first, .control = replay_control::forward, .clock = 1001, .pictures = 1}, "1:1040 "},
        {{.cameras = first, .control = replay_control::rewind, .clock = 1000, .pictures = 1}, "1:960 "},
        {{.cameras = first, .control = replay_control::play, .clock = 1950, .pictures = 2},
         "1:1960 1:3600000 "},
        {{.cameras = first, .control = replay_control::play, .clock = 1950, .pictures = 2, .duration = 1900},
         "1:1960 "},
        {{.cameras = first,
          .control = replay_control::play,
          .pictures = 1,
          .domain = domain_selector::secondary},
         ""},
    };
    for (const auto& [wish, shown] : cases) {
        EXPECT_EQ(play(wish), shown);
    }
}

// It is recorded beside the camera's other pictures, one of which shows the same.
TEST_F(playback, begins_with_the_picture_that_carries_the_text) {
    write(1, HOUR + 500, PIC_MODE_JPEG_411);
    write(1, HOUR + 500, PIC_MODE_JPEG_411, "Gate");
    write(1, HOUR + 540, PIC_MODE_JPEG_411);
    ASSERT_EQ(fs_flush_write(control), 0);
    const struct {
        replay_control way;
        domain_selector domain;
        const char* shown;
    } cases[] = {
        {replay_control::stop, domain_selector::any, "1:3600500 Gate2:1610 "},
        {replay_control::play, domain_selector::primary, "1:3600500 Gate1:3600540 "},
        {replay_control::rewind, domain_selector::any, "1:3600500 Gate1:3600500 "},
        {replay_control::play, domain_selector::secondary, ""},
    };
    for (const auto& [way, domain, expected] : cases) {
        std::string shown;
        const auto show = [&](const replayed_picture& picture) {
            shown += name_of(picture.header) + picture.header.alarm_text;
            return true;
        };
        EXPECT_EQ(replay_run({.cameras = mask64::first(2),
                              .control = way,
                              .clock = START,
                              .pictures = 2,
                              .as_stored = way == replay_control::stop,
                              .domain = domain,
                              .text = "Gate"},
                             {show, [] { return true; }}),
                  *expected != 0);
        EXPECT_EQ(shown, expected);
    }
}

TEST_F(playback, saves_the_picture_of_that_moment_or_none) {
    constexpr const char* PATH = "/mdd0/alarm.jpg";
    constexpr const char* LONG = "Somebody is at the northern gate"; // a picture carries 30 characters
    write(1, HOUR + 500, PIC_MODE_JPEG_411, "Gate");
    write(1, HOUR + 540, PIC_MODE_JPEG_411, LONG);
    write(2, HOUR + 500, PIC_MODE_H264_P, "Yard"); // and what it builds on is gone
    write(2, HOUR + 900, PIC_MODE_JPEG_411);
    ASSERT_EQ(fs_flush_write(control), 0);
    const struct {
        int camera, seconds, window;
        const char* text;
        bool is_there;
    } cases[] = {
        {1, 60, 10, "", false},      {1, 5, 10, "", true},         {1, 3590, 10, "Gate", true},
        {1, 3590, 9, "Gate", false}, {1, 3601, 10, "Gate", false}, {1, 3590, 10, "Gat", false},
        {1, 3590, 10, LONG, true},   {2, 3590, 10, "Yard", false}, {2, 3590, 10, "", true},
    };
    for (const auto& [camera, seconds, window, text, is_there] : cases) {
        SCOPED_TRACE(testing::Message() << "camera " << camera << ", " << seconds << " s, " << text);
        const int result = record_stored_pic(camera, PATH, int32_t(START / 1000) + seconds, window, text);
        EXPECT_EQ(result == 0, is_there);
        EXPECT_EQ(!contents(PATH).empty(), is_there);
        delete_stored_pic(PATH);
    }
}

// Whoever takes too long for a picture misses some, and never one on which the next one builds.
TEST_F(playback, can_be_followed_by_a_slow_client) {
    replay_wish wish{
        .cameras = mask64::only(2), .control = replay_control::play, .clock = START, .duration = 2500};
    wish.as_stored = true;
    std::vector<int64_t> shown;
    const auto show = [&](const replayed_picture& picture) {
        const int64_t clock = picture.clock() - START;
        EXPECT_TRUE(vid_format_is_key(picture.header.vid_format) ||
                    (!shown.empty() && clock == shown.back() + 40));
        shown.push_back(clock);
        timerfn_sleep(clock < 400 ? 150 : 0);
        return true;
    };
    replay_run(wish, {show, [] { return true; }});
    EXPECT_GT(shown.back(), 1000);
    EXPECT_LT(shown.size(), 50u);
}

TEST_F(playback, keeps_the_order_of_pictures_that_several_threads_prepare) {
    for (int64_t clock = 2 * HOUR; clock < 2 * HOUR + 2000; clock += 10) {
        write(3 + int(clock / 10 % 5), clock, PIC_MODE_JPEG_411);
    }
    ASSERT_EQ(fs_flush_write(control), 0);
    int64_t last = 2 * HOUR - 10;
    const auto show = [&](const replayed_picture& picture) {
        last += 10;
        EXPECT_EQ(picture.clock(), START + last);
        EXPECT_EQ(picture.header.cam, 3 + last / 10 % 5);
        return last < 2 * HOUR + 1990;
    };
    EXPECT_TRUE(replay_run(
        {.cameras = mask64::first(7), .control = replay_control::play, .clock = START + 2 * HOUR, .speed = 0},
        {show, [] { return true; }}));
    EXPECT_EQ(last, 2 * HOUR + 1990);
}

TEST_F(playback, begins_and_goes_as_the_client_asks) {
    utc_offset = 3600;
    const struct {
        const char* question;
        int64_t clock; // seconds
        int speed;
        int window;
        domain_selector domain = domain_selector::any;
    } cases[] = {
        {"time=7200&control=PLAY", 7200, 100, 7200},
        {"time=7200&control=PLAY&local=1&rate=50", 3600, 50, 7200},
        {"time=5&control=PLAY&local=7200&rate=1", 3600, 0, 7200},
        {"time=7200&control=ffwd&ffmult=8&timerange=24", 7200, 800, 86400},
        {"time=7200&control=RWND&timerange=0&domain=Secondary", 7200, 100, 0, domain_selector::secondary},
    };
    for (const auto& [question, clock, speed, window, domain] : cases) {
        const web_values values(replay_asked, str_split(question, "&"));
        const replay_stream stream(replay_question(values), ~mask64(), false);
        EXPECT_EQ(stream.wish().clock, clock * 1000) << question;
        EXPECT_EQ(stream.wish().speed, speed) << question;
        EXPECT_EQ(stream.wish().text_window, window) << question;
        EXPECT_EQ(stream.wish().domain, domain) << question;
    }
    utc_offset = 0;
}

TEST_F(playback, shows_no_new_picture_under_an_old_time) {
    replay_reader reader(mask64::only(1), domain_selector::any, replay_kind::as_stored);
    ASSERT_TRUE(reader.find(START) && reader.step(1));
    const std::vector<uint8_t> content(1000);
    for (int64_t clock = 2 * HOUR; clock < 2 * HOUR + 8000 * 40; clock += 40) { // more than the disk holds
        const pic_struct header = picture_header(1, START + clock, int32_t(content.size()));
        ASSERT_TRUE(becomes_true([&] { return fs_write_pic(control, header, content) == WRITE_STORED; }));
    }
    ASSERT_EQ(fs_flush_write(control), 0);
    replayed_picture picture;
    EXPECT_FALSE(reader.read(picture) && picture.clock() != START);
}

// Recorded in blocks of a second, it begins with the one that covers the moment and never comes twice.
TEST_F(playback, sound_goes_with_the_pictures) {
    for (const int64_t clock : {-500, 700, 1700}) {
        write_sound(clock);
    }
    ASSERT_EQ(fs_flush_write(control), 0);
    const struct {
        int64_t clock;
        int channel, speed;
        const char* heard;
    } cases[] = {{1000, 2, 100, "700 1700 "},
                 {600, 2, 100, "700 1700 "}, // what has ended isn't heard
                 {1000, 1, 100, ""},
                 {1000, 2, 50, ""}};
    for (const auto& row : cases) {
        std::string heard;
        const auto play = [&] { // sound is passed where a busy machine had no time for it
            heard.clear();
            replay_run({.cameras = mask64::only(1),
                        .control = replay_control::play,
                        .clock = START + row.clock,
                        .speed = row.speed,
                        .duration = 1500,
                        .sounds = mask64::only(row.channel)},
                       {[](const replayed_picture&) { return true; }, [] { return true; },
                        [&heard](const audio_block& sound) {
                            heard += std::to_string(audio_block_clock(sound.header) - START) + " ";
                        }});
            return heard == row.heard;
        };
        EXPECT_TRUE(becomes_true(play)) << heard;
    }
}

// While it is recorded, sound is stored later than the pictures beside it.
TEST_F(playback, new_pictures_wait_for_their_sound) {
    int64_t begin = HOUR;
    for (const bool has_sound : {true, false}) {
        EXPECT_TRUE(becomes_true([&] { // sound is passed where a busy machine had no time for it
            begin += HOUR;
            return show_new_pictures(begin, has_sound);
        }));
    }
}

// The device gives each picture behind six bytes with its length, the header in network order.
std::string next_picture(tool_device& device) {
    const auto read = [&](size_t size) {
        std::vector<uint8_t> bytes(size);
        for (size_t done = 0; done < size;) {
            const ssize_t length = device.read(bytes.data() + done, size - done);
            if (length <= 0) {
                return std::vector<uint8_t>();
            }
            done += size_t(length);
        }
        return bytes;
    };
    const auto separator = read(6);
    const auto packet = separator.empty() ? separator : read(load_be<uint32_t>(separator.data() + 2));
    if (packet.size() < sizeof(pic_struct)) {
        return "end";
    }
    auto header = load<pic_struct>(packet.data());
    pic_header_ntoh(&header);
    return name_of(header);
}

TEST_F(playback, goes_another_way_when_its_device_is_written_to) {
    replay_device_init();
    const std::string asked = "replay_pic/seq=1&control=PLAY&rate=1&time=" + std::to_string(START / 1000);
    const auto device = tool_open_device(asked.c_str(), 0);
    ASSERT_TRUE(device);
    for (int clock = 0; clock < 2000; clock += 40) {
        EXPECT_EQ(next_picture(*device), "1:" + std::to_string(clock) + " ");
    }
    EXPECT_EQ(next_picture(*device), "1:3600000 ");
    write(1, HOUR + 40, PIC_MODE_JPEG_411); // it follows what is recorded
    EXPECT_EQ(next_picture(*device), "1:3600040 ");
    const std::string_view back = "control=RWND&fields=2";
    EXPECT_EQ(device->write(back.data(), back.size()), ssize_t(back.size()));
    EXPECT_EQ(next_picture(*device), "1:3600000 ");
    EXPECT_EQ(next_picture(*device), "1:1960 ");
    EXPECT_EQ(next_picture(*device), "end");
    EXPECT_EQ(device->write(back.data(), back.size()), -1);
}

} // namespace
