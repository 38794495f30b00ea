#include "unit/rtcvar.h"

#include "../data_folder.h"
#include "board/chips/i2c.h"
#include "drivers/rtc.h"
#include "hub/config.h"

#include <fstream>

namespace {

class BatteryWords : public DataFolder {
  protected:
    int start(int seconds_later = 0, bool restarted = true) {
        open_memories();
        EXPECT_EQ(board_rtc_probe(), 0);
        EXPECT_EQ(rtc_drv_nv_init(RTC_SLOTS), 0);
        rtc_set_seconds(rtc_seconds() + seconds_later);
        rtcvar_prepare();
        options.restarted = restarted;
        return rtc_boot_check();
    }

    void empty_memory() {
        start();
        rtcvar_set(RTC_BOOT_MARKER, 0);
    }
};

TEST_F(BatteryWords, NewUnitStartsNormally) {
    EXPECT_EQ(start(), SAFE_MODE_OFF);
    EXPECT_EQ(start(), SAFE_MODE_OFF);
}

TEST_F(BatteryWords, RapidRestartsEndInSafeMode) {
    empty_memory();
    EXPECT_EQ(start(), SAFE_MODE_INIT);
    for (int run = 2; run <= 16; ++run) {
        EXPECT_EQ(start(), SAFE_MODE_OFF) << run;
    }
    EXPECT_EQ(start(), SAFE_MODE_REBOOT_COUNT);
    EXPECT_EQ(rtcvar_get_reboot_count(), 0u);
}

TEST_F(BatteryWords, PowerCutsCountNeitherAloneNorBetweenCrashes) {
    for (int run = 1; run <= 20; ++run) {
        EXPECT_EQ(start(0, false), SAFE_MODE_OFF) << run;
    }
    for (int crash = 1; crash < 15; ++crash) {
        EXPECT_EQ(start(), SAFE_MODE_OFF) << crash;
        EXPECT_EQ(start(0, false), SAFE_MODE_OFF) << crash;
    }
    EXPECT_EQ(start(), SAFE_MODE_REBOOT_COUNT);
}

TEST_F(BatteryWords, AQuietHourOrAControlledStopClearsTheCount) {
    start();
    start();
    EXPECT_EQ(rtcvar_get_reboot_count(), 1u);
    EXPECT_EQ(start(3601), SAFE_MODE_OFF);
    EXPECT_EQ(rtcvar_get_reboot_count(), 0u);
    rtcvar_set(RTC_REBOOT_COUNT, 240);
    EXPECT_EQ(start(), SAFE_MODE_USER);
}

TEST_F(BatteryWords, LieInTheClockFile) {
    start();
    std::ifstream file(options.data + "/clock", std::ios::binary);
    char marker[4];
    file.seekg(180).read(marker, sizeof marker);
    EXPECT_EQ(std::string(marker, 4), "\x78\x56\x34\x12");
}

TEST_F(BatteryWords, DamagedClockFileIsKept) {
    start();
    std::ofstream(options.data + "/clock") << "rubbish";
    EXPECT_EQ(start(), SAFE_MODE_OFF);
    EXPECT_TRUE(std::filesystem::exists(options.data + "/clock.damaged"));
}

TEST_F(BatteryWords, TextsAndMasksComeBackOnce) {
    start();
    rtcvar_set_assert_location("a_rather_long_name.cpp", 77);
    std::string file;
    EXPECT_EQ(rtcvar_get_assert_location(file), 77);
    EXPECT_EQ(file, "a_rather_long_na");
    rtcvar_add_cam_fail_mask(mask64(0x7, 0));
    rtcvar_add_cam_fail_mask(mask64(0x20, 0x80000000));
    EXPECT_EQ(rtcvar_take_cam_fail_string(), "1-3,6,64");
    EXPECT_EQ(rtcvar_take_cam_fail_string(), "");
}

TEST_F(BatteryWords, ClockIsSetInOneTransfer) {
    start();
    i2c_take_trace();
    rtc_set_seconds(1267401599); // Sunday, 28 February 2010, 23:59:59
    const std::vector<uint8_t> fields = {0x59, 0x59, 0x23, 1, 0x28, 2, 0x10};
    int found = 0;
    for (const i2c_transfer& transfer : i2c_take_trace()) {
        found += transfer.device == CLOCK_CHIP && transfer.sub_address == std::vector<uint8_t>{2} &&
                 transfer.data == fields;
    }
    EXPECT_EQ(found, 1);
}

TEST_F(BatteryWords, ClockKeepsWhatIsSet) {
    start();
    for (const int32_t time : {0, 1267401599, 1709164800, 2145916799}) {
        EXPECT_EQ(rtc_set_seconds(time), 0);
        EXPECT_NEAR(rtc_seconds(), time, 1);
    }
}

} // namespace
