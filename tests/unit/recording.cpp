// The recorder's side of the store: what was recorded stays and is found, whatever happens to disks and
// clock.

#include "../patience.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "disks/drivemgr.h"
#include "store/ageing.h"
#include "store/pendingtext.h"
#include "store/protection.h"
#include "store/realmbuild.h"
#include "store/rebuild.h"
#include "store/rotation.h"
#include "store/vidctrl.h"
#include "store/writecontrol.h"
#include "storetest.h"
#include "unit/unitclock.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <thread>

namespace {

constexpr int64_t STEP = 40;

class recording : public store_test {
  protected:
    // Two cameras with 25 pictures a second, as fast as they are taken
    void record(int pictures) {
        for (int i = 0; i < pictures; ++i, now += STEP) {
            ASSERT_EQ(write_picture(control, camera_at(now), now, picture_size), WRITE_STORED) << i;
        }
    }
    static int camera_at(int64_t clock) { return 1 + int(clock / STEP % 2); }

    // Else a long time is stored in one partition. The second one is opened when the first one can be taken.
    static bool next_is_open() {
        return becomes_true([] {
            std::lock_guard guard(store_lock);
            return std::ranges::count_if(realms[0]->partitions, [](const partition_state& state) {
                       return state.record.busy && state.order == 0;
                   }) >= 2;
        });
    }

    static int missing(int64_t from, int64_t to) {
        int missed = 0;
        for (int64_t at = from; at < to; at += STEP) {
            missed += !find_picture(camera_at(at), at);
        }
        return missed;
    }

    int picture_size = 4000;
    std::atomic<int64_t> now = START; // time of the next picture
};

TEST_F(recording, is_found_again_when_a_disk_was_filled_ten_times_over) {
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    picture_size = 20000;
    const int partitions = fs_get_totals().partitions;
    ASSERT_GE(partitions, 20);
    std::atomic<bool> ended = false;
    std::atomic<int64_t> flushed = START;
    std::atomic<int> looked_for = 0;
    std::atomic<int> not_found = 0;
    std::thread reader([&] {
        std::minstd_rand random;
        while (!ended) {
            const int64_t at = flushed - STEP * (1 + int64_t(random() % 500));
            const bool is_missing = at >= START && !find_picture(camera_at(at), at);
            not_found +=
                is_missing && flushed - at < STEP * 600; // else its turn came while this thread rested
            ++looked_for;
        }
    });
    while (now < START + STEP * partitions * 10 * 50 || looked_for <= 100) { // fifty fill a partition
        record(200);
        EXPECT_EQ(fs_flush_write(control), 0);
        flushed = now.load();
    }
    ended = true;
    reader.join();
    EXPECT_EQ(not_found, 0);

    const auto recorded = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    EXPECT_GE(int(recorded.size()), partitions - 4);
    const int64_t oldest = (recorded[1].record.start_time) * INT64_C(1000);
    EXPECT_EQ(missing(oldest, now), 0);
    close();
    EXPECT_EQ(missing(oldest, now), 0);
}

TEST_F(recording, survives_single_writes_that_fail) {
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    for (int round = 0; round < 20; ++round) {
        record(100);
        disks[0].disk->writes_left = round % 7;
        fs_flush_write(control);
    }
    disks[0].disk->writes_left = -1;
    close();
    EXPECT_EQ(missing(START, now), 0);
    EXPECT_EQ(fs_get_write_losses(domain_number::primary).blocks, 0u);
}

TEST_F(recording, goes_on_on_another_disk_when_one_is_pulled) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    EXPECT_EQ(fs_flush_write(control), 0);
    record(100);
    partition_place place;
    ASSERT_TRUE(fs_get_write_position(place));
    const used_disk pulled = disks[size_t(place.realm)];
    fs_device_remove(pulled.device.c_str());
    record(100);
    sys::umount(pulled.mount.c_str());
    record(1000);
    insert(pulled.device.c_str(), pulled.mount.c_str(), pulled.disk, false);
    EXPECT_TRUE(becomes_true([&] { return missing(START, now - 500 * STEP) == 0; }));
    close();
    EXPECT_EQ(missing(START, now), 0);
}

