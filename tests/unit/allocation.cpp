#include "drives/allocation.h"

#include "../data_folder.h"
#include "../files.h"
#include "../patience.h"
#include "base/files.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "drives/usbnames.h"
#include "drives/vidcfg.h"
#include "fs/fileapi.h"
#include "hub/cgi.h"
#include "store/diskcgi.h"
#include "store/realmsetup.h"
#include "unit/records.h"

#include <fstream>

namespace {

namespace host = std::filesystem;

constexpr const char* FIXED = "/SAFE_UPD/appdrive/etc/drv_allocation.dat";
constexpr const char* USB = "/SAFE_UPD/appdrive/etc/usb_allocation.dat";

bool is_mounted(const char* drive) {
    return check_drive_mounted(drive) == 0;
}

// One unit for all tests: its drives live as long as the process.
class allocation : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        make_data_folder();
        options.disks[0] = {options.data + "/disk0.img", 64 << 20};
        options.disks[1] = {options.data + "/disk1.img", 64 << 20};
        options.disks[10] = {options.data + "/disk10.img", 64 << 20};
        options.card = {options.data + "/card.img", 40 << 20};
        options.plugged = options.data + "/plugged";
        std::string problem;
        ASSERT_TRUE(clock_chip_open(problem) && flash_open(problem)) << problem;
        records_load(); // which drive serves as application drive
        usb_names_init();
        ASSERT_TRUE(init_file_systems(problem)) << problem;
        ASSERT_TRUE(disk_monitor_wait(60000));
        ASSERT_EQ(fs_mktree(USB), 0);
        ASSERT_TRUE(write_whole_file(USB, "/udd3 VIDEO,APPDRIVE\n/hdd1 VIDEO\n/udd1 video,tape\r\n/udd2\n"));
        ASSERT_TRUE(write_whole_file(FIXED, std::string(24, '\0'))); // as good as none
        drv_alloc_init();
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    // A disk with a partition table, in or out of the unit
    static host::path stick(const std::string& name) {
        const host::path image = options.data + "/" + name;
        std::ofstream(image).close();
        host::resize_file(image, 16 << 20);
        run("echo '2048,,c' | sfdisk -q " + image.string() + " && mkfs.fat --offset 2048 " + image.string());
        return image;
    }
    static void plug(const host::path& image) { host::rename(image, options.plugged / image.filename()); }
    static void pull(const host::path& image) { host::rename(options.plugged / image.filename(), image); }
};

TEST_F(allocation, a_new_unit_records_on_its_first_disk) {
    EXPECT_EQ(contents(FIXED), "/hdd0 VIDEO\n");
    EXPECT_EQ(drv_alloc_get("/hdd0"), DRIVE_FOR_VIDEO);
    EXPECT_EQ(drv_alloc_get("/hdd1"), 0u);
}

TEST_F(allocation, lines_of_drives_that_are_away_stay) {
    usb_mon_post_event("DH0", false);
    ASSERT_TRUE(disk_monitor_wait(60000));
    ASSERT_FALSE(is_mounted("hdd0"));
    EXPECT_EQ(vid_allocate("/hdd1"), 1);
    EXPECT_EQ(contents(FIXED), "/hdd0 VIDEO\n/hdd1 VIDEO\n");
    EXPECT_EQ(drv_dealloc("/hdd1", DRIVE_FOR_VIDEO), 1);
    EXPECT_EQ(contents(FIXED), "/hdd0 VIDEO\n");
    usb_mon_post_event("DH0", true);
    ASSERT_TRUE(disk_monitor_wait(60000));
    EXPECT_EQ(drv_alloc_get("/hdd0"), DRIVE_FOR_VIDEO);
}

TEST_F(allocation, an_owner_may_want_no_recording) {
    ASSERT_EQ(drv_dealloc("/hdd0", DRIVE_FOR_VIDEO), 1);
    usb_mon_post_event("DH0", false);
    usb_mon_post_event("DH0", true);
    ASSERT_TRUE(disk_monitor_wait(60000));
    EXPECT_TRUE(is_mounted("hdd0"));
    EXPECT_EQ(contents(FIXED), "");
    EXPECT_EQ(vid_allocate("/hdd0"), 1);
}

TEST_F(allocation, disks_with_similar_names_go_alone) {
    usb_mon_post_event("DH1", false);
    ASSERT_TRUE(disk_monitor_wait(60000));
    EXPECT_FALSE(is_mounted("hdd1"));
    EXPECT_TRUE(is_mounted("hdd10"));
    usb_mon_post_event("DH1", true);
    ASSERT_TRUE(disk_monitor_wait(60000));
}

