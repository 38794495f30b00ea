// Recordings on their way out: partitions that are held, files without the other cameras, and what people ask
// for.

#include "archive/chosencameras.h"
#include "archive/userevents.h"
#include "commands/filecommands.h"
#include "recorded.h"
#include "store/rotation.h"
#include "storetest.h"

#include <gtest/gtest.h>

namespace {

class archiving : public store_test {
  protected:
    // Of cameras 1 to 3 in turn, five a second
    void record(int pictures) {
        for (int i = 0; i < pictures; ++i, clock += 200) {
            timerfn_set_clock(clock);
            ASSERT_EQ(write_picture(control, i % 3 + 1, clock, 40'000), WRITE_STORED) << i;
        }
    }
    int64_t clock = START;
};

std::vector<stored_partition> recordings() {
    return fs_partitions_between(domain_selector::any, 0, INT32_MAX);
}

TEST_F(archiving, other_cameras_are_left_out) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(15);
    close();
    chosen_cameras_init();
    const partition_place place = recordings().at(0).place;
    const std::string chosen = chosen_cameras_path(place, mask64::only(2));
    EXPECT_EQ(sys::open(chosen.c_str(), sys::open_write), -1);
    ASSERT_TRUE(file_copy_silent(chosen, "/hdd0/copy.par"));
    partition_reader copy;
    ASSERT_EQ(copy.open("/hdd0/copy.par"), 0);
    ASSERT_EQ(copy.entries(), 5);
    for (int i = 0; i < 5; ++i) {
        index_info info;
        std::vector<uint8_t> block;
        ASSERT_TRUE(copy.get_index_info(i, info));
        EXPECT_EQ(info.camera, 2);
        EXPECT_EQ(copy.read_block(info, block), 0);
        EXPECT_TRUE(is_whole_picture(block));
    }
}

TEST_F(archiving, what_is_copied_next_is_written_over_last) {
    record_on(std::make_shared<memory_disk>(12 * MIB));
    open();
    record(120);
    close();
    const std::vector<stored_partition> before = recordings();
    ASSERT_GE(before.size(), 4U);
    hold_partitions({before[0].place, before[1].place});
    open();
    record(250);
    partition_record record_now;
    for (const stored_partition& held : {before[0], before[1]}) {
        ASSERT_TRUE(fs_get_partition(held.place, record_now));
        EXPECT_EQ(record_now.start_time, held.record.start_time);
    }
    hold_partitions({});
    record(250);
    ASSERT_TRUE(fs_get_partition(before[0].place, record_now));
    EXPECT_NE(record_now.start_time, before[0].record.start_time);
}

TEST(user_events, are_read_as_people_write_them) {
    const auto events =
        read_user_events("[Gate]\r\nstart_time=1300000000\r\nduration=60\r\ncameras=0x5,0x0\r\n"
                         "event_title_directory=Monday\r\n"
                         "[out]\nstart_time=1300000000\nduration=1\nevent_title_directory=../x\n"
                         "[backwards]\nstart_time=1300000000\nduration=4294967290\n",
                         archive_place::drive);
    ASSERT_EQ(events.size(), 1U);
    EXPECT_EQ(events[0].folder, "Monday");
    EXPECT_EQ(events[0].cameras, mask64(5, 0));
    EXPECT_EQ(events[0].place, archive_place::drive);
    const auto again = read_user_events(user_event_text(events[0]), archive_place::ftp);
    ASSERT_EQ(again.size(), 1U);
    EXPECT_TRUE(again[0].is_same(events[0]));
}

} // namespace