TEST_F(recording, goes_on_by_itself_when_the_only_disk_is_given_back) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    record(20);
    EXPECT_EQ(fs_flush_write(control), 0);
    const int64_t pulled = now;
    fs_device_remove("DT0");
    sys::umount("/hdd0");
    const uint32_t stored = fs_get_write_losses(domain_number::primary).stored;
    record(50); // they wait in memory, and don't count as stored
    EXPECT_EQ(fs_get_write_losses(domain_number::primary).stored, stored);
    EXPECT_TRUE(becomes_true([&] { return write_picture(control, 1, now) == WRITE_FAILED; }));
    EXPECT_EQ(fs_get_write_losses(domain_number::primary).stored, stored);
    EXPECT_GT(fs_get_write_losses(domain_number::primary).blocks, 0u);
    EXPECT_NE(fs_get_write_losses(domain_number::primary).failing_since, 0);
    insert("DT0", "/hdd0", disks[0].disk, false);
    EXPECT_TRUE(becomes_true([&] { return write_picture(control, 1, now) == WRITE_STORED; }));
    EXPECT_EQ(fs_get_write_losses(domain_number::primary).failing_since, 0);
    now += STEP;
    const int64_t back = now;
    record(1000);
    close();
    EXPECT_TRUE(becomes_true([&] { return missing(START, pulled + 50 * STEP) == 0; }));
    EXPECT_EQ(missing(back, now), 0);
}

TEST_F(recording, counts_as_stored_or_protected_once_the_control_file_tells) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    const auto stored = [&] {
        EXPECT_EQ(fs_flush_write(control), 0);
        return fs_get_write_losses(domain_number::primary).stored;
    };
    open();
    record(100);
    EXPECT_EQ(stored(), 100u);
    const std::string path = "/hdd0/video/vidctrl.dat";
    const std::string control_file = contents(path);
    ASSERT_EQ(sys::unlink(path.c_str()), 0);
    EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    record(50);
    EXPECT_EQ(stored(), 100u);
    max_prot_part_percent = 100;
    EXPECT_EQ(fs_protect(START / 1000, START / 1000, -1), PROTECT_UNSAVED);
    max_prot_part_percent = 0;
    ASSERT_TRUE(write_whole_file(path.c_str(), control_file));
    EXPECT_EQ(stored(), 150u);
    const control_data told = parse_control(contents(path));
    EXPECT_EQ(std::ranges::count(told.records, 0, &partition_record::start_time),
              int(told.records.size()) - 2);
}

// A disk that no longer takes anything between two places
class worn_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;

    int64_t write(int64_t position, const void* data, size_t size, int timeout) override {
        if (position + int64_t(size) > from && position < to) {
            ++refused;
            return -sys::eio;
        }
        return memory_disk::write(position, data, size, timeout);
    }

    std::atomic<int64_t> from = 0;
    std::atomic<int64_t> to = 0;
    std::atomic<int> refused = 0;
};

int64_t place_on_disk(const char* path) {
    const int file = sys::open(path, sys::open_read);
    file_address address;
    EXPECT_EQ(file_extent(file, address), 0);
    sys::close(file);
    return address.start;
}

TEST_F(recording, is_found_while_its_index_can_not_be_written) {
    const auto disk = std::make_shared<worn_disk>(16 * MIB);
    record_on(disk);
    const int64_t end = place_on_disk("/hdd0/video/DIR00000/VID00000.PAR") + MIB;
    open();
    record(100);
    EXPECT_TRUE(becomes_true([] { return fs_get_write_losses(domain_number::primary).stored == 100; }));
    disk->from = end - MIB / 16;
    disk->to = end;
    EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    EXPECT_GT(disk->refused, 0);
    EXPECT_EQ(missing(START, now), 0);
    disk->to = 0;
}

TEST_F(recording, is_found_after_a_power_cut_though_its_disk_is_worn_out) {
    const auto disk = std::make_shared<worn_disk>(16 * MIB);
    record_on(disk);
    open();
    record(1000);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->to = 16 * MIB;
    close(); // but for the last partition
    fs_device_remove("DT0");
    sys::umount("/hdd0");
    insert("DT0", "/hdd0", disk, false);
    EXPECT_TRUE(becomes_true([&] {
        rebuild_next_partition();
        return missing(START, now) == 0;
    }));
    disk->to = 0;
}

TEST_F(recording, is_found_again_when_its_disk_has_read_nothing_or_nonsense_for_a_while) {
    const auto disk = std::make_shared<worn_disk>(16 * MIB);
    const auto take_out = [] {
        fs_device_remove("DT0");
        sys::umount("/hdd0");
    };
    record_on(disk);
    const int64_t closed = place_on_disk("/hdd0/video/DIR00000/VID00000.PAR");
    const int64_t left_open = place_on_disk("/hdd0/video/DIR00000/VID00001.PAR");
    open();
    record(100);
    EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    record(100);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->to = 16 * MIB;
    close(); // but for the last partition
    take_out();
    disk->to = 0;

    const std::vector<uint8_t> whole = disk->bytes;
    store(&disk->bytes[size_t(closed + 2 * SECTOR_SIZE)], INDEX_MAGIC_NO); // instead of its first block
    for (int64_t sector = left_open; sector < left_open + MIB; sector += SECTOR_SIZE) {
        disk->unreadable.insert(sector);
    }
    insert("DT0", "/hdd0", disk, false);
    ASSERT_TRUE(becomes_true([] { return fs_is_realm_drive("/hdd0"); }));
    fs_report_damage({0, 0});
    EXPECT_TRUE(rebuild_next_partition());
    EXPECT_TRUE(rebuild_next_partition());
    EXPECT_GT(missing(START, now), 100);

    take_out();
    std::copy_n(whole.begin() + closed, MIB, disk->bytes.begin() + closed);
    disk->unreadable.clear();
    insert("DT0", "/hdd0", disk, false);
    EXPECT_TRUE(becomes_true([&] {
        rebuild_next_partition();
        return missing(START, now) == 0;
    }));
}

