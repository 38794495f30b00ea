// Reading recordings: what is found for a moment, and what steps give, also while more is recorded and while
// the oldest is written over.

#include "store/reading.h"
#include "../patience.h"
#include "base/text.h"
#include "store/pendingtext.h"
#include "store/textblock.h"
#include "storetest.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

namespace {

class reading : public store_test {
  protected:
    void SetUp() override {
        store_test::SetUp();
        reader = fs_open_read();
    }
    void TearDown() override {
        fs_close_read(reader);
        store_test::TearDown();
    }

    void write(int camera, int64_t clock, uint32_t format = PIC_MODE_JPEG_411, uint32_t flags = 0,
               const char* alarm = "") {
        pic_struct header = picture_header(camera, clock, 2000, format);
        header.flags = flags;
        str_ncopy(header.alarm_text, alarm, sizeof header.alarm_text - 1);
        ASSERT_EQ(fs_write_pic(control, header, picture_data(header)), WRITE_STORED);
    }

    // Where the control stands, as milliseconds since START
    int64_t current() {
        std::vector<uint8_t> picture;
        EXPECT_EQ(fs_read_pic(reader, picture), 0);
        EXPECT_TRUE(is_whole_picture(picture));
        const auto header = load<pic_struct>(picture.data());
        return header.session_time * INT64_C(1000) + header.ms % 1000 - START;
    }

    std::vector<int64_t> steps(read_step step) {
        std::vector<int64_t> found;
        for (index_info info; step_read_index(reader, step, info) == 0;) {
            found.push_back(current());
        }
        return found;
    }

    read_control* reader = nullptr;
};

TEST_F(reading, finds_the_picture_nearest_to_a_moment) {
    record_on(std::make_shared<memory_disk>(8 * MIB));
    open();
    for (const auto& [camera, clock, format] :
         std::initializer_list<std::tuple<int, int, uint32_t>>{{1, 0, PIC_MODE_JPEG_411},
                                                               {2, 1000, PIC_MODE_JPEG_411},
                                                               {1, 2000, PIC_MODE_JPEG_411},
                                                               {3, 2000, PIC_MODE_JPEG_411},
                                                               {1, 2400, PIC_MODE_H264_P},
                                                               {1, 4000, PIC_MODE_JPEG_411},
                                                               {1, 4000, PIC_MODE_CAMERA_INFO}}) {
        write(camera, START + clock, format);
    }
    fs_flush_write(control);
    const struct {
        int time, ms, camera, expected;
    } cases[] = {
        {0, -1, 0, 0},     {1, -1, 0, 1000},  {1, -1, 1, 0}, // as near as that at 2 s, which is later
        {2, 300, 1, 2000}, {2, 300, 0, 2000},                // one that stands by itself
        {3, -1, 1, 2400},  {9, -1, 0, 4000},  {9, -1, 2, 1000}, {-5, -1, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.time) + " s " + std::to_string(c.ms) + " ms, camera " +
                     std::to_string(c.camera));
        EXPECT_GT(fs_find_pic(reader, int32_t(START / 1000 + c.time), c.ms, c.camera), 0);
        EXPECT_EQ(current(), c.expected);
    }
    EXPECT_LT(fs_find_pic(reader, int32_t(START / 1000), -1, 9), 0);
}

std::vector<int64_t> every(int64_t step, int64_t from, int64_t to) {
    std::vector<int64_t> clocks;
    for (; from < to; from += step) {
        clocks.push_back(from);
    }
    return clocks;
}

TEST_F(reading, steps_through_all_partitions) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    for (int i = 0; i < 2000; ++i) { // two cameras, one of them H.264 with a key picture among 5
        write(i % 2 + 1, START + i * 20,
              i % 2 == 0    ? PIC_MODE_JPEG_411
              : i % 10 == 1 ? PIC_MODE_H264_I
                            : PIC_MODE_H264_P);
    }
    close();
    ASSERT_GT(fs_partitions_between(domain_selector::any, 0, INT32_MAX).size(), 3u);
    read_step step;
    step.cameras = mask64(1, 0);
    ASSERT_GT(fs_find_pic(reader, int32_t(START / 1000), -1, 1), 0);
    EXPECT_EQ(steps(step), every(40, 40, 40000));
    step.direction = -1;
    std::vector<int64_t> back = steps(step);
    std::ranges::reverse(back);
    EXPECT_EQ(back, every(40, 0, 39960));

    // Up to an end, and on from there
    step.direction = 1;
    step.cameras = mask64(2, 0);
    step.end_time = int32_t(START / 1000 + 9);
    std::vector<int64_t> found = steps(step);
    EXPECT_EQ(found, every(200, 20, 10000)); // key pictures alone
    step.end_time = 0;
    fs_set_picture_kind(reader, 2, 2);
    EXPECT_EQ(steps(step), every(40, 10020, 40000));

    step.cameras = mask64(8, 0); // nobody
    step.direction = -1;
    step.partition_limit = SKIP_LIMIT;
    index_info info;
    EXPECT_EQ(step_read_index(reader, step, info), READ_LIMIT);
    step.partition_limit = 0;
    EXPECT_EQ(step_read_index(reader, step, info), READ_END);
}

