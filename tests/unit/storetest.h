#pragma once

// A recording store on disks in memory, with partitions of 1 MiB.

#include "../files.h"
#include "drives/allocation.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "fs/smallfs.h"
#include "memory_disk.h"
#include "os/timerfn.h"
#include "recorded.h"
#include "store/realmsetup.h"
#include "store/storestart.h"
#include "store/totals.h"
#include "store/variables.h"
#include "unit/steadytime.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

inline constexpr int64_t MIB = 1 << 20;
inline constexpr int64_t START = 1'700'000'000'000; // ms

class store_test : public testing::Test {
  public:
    static void SetUpTestSuite() {
        ASSERT_EQ(rtfs_fs_register(), 0);
        fs_filesys_register(update_file_system());
        ASSERT_EQ(sys::mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        timerfn_set_clock(START);
        application = std::make_shared<memory_disk>(2 * MIB);
        insert("DT9", "/mdd0", application, true);
        fs_set_logname("/appdrive", "/mdd0");
        ASSERT_EQ(sys::mkdir("/mdd0/etc"), 0);
        vid_storage_web_override = 1;
        write_par_lahead = 2;
        ASSERT_EQ(fs_init_realms(""), 0);
    }

    static void insert(const char* device, const char* path, std::shared_ptr<memory_disk> disk, bool is_new) {
        ASSERT_EQ(fs_device_install(device, DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0, disk), 0);
        if (is_new) {
            ASSERT_EQ(fat::format(device), 0);
        }
        ASSERT_EQ(sys::mount(device, path, "FAT"), 0);
    }

  protected:
    struct used_disk {
        std::shared_ptr<memory_disk> disk;
        std::string device; // "DT0"
        std::string mount;  // "/hdd0"
    };

    void record_on(std::shared_ptr<memory_disk> disk, int64_t file_size = MIB,
                   domain_number domain = domain_number::primary) {
        const std::string number = std::to_string(disks.size());
        const used_disk& used = disks.emplace_back(disk, "DT" + number, "/hdd" + number);
        insert(used.device.c_str(), used.mount.c_str(), disk, true);
        const std::string realm = used.mount + "/video";
        fs_mktree((realm + "/x").c_str());
        ASSERT_TRUE(write_whole_file((realm + "/realm.vidcfg.ini").c_str(),
                                     "file_size=" + std::to_string(file_size) +
                                         "\r\nrecord_domain=" + std::to_string(int(domain)) + "\r\n"));
        ASSERT_EQ(fs_add_full_realm(realm, 0, 0, domain), 1);
        ASSERT_EQ(vid_allocate(used.mount), 1);
    }

    void SetUp() override { set_clock_long_ago(START); }

    // Nobody doubts it any more.
    static void set_clock_long_ago(int64_t clock) {
        timerfn_set_clock(clock);
        steady_time_start();
    }

    // Whatever happened, the disks are sound.
    void TearDown() override {
        close();
        for (const used_disk& used : disks) {
            drv_dealloc(used.mount, DRIVE_FOR_VIDEO);
            fs_blank_realm(used.mount + "/video");
            sys::umount(used.mount.c_str());
            sys::mount(used.device.c_str(), used.mount.c_str(), "FAT"); // mends what a failing write left
            sys::umount(used.mount.c_str());
            EXPECT_EQ(check(*used.disk), "");
            fs_device_remove(used.device.c_str());
        }
    }

    static std::string check(memory_disk& disk) {
        const std::string image =
            std::filesystem::temp_directory_path() / ("store." + std::to_string(getpid()));
        disk.save(image);
        const std::string report = run("fsck.fat -n " + image);
        std::filesystem::remove(image);
        return report.find("status") == report.npos ? "" : report;
    }

    void open() { control = fs_open_write(domain_number::primary, true); }
    void close() {
        if (control) {
            fs_close_write(control);
            control = nullptr;
        }
    }

    std::vector<used_disk> disks;
    write_control* control = nullptr;
    static inline std::shared_ptr<memory_disk> application;
};