TEST_F(recording, outlasts_the_loss_of_all_its_lists) {
    const auto disk = std::make_shared<memory_disk>(24 * MIB);
    record_on(disk);
    open();
    record(2000);
    close();
    sys::unlink("/hdd0/video/vidctrl.dat");
    sys::unlink("/hdd0/video/vidorder.dat");
    fs_device_remove("DT0");
    sys::umount("/hdd0");
    insert("DT0", "/hdd0", disk, false);
    EXPECT_TRUE(becomes_true([&] { return missing(START, now) == 0; }));
}

TEST_F(recording, goes_round_a_partition_that_takes_nothing) {
    const auto disk = std::make_shared<worn_disk>(24 * MIB);
    record_on(disk);
    disk->from = place_on_disk("/hdd0/video/DIR00000/VID00005.PAR");
    disk->to = disk->from + MIB;
    open();
    record(1500);
    EXPECT_TRUE(becomes_true([&] { return fs_flush_write(control) == 0; }));
    const int refused = disk->refused;
    EXPECT_GT(refused, 0);
    for (int i = 0; i < 5; ++i) {
        record(250);
        EXPECT_EQ(fs_flush_write(control), 0);
    }
    EXPECT_EQ(disk->refused, refused);
    close();
    EXPECT_EQ(missing(START, now), 0);
}

TEST_F(recording, goes_on_soon_on_its_only_disk_however_often_that_failed) {
    const auto disk = std::make_shared<worn_disk>(16 * MIB);
    record_on(disk);
    open();
    record(100);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->to = 16 * MIB;
    EXPECT_TRUE(becomes_true([&] {
        now += STEP;
        write_picture(control, 1, now);
        return find_realm("/hdd0/video")->failures >= 3;
    }));
    fs_look_for_realms();
    std::this_thread::sleep_for(std::chrono::seconds(1)); // the store looks after its drives
    disk->to = 0;
    now += STEP;
    EXPECT_TRUE(becomes_true([&] { return write_picture(control, 1, now) == WRITE_STORED; }));
    EXPECT_TRUE(becomes_true([&] { return find_picture(1, now); }));
}

TEST_F(recording, leaves_a_disk_alone_that_takes_nothing) {
    const auto disk = std::make_shared<worn_disk>(24 * MIB);
    record_on(disk);
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    record(100);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->to = 24 * MIB;
    record(1000);
    EXPECT_TRUE(becomes_true([&] { return fs_flush_write(control) == 0; }));
    disk->refused = 0;
    for (int i = 0; i < 10; ++i) {
        record(200);
        EXPECT_EQ(fs_flush_write(control), 0);
    }
    EXPECT_LT(disk->refused, 3);
    disk->to = 0;
    EXPECT_EQ(missing(START, now), 0);
}

class resting_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;

    int64_t ioctl(uint32_t command, void* argument) override {
        if (command == IOC_STANDBY || command == IOC_WAKE) {
            awake = command == IOC_WAKE;
            return 0;
        }
        return command == IOC_POWER_STATE ? int64_t(awake) : memory_disk::ioctl(command, argument);
    }

    std::atomic<bool> awake = true;
};

TEST_F(recording, keeps_its_disk_awake_until_it_ends) {
    drive_mgr_sysvars_init();
    drive_mgr_start();
    ASSERT_EQ(set_sysvar("drive_active_timeout", "1"), 0);
    const auto disk = std::make_shared<resting_disk>(16 * MIB);
    const auto comes_to = [&](bool awake) {
        return becomes_true([&] {
            drive_mgr_check_now();
            return disk->awake == awake;
        });
    };
    record_on(disk);
    EXPECT_TRUE(comes_to(false));
    open();
    record(10);
    EXPECT_TRUE(comes_to(true));
    close();
    EXPECT_TRUE(comes_to(false));
}