TEST_F(reading, follows_the_recorder_from_partition_to_partition) {
    constexpr int PICTURES = 4000;
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    write(1, START);
    fs_flush_write(control);
    ASSERT_GT(fs_find_pic(reader, int32_t(START / 1000), -1, 1), 0);
    std::thread recorder([&] {
        for (int i = 1; i < PICTURES; ++i) {
            write(i % 4 + 1, START + (i ^ 1) * 10); // a little out of order
            std::this_thread::sleep_for(std::chrono::microseconds(i % 16 == 0 ? 500 : 0));
        }
        fs_flush_write(control);
    });
    std::multiset<int64_t> found = {0};
    const read_step step;
    EXPECT_TRUE(becomes_true([&] {
        std::ranges::copy(steps(step), std::inserter(found, found.end()));
        return found.size() >= PICTURES;
    }));
    recorder.join();
    std::multiset<int64_t> expected = {0};
    for (int i = 1; i < PICTURES; ++i) {
        expected.insert((i ^ 1) * 10);
    }
    EXPECT_EQ(found, expected);

    read_step only;
    only.cameras.add(5);
    write(5, START + 50000);
    fs_flush_write(control);
    EXPECT_EQ(steps(only), std::vector<int64_t>{50000});
    ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
    write(1, START + 60000);
    fs_flush_write(control);
    EXPECT_EQ(steps(only), std::vector<int64_t>{}); // a partition that begins without this camera
    write(5, START + 70000);
    fs_flush_write(control);
    EXPECT_EQ(steps(only), std::vector<int64_t>{70000});

    ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
    write(2, START + 3600'000); // by another unit's clock
    ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
    write(1, START + 80000);
    fs_flush_write(control);
    EXPECT_EQ(steps(only), std::vector<int64_t>{});
    write(5, START + 90000);
    fs_flush_write(control);
    EXPECT_EQ(steps(only), std::vector<int64_t>{90000});
}

TEST_F(reading, goes_on_with_the_oldest_recording_left) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    int64_t clock = START;
    const auto write_seconds = [&](int count) {
        for (const int64_t end = clock + count * 1000; clock < end; clock += 50) {
            write(1, clock);
        }
        fs_flush_write(control);
    };
    write_seconds(100);
    ASSERT_GT(fs_find_pic(reader, int32_t(START / 1000 + 1), -1, 1), 0);
    write_seconds(400);
    std::vector<uint8_t> picture;
    EXPECT_EQ(fs_read_pic(reader, picture), READ_CORRUPT);
    const auto left = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_GT(left[0].record.start_time, START / 1000 + 100);
    index_info info;
    ASSERT_EQ(step_read_index(reader, {}, info), 0);
    EXPECT_EQ(info.time, left[0].record.start_time);
    EXPECT_EQ(fs_read_pic(reader, picture), 0);
    fs_skip_pic(reader, 1, 1);
    EXPECT_EQ(steps({}).back(), clock - 50 - START);
}