// Who waits for what it may hold would wait for ever.
TEST_F(allocation, a_new_disk_in_its_place_gives_up_a_missing_one) {
    disk_cgi_init();
    static int given_up = 0;
    missing_drive_given_up.listen([] { ++given_up; });
    usb_mon_post_event("DH0", false);
    ASSERT_TRUE(disk_monitor_wait(60000));
    const cgi_row& disks = *web_cgi_find("disks.cgi");
    web_answer unused(-1, {});
    disks.function(unused,
                   web_values(disks.asked, std::vector<std::string_view>{"action=prepare", "disk=DH0"}));
    EXPECT_TRUE(is_mounted("hdd0"));
    EXPECT_EQ(given_up, 1);
}

TEST_F(allocation, a_drive_has_a_use_only_when_that_is_saved) {
    const std::string saved = contents(FIXED);
    const char* const path = "/appdrive/etc/drv_allocation.dat";
    ASSERT_EQ(sys::unlink(path), 0);
    ASSERT_EQ(sys::mkdir(path), 0); // now it can't be written
    EXPECT_EQ(vid_allocate("/hdd1"), -1);
    EXPECT_EQ(drv_alloc_get("/hdd1"), 0u);
    EXPECT_EQ(drv_dealloc("/hdd0", DRIVE_FOR_VIDEO), -1);
    EXPECT_EQ(drv_alloc_get("/hdd0"), DRIVE_FOR_VIDEO);
    ASSERT_EQ(sys::rmdir(path), 0);
    ASSERT_TRUE(write_whole_file(FIXED, saved));
}

TEST_F(allocation, refuses_what_no_drive_can_serve) {
    EXPECT_EQ(vid_allocate(""), 0);
    EXPECT_EQ(vid_allocate("/hdd7"), -1);
    EXPECT_EQ(vid_allocate("/nvd0"), -1);
    EXPECT_EQ(drv_allocate("/hdd0", DRIVE_FOR_APPLICATION), -1);
    EXPECT_EQ(drv_allocate("/udd1", DRIVE_FOR_APPLICATION), -1) << "/udd3 is it";
    EXPECT_EQ(drv_dealloc("/hdd7", DRIVE_FOR_VIDEO), 1);
}

TEST_F(allocation, video_configurations_of_old_name_their_domains) {
    vidcfg_sysvars_init();
    ASSERT_TRUE(write_whole_file("/appdrive/etc/vidcfg.ini",
                                 "[partition 1]\npath=/hdd0/video\nrecord_domain=1\n[partition 2]\n"
                                 "record_domain=2\n[other]\nrecord_domain=3\n"));
    vidcfg_load();
    uint32_t domains = 0;
    EXPECT_EQ(get_record_domains(domains), 2);
    EXPECT_EQ(domains, 6u);
}

TEST_F(allocation, logs_go_where_the_data_goes_unless_told_otherwise) {
    data_drive.set("hdd0");
    log_drive.set("mdd0");
    dbase_drive.set("");
    default_log_drives();
    EXPECT_EQ(log_drive.get(), "mdd0");
    EXPECT_EQ(dbase_drive.get(), "hdd0");
}

TEST_F(allocation, reads_what_people_wrote) {
    EXPECT_EQ(drv_alloc_get("/udd3"), DRIVE_FOR_VIDEO | DRIVE_FOR_APPLICATION);
    EXPECT_EQ(drv_alloc_get("/udd1"), DRIVE_FOR_VIDEO);
    EXPECT_EQ(drv_alloc_get("/udd2"), 0u);
    EXPECT_EQ(drv_alloc_get("/hdd1"), 0u) << "it stands in the file of USB drives";
}

// Names with a use, "/udd1" and "/udd3", are kept for drives that have them reserved.
TEST_F(allocation, a_usb_drive_keeps_the_name_reserved_for_it) {
    const host::path first = stick("first.img"), second = stick("second.img"), third = stick("third.img");
    plug(first);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd0"); }));
    EXPECT_EQ(usb_reserve("/udd0", "/udd5"), -1);
    EXPECT_EQ(usb_reserve("/udd0", "/udd1"), 1);
    EXPECT_TRUE(is_mounted("udd1"));
    EXPECT_FALSE(is_mounted("udd0"));
    pull(first);
    ASSERT_TRUE(becomes_true([] { return !is_mounted("udd1"); }));

    plug(second);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd0"); }));
    plug(third);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd2"); })) << "its own name, /udd1, is kept";
    plug(first);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd1"); }));

    EXPECT_EQ(write_config_string("/udd1", "another unit_udd3"), 0);
    EXPECT_EQ(usb_remount("/udd1"), -1) << "all names are taken or kept";
    pull(third);
    ASSERT_TRUE(becomes_true([] { return !is_mounted("udd2"); }));
    pull(first);
    plug(first);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd2"); }));

    EXPECT_EQ(delete_config_string("/udd2"), 0);
    std::string text;
    EXPECT_EQ(read_config_string(mounted_usb_drives().back().device, text), -1) << text;
}

} // namespace