TEST_F(recording, has_ended_for_who_waits_once_all_is_closed) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(100);
    std::thread recorder([this] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        close();
    });
    fs_await_closed_writes();
    EXPECT_FALSE(fs_is_written(domain_number::primary));
    recorder.join();
}

TEST_F(recording, stays_found_when_the_clock_is_set) {
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    constexpr int64_t DAY = 86'400'000;
    record(1000);
    for (const int64_t jump : {DAY, -2 * DAY, DAY + 3'600'000}) { // forwards, back, and forwards again
        timerfn_set_clock(timerfn_clock() + jump);
        const int64_t before = now;
        now += jump;
        record(1);
        EXPECT_EQ(write_picture(control, 1, before), WRITE_STORED); // it was on its way
        record(999);
    }
    close();
    const int64_t length = 1000 * STEP;
    EXPECT_EQ(missing(START, START + length), 0);
    EXPECT_EQ(missing(START + length + DAY, START + 2 * length + DAY), 0);
    EXPECT_EQ(missing(START + 2 * length - DAY, START + 3 * length - DAY), 0);
    EXPECT_EQ(missing(now - length, now), 0);
    for (const stored_partition& stored : fs_partitions_between(domain_selector::any, 0, INT32_MAX)) {
        EXPECT_LT(stored.record.end_time - stored.record.start_time, 60);
    }
}

TEST_F(recording, spans_all_cameras_when_another_units_clock_is_behind) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(100);
    EXPECT_EQ(write_picture(control, 2, now - 3'600'000), WRITE_STORED);
    close();
    EXPECT_EQ(fs_partitions_between(domain_selector::any, int32_t((now - STEP) / 1000), INT32_MAX).size(),
              1u);
}

// By their times the partitions just written would be the oldest ones.
TEST_F(recording, makes_room_in_the_order_of_writing_after_the_clock_was_set_back) {
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    record(5000);
    timerfn_set_clock(START - 400'000'000);
    now = START - 400'000'000;
    record(4000);
    close();
    EXPECT_EQ(missing(START - 400'000'000, now), 0);
}

// What was written while the clock was ahead stays older than what a later start writes.
TEST_F(recording, keeps_the_order_of_writing_over_a_start) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    close();
    std::vector<uint32_t> order;
    ASSERT_TRUE(read_order("/hdd0/video", order));
    for (uint32_t& place : order) {
        place += place != 0 ? 1'000'000'000 : 0;
    }
    const uint32_t last = std::ranges::max(order);
    ASSERT_TRUE(write_order("/hdd0/video", order));
    ASSERT_EQ(sys::umount("/hdd0"), 0);
    ASSERT_EQ(sys::mount("DT0", "/hdd0", "FAT"), 0);
    ASSERT_TRUE(becomes_true([] { return fs_is_realm_drive("/hdd0"); }));
    open();
    record(1000);
    close();
    ASSERT_TRUE(read_order("/hdd0/video", order));
    EXPECT_GT(std::ranges::max(order), last);
}

TEST_F(recording, goes_on_after_a_start_where_it_ended_unless_that_is_reserved) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    const auto entries = [] {
        std::vector<int> counts;
        for (const stored_partition& stored : fs_partitions_between(domain_selector::any, 0, INT32_MAX)) {
            counts.push_back(stored.record.entries);
        }
        return counts;
    };
    const auto record_anew = [this](int pictures) {
        open();
        record(pictures);
        close();
    };
    open();
    record(100);
    EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    record(100);
    close();
    record_anew(10);
    EXPECT_EQ(entries(), (std::vector<int>{100, 110}));
    const partition_place newest = fs_partitions_between(domain_selector::any, 0, INT32_MAX)[1].place;
    change_partition(find_realm("/hdd0/video"), newest.file,
                     [](partition_state& state) { state.record.protect = PROTECT_RESERVED; });
    record_anew(10);
    EXPECT_EQ(entries()[1], 110);
}