TEST_F(reading, gives_alarms_and_the_seconds_before_them) {
    constexpr uint32_t ALARM = 1 << 5, BEFORE = 2 << 5, BEGINS = 1 << 8, ENDS = 1 << 9;
    record_on(std::make_shared<memory_disk>(8 * MIB));
    open();
    const struct {
        uint32_t flags;
        const char* alarm;
    } pictures[] = {
        {0, ""},         {0, ""}, {BEFORE | BEGINS, ""}, {BEFORE, ""}, {BEFORE | ENDS, ""}, {ALARM, "Door"},
        {ALARM, "Gate"}, {0, ""}};
    for (size_t i = 0; i < std::size(pictures); ++i) {
        write(1, START + int64_t(i) * 1000, PIC_MODE_JPEG_411, pictures[i].flags, pictures[i].alarm);
    }
    fs_flush_write(control);
    const int32_t start = int32_t(START / 1000);
    const auto sequence = [&](read_sequence wanted) {
        std::vector<int64_t> found;
        std::vector<uint8_t> picture;
        fs_find_pic(reader, start, -1, 1);
        while (fs_find_read_seq(reader, {}, wanted, picture) == 0) {
            found.push_back(current() / 1000);
        }
        return found;
    };
    EXPECT_EQ(sequence(read_sequence::all), (std::vector<int64_t>{1, 2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(sequence(read_sequence::alarm), (std::vector<int64_t>{5, 6}));
    EXPECT_EQ(sequence(read_sequence::pretrigger), (std::vector<int64_t>{2, 3, 4}));
    EXPECT_GT(fs_find_alarm_pic(reader, start, 0, mask64::only(1), "Gate"), 0);
    EXPECT_EQ(current(), 6000);
    EXPECT_EQ(fs_find_alarm_pic(reader, start, start + 5, mask64::only(1), "Gate"), READ_END);
    const mask64 others = ~mask64::only(1);
    EXPECT_EQ(fs_find_alarm_pic(reader, start + 6, 0, others, "Gate"), READ_END);
}

// A text block with one line, of channel 0 or 1
std::string text(int number) {
    text_block block;
    block.add({.channel = uint16_t(number % 2)}, "text " + std::to_string(number));
    return block.bytes();
}

TEST_F(reading, gives_the_text_of_one_partition_after_another) {
    static std::atomic<int> pending = -1;
    store_text_hook_set({[](domain_number) { return pending < 0 ? 0 : text(pending).size(); },
                         [](domain_number) { return text(pending); },
                         [](domain_number, bool stored) { pending = stored ? -1 : pending.load(); }});
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    for (int i = 0; i < 5; ++i) {
        write(1, START + i * 1000);
        pending = i == 2 ? -1 : i;
        ASSERT_GE(fs_write_text(control), 0);
        EXPECT_TRUE(becomes_true([] { return pending < 0; }));
    }
    write(1, START + 5000);
    fs_flush_write(control);
    const auto texts = [&](uint32_t channels, int32_t to) {
        std::string found, buffer(1000, 0);
        fs_find_pic(reader, int32_t(START / 1000), -1, 0);
        int size;
        while ((size = fs_read_textblock(reader, buffer.data(), mask64(channels, 0), buffer.size(), 1, to)) >=
               0) {
            found += buffer.substr(40, size_t(size) - 40) + ", ";
        }
        return found + std::to_string(size);
    };
    EXPECT_EQ(texts(0, 0), "text 0, text 1, text 3, text 4, -8");
    EXPECT_EQ(texts(2, 0), "text 1, text 3, -8");
    EXPECT_EQ(texts(0, int32_t(START / 1000 + 1)), "text 0, text 1, -2");
}

// The key picture lies in the partition before, which at a slow camera may be minutes ago.
TEST_F(reading, knows_where_a_decoder_has_to_begin) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    const auto key_time = [this](int second, mask64 cameras) {
        fs_flush_write(control);
        return fs_key_time(domain_selector::primary, int32_t(START / 1000) + second, cameras) - START / 1000;
    };
    for (int second = 0; second < 400; ++second) {
        if (second == 390) {
            ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
        }
        write(1, START + second * 1000, second % 250 == 0 ? PIC_MODE_H264_I : PIC_MODE_H264_P);
        write(2, START + second * 1000 + 1, second % 2 == 0 ? PIC_MODE_MP4_I : PIC_MODE_MP4_P);
        write(3, START + second * 1000 + 2);
    }
    const struct {
        int second, camera, begin;
    } cases[] = {{395, 1, 250}, {251, 1, 250}, {250, 1, 250}, {249, 1, 0},
                 {391, 2, 390}, {390, 2, 390}, {395, 3, 395}, {500, 1, 500}};
    for (const auto& each : cases) {
        EXPECT_EQ(key_time(each.second, mask64::only(each.camera)), each.begin)
            << each.second << " " << each.camera;
    }
    EXPECT_EQ(key_time(395, mask64::first(3)), 250);
}

} // namespace
