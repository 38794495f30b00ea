// What an alarm protects can be shown from its first second: also the partition before is kept when the
// pictures build on what it holds.

#include "../patience.h"
#include "alarms/alarmio.h"
#include "alarms/zones.h"
#include "base/format.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "motion_settings.h"
#include "store/variables.h"
#include "storetest.h"
#include "unit/alarmcounts.h"
#include "unit/zoneinputs.h"

namespace {

constexpr const char* PROTECTS = "80"; // at any time: "alarm_mode", "vmd_mode"

class hanging_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;
    int64_t read(int64_t position, void* buffer, size_t size, int flags) override {
        hangs.wait(true);
        return memory_disk::read(position, buffer, size, flags);
    }
    int64_t write(int64_t position, const void* data, size_t size, int flags) override {
        hangs.wait(true);
        return memory_disk::write(position, data, size, flags);
    }
    void answer() {
        hangs = false;
        hangs.notify_all();
    }

    std::atomic<bool> hangs = false;
};

class alarm_protection : public store_test {
  protected:
    static void SetUpTestSuite() {
        store_test::SetUpTestSuite();
        config.contacts = 8;
        config.cameras = 2;
        register_motion_settings();
        alarm_io_init();
        zones_init();
        zones_start();
        vmd_start();
        vmd_alarms_start();
        update_record_profiles(0);
        max_prot_part_percent = 50;
    }

    void record(int64_t clock) {
        timerfn_set_clock(clock);
        ASSERT_EQ(write_picture(control, 1, clock), WRITE_STORED);
        ASSERT_EQ(fs_flush_write(control), 0);
    }

    // Pictures that build on each other, the first of them alone in its partition
    void record_across_partitions(int64_t first, int64_t last) {
        record_on(disk);
        open();
        for (int64_t clock = first; clock <= last; clock += 1000) {
            const pic_struct header =
                picture_header(1, clock, 4000, clock == first ? PIC_MODE_H264_I : PIC_MODE_H264_P);
            ASSERT_EQ(fs_write_pic(control, header, picture_data(header)), WRITE_STORED);
            if (clock == first) {
                ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
            }
        }
        ASSERT_EQ(fs_flush_write(control), 0);
    }

    const std::shared_ptr<hanging_disk> disk = std::make_shared<hanging_disk>(16 * MIB);

    static int protected_partitions() {
        const auto found = fs_partitions_between(domain_selector::primary, 0, INT32_MAX);
        return int(std::ranges::count_if(found, [](const stored_partition& partition) {
            return partition.record.protect > PROTECT_RESERVED;
        }));
    }
    static bool all_protected() { return protected_partitions() == 2; }
};

TEST_F(alarm_protection, reaches_back_to_the_key_picture_at_motion) {
    record_across_partitions(START - 5000, START);
    set_sysvar("vmd_mode[0]", PROTECTS);
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(1)}));
    EXPECT_TRUE(becomes_true(all_protected));
}

TEST_F(alarm_protection, reaches_back_to_the_key_picture_in_a_zone) {
    record_across_partitions(START - 15000, START);
    set_sysvar("alarm_mode[0]", PROTECTS);
    set_sysvar("zone_base[0]", "97");
    cbus_write_outputs(15, 1);
    zones_evaluate();
    EXPECT_TRUE(becomes_true(all_protected));
}

TEST_F(alarm_protection, of_motion_takes_in_each_partition_while_it_lasts) {
    record_on(disk);
    open();
    record(START);
    set_sysvar("vmd_mode[0]", PROTECTS);
    set_sysvar("vmd_alm_duration", "0");
    set_sysvar("vmd_pulse_ext", "1000");
    EXPECT_TRUE(vmd_trigger({.camera = camera_number(1)}));
    EXPECT_TRUE(becomes_true([] { return protected_partitions() == 1; }));
    ASSERT_EQ(fs_move_to_next_write_partition(control), 0);
    record(START + 60'000);
    EXPECT_TRUE(becomes_true(all_protected));
}

TEST_F(alarm_protection, keeps_no_other_alarm_waiting_for_a_disk_that_hangs) {
    record_across_partitions(START - 15000, START);
    disk->hangs = true;
    for (const char* number : {"0", "1"}) {
        set_sysvar(strprintf("vmd_mode[%s]", number).c_str(), PROTECTS);
        set_sysvar(strprintf("alarm_mode[%s]", number).c_str(), PROTECTS);
        set_sysvar(strprintf("zone_base[%s]", number).c_str(), "97");
    }
    vmd_trigger({.camera = camera_number(1)});
    vmd_trigger({.camera = camera_number(2)});
    cbus_write_outputs(15, 1);
    zones_evaluate();
    EXPECT_TRUE(becomes_true([] { return snmp_alarms_counted(COUNT_ACTIVITY) == 2; }));
    EXPECT_TRUE(becomes_true([] { return snmp_alarms_counted(COUNT_ZONES) == 2; }));
    EXPECT_FALSE(all_protected());
    disk->answer();
    EXPECT_TRUE(becomes_true(all_protected));
}

} // namespace