TEST_F(recording, keeps_protected_partitions_until_their_time) {
    record_on(std::make_shared<memory_disk>(24 * MIB));
    open();
    record(1000);
    const int64_t event = now;
    record(100);
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_EQ(fs_protect(int32_t(event / 1000), int32_t(event / 1000 + 3), -1), PROTECT_NO_ROOM);
    max_prot_part_percent = 10;
    EXPECT_EQ(fs_protect(int32_t(event / 1000), int32_t(event / 1000 + 3), -1), 0);
    record(10000);
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_FALSE(find_picture(camera_at(START), START));
    EXPECT_EQ(missing(event, event + 3000), 0);

    // When all are protected nothing is written over, and recording goes on by itself once that is over.
    max_prot_part_percent = 100;
    const int32_t until = time_current_secs() + 1000;
    EXPECT_EQ(fs_protect(int32_t(event / 1000), INT32_MAX, until), 0);
    EXPECT_TRUE(becomes_true([&] {
        now += STEP;
        return write_picture(control, 1, now - STEP) == WRITE_FAILED;
    }));
    timerfn_set_clock(int64_t(until) * 1000); // by mistake, as far as anybody knows
    EXPECT_EQ(fs_get_realm_trouble(domain_number::primary), "All recordings are protected");
    set_clock_long_ago(int64_t(until) * 1000);
    EXPECT_TRUE(becomes_true([&] { return write_picture(control, 1, now) == WRITE_STORED; }));
    EXPECT_EQ(missing(event, event + 3000), 0);
    fs_protect(0, INT32_MAX, 0); // nor does the next test inherit it
    max_prot_part_percent = 0;
}

// Its turn may have come already: then the partition is open, and waits for the next pictures.
TEST_F(recording, keeps_what_is_protected_at_the_last_moment) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    max_prot_part_percent = 50;
    open();
    record(4000);
    EXPECT_EQ(fs_flush_write(control), 0);
    const int32_t oldest = fs_partitions_between(domain_selector::any, 0, INT32_MAX)[0].record.start_time + 1;
    EXPECT_GE(fs_protect(oldest, oldest + 1, -1), 0);
    const int64_t event = now; // it is protected before it is recorded
    EXPECT_GE(fs_protect(int32_t(event / 1000), int32_t(event / 1000) + 20, -1), 0);
    EXPECT_GE(fs_protect(int32_t(event / 1000), int32_t(event / 1000) + 1, time_current_secs() + 1000), 0);
    record(5000);
    close();
    EXPECT_EQ(missing(oldest * INT64_C(1000), oldest * INT64_C(1000) + 1000), 0);
    EXPECT_EQ(missing(event, event + 20'000), 0);
    fs_protect(0, INT32_MAX, 0);
    max_prot_part_percent = 0;
}

TEST_F(recording, is_protected_from_the_first_on_but_not_again_when_the_clock_is_set_back) {
    kernel::make_time_movable();
    record_on(std::make_shared<memory_disk>(16 * MIB));
    max_prot_part_percent = 100;
    open();
    record(10);
    EXPECT_EQ(fs_protect(START / 1000, START / 1000 + 60, -1), -3); // they can't be found yet
    for (const int minutes : {0, 2, 0}) {
        record(100);
        time_pass(std::chrono::minutes(minutes));
        timerfn_set_clock(START);
        EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    }
    record(100);
    close();
    std::vector<int32_t> ends;
    for (const auto& each : fs_partitions_between(domain_selector::any, 0, INT32_MAX)) {
        ends.push_back(each.record.protect);
    }
    EXPECT_EQ(ends, (std::vector<int32_t>{INT32_MAX, INT32_MAX, PROTECT_NEVER, PROTECT_NEVER}));
    max_prot_part_percent = 0;
}

TEST_F(recording, stays_protected_in_partitions_that_hold_more_than_what_is_released) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    close();
    max_prot_part_percent = 100;
    const auto recorded = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_GE(recorded.size(), 4u);
    EXPECT_EQ(fs_protect(recorded[0].record.start_time, recorded.back().record.end_time, -1), 0);
    EXPECT_EQ(fs_protect(recorded[1].record.start_time + 1, recorded[2].record.end_time, 0), 0);
    EXPECT_EQ(fs_add_full_realm("/hdd0/video", 0, 0, domain_number::primary), 1); // as after a restart
    for (size_t i = 0; i < recorded.size(); ++i) {
        partition_record record;
        ASSERT_TRUE(fs_get_partition(recorded[i].place, record));
        EXPECT_EQ(record.protect, i == 2 ? PROTECT_CLEARED : INT32_MAX) << i;
    }
    max_prot_part_percent = 0;
}

TEST_F(recording, stays_on_a_drive_that_is_only_read) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    close();
    ASSERT_TRUE(write_whole_file("/hdd0/video/realm.vidcfg.ini", "file_size=1048576\r\nread_only=1\r\n"));
    ASSERT_EQ(fs_add_full_realm("/hdd0/video", 0, 0, domain_number::primary), 1);
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(7000);
    close();
    EXPECT_EQ(missing(START, START + 1000 * STEP), 0);
}

