#include "recording/eventpictures.h"

#include "../patience.h"
#include "hub/sysvar.h"
#include "logs/eventbase.h"
#include "store/protection.h"
#include "storetest.h"

namespace {

constexpr int32_t TEN = 1330941600; // o'clock
constexpr int32_t MINUTE = 60;
using spans = std::vector<time_span>;

TEST(event_pictures, tells_for_which_times_nothing_is_recorded) {
    std::vector<stored_partition> recordings(4);
    const auto record = [&](size_t number, int32_t from, int32_t to) {
        recordings[number].record.start_time = TEN + from * MINUTE;
        recordings[number].record.end_time = TEN + to * MINUTE - 1;
    };
    record(0, 0, 60);
    record(1, 10, 20);  // of the other domain
    record(2, 63, 70);  // a gap that doesn't count
    record(3, 80, 120); // one that does
    EXPECT_EQ(uncovered_times(recordings, {0, TEN + 80 * MINUTE}),
              (spans{{0, TEN}, {TEN + 70 * MINUTE, TEN + 80 * MINUTE}}));
    EXPECT_EQ(uncovered_times(recordings, {TEN - 60 * MINUTE, TEN}), (spans{{TEN - 60 * MINUTE, TEN}}));
    EXPECT_EQ(uncovered_times(recordings, {TEN + 30 * MINUTE, TEN + 40 * MINUTE}), spans());
    EXPECT_EQ(uncovered_times({}, {TEN, TEN + 1}), (spans{{TEN, TEN + 1}}));
}

using event_store = store_test;

TEST_F(event_store, keeps_the_events_of_a_disk_that_is_away) {
    constexpr int32_t NOW = START / 1000;
    fs_set_logname("/dbasedrive", "/mdd0");
    dbase_sysvars_init();
    event_pictures_init();
    dbase_init();
    const auto add = [](int32_t time) {
        event_entry entry = {};
        entry.time = time;
        return dbase_add_entry(entry, true);
    };
    const auto is_there = [](int64_t id) {
        event_record event;
        return dbase_read_entry(id, event) != 0;
    };
    const auto clean_up = [] {
        set_sysvar("dbase_do_cleanup", "1");
        std::string wanted;
        EXPECT_TRUE(becomes_true(
            [&] { return find_sysvar_value("dbase_do_cleanup", wanted) == 0 && wanted == "0"; }));
    };
    record_on(std::make_shared<memory_disk>(16 * MIB));
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    ASSERT_EQ(write_picture(control, 1, START), WRITE_STORED);
    ASSERT_EQ(fs_flush_write(control), 0);
    const int64_t seen = add(NOW);
    const int64_t without_pictures = add(1000);
    partition_place place;
    ASSERT_TRUE(fs_get_write_position(place));
    const used_disk away = disks[size_t(place.realm)];
    close();
    fs_device_remove(away.device.c_str());
    sys::umount(away.mount.c_str());
    timerfn_set_clock(START + 1000'000);
    open();
    const int64_t between = add(NOW + 500);
    add(NOW + 1000);
    EXPECT_TRUE(becomes_true([&] {
        write_picture(control, 1, START + 1000'000);
        return fs_flush_write(control) == 0;
    }));
    clean_up();
    insert(away.device.c_str(), away.mount.c_str(), away.disk, false);
    EXPECT_TRUE(becomes_true([&] {
        clean_up();
        return !is_there(without_pictures);
    }));
    EXPECT_TRUE(is_there(seen));
    EXPECT_TRUE(is_there(between)); // the only trace of that time

    max_prot_part_percent = 100;
    EXPECT_GE(fs_protect(NOW, NOW, -1), 0); // for years, in which it holds up nothing else
    clean_up();
    EXPECT_TRUE(becomes_true([&] { return !is_there(between); }));
    EXPECT_TRUE(is_there(seen));
    close();
}

} // namespace
