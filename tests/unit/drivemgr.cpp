#include "disks/drivemgr.h"

#include "../patience.h"
#include "base/errors.h"
#include "disks/device.h"
#include "hub/sysvar.h"
#include "os/os.h"

#include <gtest/gtest.h>

#include <map>
#include <mutex>

namespace {

// A disk whose health a test decides
class patient : public device_driver {
  public:
    int64_t read(int64_t, void*, size_t, int) override { return 0; }
    int64_t write(int64_t, const void*, size_t, int) override { return 0; }
    int64_t ioctl(uint32_t command, void* argument) override {
        switch (command) {
        case IOC_POWER_STATE:
            ++passes;
            return awake;
        case IOC_STANDBY:
        case IOC_WAKE:
            awake = command == IOC_WAKE;
            return 0;
        case IOC_SMART_STATUS:
            return smart_status;
        case IOC_GET_STATISTICS:
            static_cast<disk_statistics*>(argument)->written_bytes = written;
            return 0;
        case IOC_READ_SMART: {
            auto& data = static_cast<smart_data*>(argument)->data;
            data[2] = 194; // temperature
            data[2 + 5] = uint8_t(temperature);
            return 0;
        }
        default:
            return -sys::enosupp;
        }
    }

    std::atomic<int> passes = 0;
    std::atomic<bool> awake = true;
    std::atomic<int> smart_status = 0;
    std::atomic<int> temperature = 30;
    std::atomic<int64_t> written = 0;
};

std::mutex told_lock;
uint32_t told_state = 0; // as the last event says
std::string told_alarms;
std::string told_mail;

class drive_manager : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        disk = std::make_shared<patient>();
        drive_mgr_sysvars_init();
        drive_changed.listen([](const std::string& name, uint32_t state) {
            std::lock_guard guard(told_lock);
            told_state = name == "DH0" ? state : told_state;
        });
        drive_alarm_raised.listen([](bool failed) {
            std::lock_guard guard(told_lock);
            told_alarms += failed ? "!" : ".";
        });
        drive_mail_wanted.listen([](const std::string& body) {
            std::lock_guard guard(told_lock);
            told_mail += body;
        });
        ASSERT_EQ(fs_device_install("DH0", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0, disk), 0);
        drive_mgr_start();
    }

    void TearDown() override {
        disk->temperature = 30;
        disk->smart_status = 0;
        pass(2); // while the settings say what a recovery changes
        for (const char* name :
             {"drive_alarm", "drive_notify", "drive_standby", "drive_temp_thresh", "drive_active_timeout"}) {
            set_sysvar(name, "0");
        }
        std::lock_guard guard(told_lock);
        told_alarms.clear();
    }

    // Whole passes of the manager over all drives
    static void pass(int count = 1) {
        for (; count > 0; --count) {
            const int before = disk->passes;
            drive_mgr_check_now();
            ASSERT_TRUE(becomes_true([&] { return disk->passes > before; }));
        }
    }
    static bool tells(uint32_t bit, bool set) {
        return becomes_true([=] {
            std::lock_guard guard(told_lock);
            return bool(told_state & bit) == set;
        });
    }
    static std::string alarms() {
        std::lock_guard guard(told_lock);
        return told_alarms;
    }

    static inline std::shared_ptr<patient> disk;
};

TEST_F(drive_manager, tells_of_a_hot_disk_and_when_it_has_cooled) {
    set_sysvar("drive_alarm", std::to_string(DRIVE_TOO_HOT).c_str());
    disk->temperature = 60;
    pass(2);
    EXPECT_EQ(alarms(), "") << "no limit is set";
    set_sysvar("drive_temp_thresh", "60");
    pass(2);
    EXPECT_EQ(alarms(), "") << "the limit itself is allowed";
    disk->temperature = 61;
    pass();
    EXPECT_TRUE(tells(DRIVE_TOO_HOT, true));
    disk->temperature = 50;
    pass();
    EXPECT_TRUE(tells(DRIVE_TOO_HOT, false));
    disk->smart_status = -sys::einval; // another failure, for which no alarm is wanted
    pass();
    EXPECT_TRUE(tells(DRIVE_SMART_EXCEEDED, true));
    EXPECT_EQ(alarms(), "!.");
    std::lock_guard guard(told_lock);
    EXPECT_EQ(told_mail, "") << "nobody wants any";
}

TEST_F(drive_manager, rests_a_failing_disk_when_that_is_wanted) {
    set_sysvar("drive_standby", std::to_string(DRIVE_ERROR).c_str());
    set_sysvar("drive_notify", std::to_string(DRIVE_ERROR).c_str());
    disk->smart_status = -sys::eio;
    pass();
    EXPECT_TRUE(becomes_true([] { return !disk->awake; }));
    EXPECT_TRUE(tells(DRIVE_ERROR, true));
    {
        std::lock_guard guard(told_lock);
        EXPECT_NE(told_mail.find("Disk 0: device error"), std::string::npos) << told_mail;
    }
    disk->smart_status = 0;
    pass(10);
    EXPECT_FALSE(disk->awake);
    pass(120); // it is looked at every two hours
    EXPECT_TRUE(becomes_true([] { return disk->awake.load(); }));
    EXPECT_TRUE(tells(DRIVE_ENABLED, true));
}

TEST(drive_titles, are_the_same_for_devices_and_paths) {
    const std::pair<const char*, const char*> cases[] = {
        {"DH0", "Disk 0"},
        {"dh12", "Disk 12"},
        {"/hdd0b", "Disk 0, part b"},
        {"/edd1", "Network disk 1"},
        {"/udd10", "USB drive 10"},
        {"DM0", "Memory card 0"},
        {"/datadrive", "/datadrive"},
        {"", ""},
    };
    for (const auto& [name, title] : cases) {
        EXPECT_EQ(drive_title(name), title);
    }
}

// More passes than these may come at any time.
TEST_F(drive_manager, lets_an_idle_disk_sleep_unless_somebody_needs_it) {
    const auto comes_to = [](bool awake) {
        return becomes_true([=] {
            pass();
            return disk->awake == awake;
        });
    };
    set_sysvar("drive_active_timeout", "5");
    for (int i = 0; i < 10; ++i) {
        ++disk->written;
        pass();
        EXPECT_TRUE(disk->awake) << i;
    }
    EXPECT_TRUE(comes_to(false));
    drive_mgr_keep_awake("dh0", true);
    EXPECT_TRUE(comes_to(true));
    pass(10);
    EXPECT_TRUE(disk->awake);
    drive_mgr_keep_awake("dh0", false);
    EXPECT_TRUE(comes_to(false));
    ++disk->written;
    EXPECT_TRUE(comes_to(true));
}

} // namespace