// An image on a host without room: what was written once can be written again.
class thin_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;

    int64_t write(int64_t position, const void* data, size_t size, int timeout) override {
        std::unique_lock guard(lock);
        for (int64_t page = position / PAGE; page <= (position + int64_t(size) - 1) / PAGE; ++page) {
            if (is_full && !pages.contains(page)) {
                return -sys::enospc;
            }
            pages.insert(page);
        }
        guard.unlock();
        return memory_disk::write(position, data, size, timeout);
    }

    std::atomic<bool> is_full = false;

  private:
    static constexpr int64_t PAGE = 65536;
    std::mutex lock; // several threads write to a disk
    std::set<int64_t> pages;
};

class recording_on_a_full_host : public recording {
  protected:
    void SetUp() override {
        recording::SetUp();
        record_on(disk);
        open();
        record(2000);
        EXPECT_EQ(fs_flush_write(control), 0);
        disk->is_full = true;
        record(1000);
        EXPECT_TRUE(becomes_true(fs_lacks_room));
    }

    const std::shared_ptr<thin_disk> disk = std::make_shared<thin_disk>(24 * MIB);
};

TEST_F(recording_on_a_full_host, goes_on_in_its_oldest_partitions) {
    const int64_t begun = now; // which partitions hold what was before depends on the writes that failed
    disk->is_full = false;
    record(10);
    EXPECT_TRUE(becomes_true([&] { return fs_flush_write(control) == 0; }));
    EXPECT_TRUE(fs_lacks_room()); // until something new is complete
    const realm_pointer of = find_realm("/hdd0/video");
    store_lock.lock();
    of->avoid_new_until = 0; // ten minutes later
    store_lock.unlock();
    record(1000);
    EXPECT_TRUE(becomes_true([] { return !fs_lacks_room(); }));
    close();
    EXPECT_EQ(missing(begun, now), 0);
    EXPECT_EQ(fs_get_write_losses(domain_number::primary).blocks, 0u);
}

TEST_F(recording_on_a_full_host, goes_on_though_all_of_it_shall_be_protected) {
    max_prot_part_percent = 50;
    EXPECT_EQ(fs_protect(0, int32_t(now / 1000), -1), PROTECT_NO_ROOM);
    record(1000);
    EXPECT_TRUE(becomes_true([&] { return fs_flush_write(control) == 0; }));
    max_prot_part_percent = 0;
}

// A disk that takes its time, as failing ones do
class stuck_disk : public worn_disk {
  public:
    using worn_disk::worn_disk;

    int64_t write(int64_t position, const void* data, size_t size, int timeout) override {
        while (is_stuck) { // however long it takes to fill the memory
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return worn_disk::write(position, data, size, timeout);
    }

    std::atomic<bool> is_stuck = false;
};

TEST_F(recording, is_in_trouble_soon_on_a_disk_that_refuses_but_not_on_a_slow_one) {
    const auto disk = std::make_shared<stuck_disk>(16 * MIB);
    record_on(disk);
    open();
    record(10);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->is_stuck = true;
    record(10);
    write_control* const without_disk = fs_open_write(domain_number::secondary, true);
    const auto becomes_trouble = [&](write_control* of, domain_number domain, const std::string& expected) {
        return becomes_true([&] {
            write_picture(of, 1, now += STEP);
            return fs_get_write_trouble(domain) == expected;
        });
    };
    EXPECT_TRUE(becomes_trouble(without_disk, domain_number::secondary, "No disk is used for recordings"));
    EXPECT_EQ(fs_get_write_trouble(domain_number::primary), "");
    // After a standstill of the program it has its time again.
    const auto later = write_control::arrival::now() + std::chrono::seconds(45);
    for (int second = 0; second < 21; ++second) {
        EXPECT_EQ(control->is_stuck(later + std::chrono::seconds(second)), second == 20) << second;
    }
    fs_close_write(without_disk);
    disk->to = 16 * MIB;
    disk->is_stuck = false;
    EXPECT_TRUE(becomes_trouble(control, domain_number::primary, "The disk can't be written"));
    disk->to = 0;
    EXPECT_TRUE(becomes_trouble(control, domain_number::primary, ""));
    disk->to =
        place_on_disk("/hdd0/video/DIR00000/VID00000.PAR"); // what tells where recordings are lies before
    EXPECT_TRUE(becomes_trouble(control, domain_number::primary, "The disk can't be written"));
    disk->to = 0;
    EXPECT_TRUE(becomes_trouble(control, domain_number::primary, ""));
}

TEST_F(recording, takes_no_more_memory_than_it_may_while_a_disk_is_stuck) {
    const auto disk = std::make_shared<stuck_disk>(112 * MIB);
    record_on(disk, 16 * MIB);
    open();
    record(1);
    EXPECT_EQ(fs_flush_write(control), 0);
    disk->is_stuck = true;
    picture_size = 200'000;
    int waiting = 0;
    while (write_picture(control, camera_at(now), now, picture_size) == WRITE_STORED) {
        now += STEP;
        ++waiting;
    }
    EXPECT_GT(waiting, 100);
    EXPECT_LT(waiting * picture_size, 80 * MIB);
    disk->is_stuck = false;
    EXPECT_TRUE(becomes_true([&] { return write_picture(control, 1, now, picture_size) == WRITE_STORED; }));
    close();
    EXPECT_EQ(missing(START, now), 0);
}

class slow_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;

    int64_t write(int64_t position, const void* data, size_t size, int timeout) override {
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        return memory_disk::write(position, data, size, timeout);
    }

    std::atomic<int> delay = 0; // ms
};

// Formatting, or a person at the drive's page
TEST_F(recording, is_complete_on_a_drive_that_is_unmounted_meanwhile) {
    const auto disk = std::make_shared<slow_disk>(16 * MIB);
    record_on(disk);
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(1000);
    EXPECT_EQ(fs_flush_write(control), 0);
    const stored_partition last = fs_partitions_between(domain_selector::any, 0, INT32_MAX).back();
    record(10);
    disk->delay = 20;
    ASSERT_EQ(sys::umount("/hdd0"), 0);
    disk->delay = 0;
    EXPECT_EQ(check(*disks[0].disk), "");
    ASSERT_EQ(sys::mount("DT0", "/hdd9", "FAT"), 0);
    partition_span span;
    EXPECT_EQ(partition_read_span(partition_path("/hdd9/video", last.place.file), span), 0);
    EXPECT_EQ(span.entries, last.record.entries + 10) << "it was taken away with an open partition";
    ASSERT_EQ(sys::umount("/hdd9"), 0);
    record(1000);
    ASSERT_EQ(sys::mount("DT0", "/hdd0", "FAT"), 0);
    EXPECT_TRUE(becomes_true([] { return fs_is_realm_drive("/hdd0"); }));
    close();
    EXPECT_EQ(missing(START, now), 0);
}

std::mutex text_lock;
std::string waiting_text;
std::vector<bool> texts_done;

TEST_F(recording, stores_text_and_layouts_beside_the_pictures) {
    store_text_hook_set(
        {.pending = [](domain_number) { return std::lock_guard(text_lock), waiting_text.size(); },
         .block = [](domain_number) { return std::lock_guard(text_lock), std::exchange(waiting_text, ""); },
         .done =
             [](domain_number, bool stored) {
                 std::lock_guard guard(text_lock);
                 texts_done.push_back(stored);
             }});
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    const layout_header layout = {LAYOUT_VERSION, 3, int32_t(START / 1000), 0, 4};
    const uint8_t windows[] = {1, 2, 3, 4};
    ASSERT_EQ(fs_write_layout(control, layout, windows), WRITE_STORED);
    for (const char* text : {"with pictures", "without any"}) {
        if (texts_done.empty()) {
            record(100);
        }
        std::unique_lock guard(text_lock);
        waiting_text = text;
        guard.unlock();
        EXPECT_EQ(fs_write_text(control), WRITE_STORED);
        EXPECT_EQ(fs_move_to_next_write_partition(control), 0);
    }
    record(10);
    close();
    store_text_hook_set({});
    EXPECT_EQ(texts_done, std::vector<bool>({true, true}));

    const auto stored = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_EQ(stored.size(), 3u);
    std::multiset<std::string> texts;
    for (const stored_partition& partition : stored) {
        partition_reader reader;
        ASSERT_EQ(reader.open(fs_partition_path(partition.place)), 0);
        std::string text;
        reader.read_content(SECTION_TEXT, text);
        texts.insert(text);
        index_info first;
        ASSERT_TRUE(reader.get_index_info(0, first));
        EXPECT_EQ(first.flags, uint32_t(INDEX_LAYOUT));
        EXPECT_EQ(first.camera, 3);
    }
    EXPECT_EQ(texts, (std::multiset<std::string>{"", "with pictures", "without any"}));
}

std::vector<partition_reuse> reused;

TEST_F(recording, is_forgotten_when_it_is_too_old) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    partition_reused.listen([](const partition_reuse& reuse) { reused.push_back(reuse); });
    open();
    now = START - 1'000'000;
    record(1500);
    close();
    max_prot_part_percent = 50;
    const auto before = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_GE(before.size(), 5u);
    EXPECT_GE(fs_protect(before[1].record.start_time + 1, before[1].record.start_time + 2, -1), 0);
    hold_partitions({before[3].place});
    partition_reader reader;
    ASSERT_EQ(reader.open(fs_partition_path(before[2].place)), 0);

    unprotected_video_age = 2000;
    erase_old_recordings();
    EXPECT_EQ(fs_partitions_between(domain_selector::any, 0, INT32_MAX).size(), before.size());
    unprotected_video_age = 500;
    erase_old_recordings();
    unprotected_video_age = 0;
    const auto left = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_EQ(left.size(), 3u); // one is protected, one is being read, one is copied next
    EXPECT_EQ(left[0].place, before[1].place);
    EXPECT_EQ(left[1].place, before[2].place);
    EXPECT_EQ(left[2].place, before[3].place);
    ASSERT_EQ(reused.size(), before.size() - 3);
    EXPECT_EQ(reused[0].from, before[0].record.start_time);
    EXPECT_EQ(reused[0].to, before[0].record.end_time + 1);

    EXPECT_EQ(fs_add_full_realm("/hdd0/video", 0, 0, domain_number::primary), 1); // as after a restart
    EXPECT_EQ(fs_partitions_between(domain_selector::any, 0, INT32_MAX).size(), 3u);
    max_prot_part_percent = 0;
}

// A picture every ten minutes would fit into one partition, with the newest of them.
TEST_F(recording, is_forgotten_in_time_and_not_before_where_little_is_recorded) {
    constexpr int64_t HOUR = 3'600'000;
    constexpr int64_t PAUSE = HOUR / 6;
    record_on(std::make_shared<memory_disk>(32 * MIB));
    open();
    unprotected_video_age = 86400;
    for (now = START - 40 * HOUR; now < START; now += PAUSE) {
        ASSERT_EQ(write_picture(control, 1, now), WRITE_STORED);
        ASSERT_TRUE(next_is_open());
    }
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_TRUE(becomes_true([] { // what is left is closed by and by
        erase_old_recordings();
        return !find_picture(1, START - 28 * HOUR);
    }));
    unprotected_video_age = 0;
    for (int64_t at = START - 24 * HOUR; at < START; at += PAUSE) {
        EXPECT_TRUE(find_picture(1, at)) << (START - at) / HOUR;
    }
}

TEST_F(recording, is_not_forgotten_because_another_unit_tells_late_times) {
    constexpr int64_t DAY = 86'400'000;
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    timerfn_set_clock(START + 1'000'000);
    now = START;
    record(1000);
    max_video_age = 1;
    for (int days = 1; days <= 50; ++days) {
        EXPECT_EQ(write_picture(control, 2, START + days * DAY), WRITE_STORED);
        std::this_thread::sleep_for(std::chrono::milliseconds(2)); // the next partition is opened meanwhile
    }
    max_video_age = 0;
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_TRUE(find_picture(1, START));
}

TEST_F(recording, is_forgotten_after_days_but_not_because_the_clock_was_set_ahead) {
    constexpr int64_t DAY = 86'400'000;
    kernel::make_time_movable();
    record_on(std::make_shared<memory_disk>(16 * MIB));
    const auto record_at = [&](int64_t time) {
        open();
        now = time;
        record(100);
        close();
    };
    const auto left_after = [](int days) {
        for (int hour = 0; hour < days * 24; ++hour) {
            time_pass(std::chrono::hours(1));
            steady_time_check();
            erase_old_recordings();
        }
        erase_old_recordings();
        return fs_partitions_between(domain_selector::any, 0, INT32_MAX).size();
    };
    record_at(START - 4 * DAY);
    record_at(START);
    EXPECT_EQ(left_after(0), 2u);
    max_video_age = 3;
    EXPECT_EQ(left_after(0), 1u);
    timerfn_set_clock(START + 40 * DAY);
    EXPECT_EQ(left_after(0), 1u);
    EXPECT_EQ(left_after(2), 1u);
    record_at(timerfn_clock());
    EXPECT_EQ(left_after(2), 1u); // that from before is as old as that now
    EXPECT_TRUE(find_picture(1, now - 2 * STEP));
    EXPECT_EQ(left_after(2), 0u);
    max_video_age = 0;
}

TEST_F(recording, stays_in_its_partition_while_pictures_come) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    now = START;
    for (const int days : {0, 1, 0}) { // without a limit, and with one as long as a partition
        max_video_age = days;
        now += 1000;
        EXPECT_EQ(write_picture(control, 1, now), WRITE_STORED);
        EXPECT_EQ(write_picture(control, 2, 1000), WRITE_STORED); // by another unit's clock
        EXPECT_EQ(fs_flush_write(control), 0);
        timerfn_set_clock(now + 1000);
        fs_close_old_writes();
    }
    EXPECT_EQ(fs_flush_write(control), 0);
    EXPECT_FALSE(rebuild_next_partition()); // it isn't closed, but that is no damage
    EXPECT_EQ(fs_partitions_between(domain_selector::any, 0, INT32_MAX).size(), 1u);
}

} // namespace
