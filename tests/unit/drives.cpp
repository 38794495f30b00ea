#include "drives/drives.h"

#include "../data_folder.h"
#include "../files.h"
#include "../patience.h"
#include "board/disk.h"
#include "disks/device.h"
#include "drives/diskmonitor.h"
#include "drives/formatdrive.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "hub/sysvar.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

namespace host = std::filesystem;

bool is_mounted(const char* drive) {
    return check_drive_mounted(drive) == 0;
}

// One unit with new disks, for all tests.
class drives : public testing::Test {
  public:
    static void SetUpTestSuite() {
        make_data_folder();
        folder = options.data;
        host::create_directories(folder / "flash");
        options.disks[0] = {folder / "disk0.img", 64 << 20};
        options.card = {folder / "card.img", 40 << 20};
        options.plugged = folder / "plugged";
        std::string problem;
        ASSERT_TRUE(init_file_systems(problem)) << problem;
        ASSERT_TRUE(disk_monitor_wait(60000));
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    static inline host::path folder;
};

TEST_F(drives, are_made_and_mounted_at_the_first_start) {
    for (const char* drive : {"hdd0", "mdd0", "nvd0"}) {
        EXPECT_TRUE(is_mounted(drive)) << drive;
        const std::string path = std::string("/") + drive + "/a/b/c.txt";
        EXPECT_TRUE(write_whole_file(path.c_str(), drive));
        EXPECT_EQ(contents(path), drive);
    }
    EXPECT_FALSE(host::exists(folder / "disk0.img.new"));
    EXPECT_EQ(contents("/C/a/b/c.txt"), "hdd0");
    EXPECT_EQ(sys::rename("/hdd0/a/b/c.txt", "/mdd0/x"), -1);
    EXPECT_EQ(sys::error(), sys::exdev);
    for (const char* device : {"DH0A", "dh0"}) { // they share blocks with "/hdd0"
        EXPECT_EQ(sys::mount(device, "/again", "FAT"), -1);
        EXPECT_EQ(sys::error(), sys::einuse);
        EXPECT_EQ(fs_format(device, "FAT"), sys::einuse);
    }
    EXPECT_EQ(fs_deltree("/hdd0/a"), 0);
    EXPECT_EQ(sys::access("/hdd0/a", 0), -1);
}

TEST_F(drives, serve_for_their_purpose_by_name_or_letter) {
    drives_sysvars_init();
    for (const char* name : {"C", "hdd0"}) {
        EXPECT_EQ(set_sysvar("data_drive", "mdd0"), 0);
        EXPECT_EQ(set_sysvar("data_drive", name), 0);
        EXPECT_EQ(data_drive.get(), "hdd0");
        EXPECT_TRUE(write_whole_file("/datadrive/served", name));
        EXPECT_EQ(contents("/hdd0/served"), name);
    }
    EXPECT_NE(set_sysvar("app_drive", "hdd9"), 0);
    EXPECT_EQ(sys::unlink("/hdd0/served"), 0);
}

TEST_F(drives, come_and_go_with_their_images) {
    const host::path outside = folder / "stick.img", plugged = folder / "plugged/stick.img";
    std::ofstream(outside).close();
    host::resize_file(outside, 16 << 20);
    ASSERT_EQ(system(("mkfs.fat -F 16 -n STICK " + outside.string() + " >/dev/null && echo from outside >" +
                      (folder / "note").string() + " && mcopy -i " + outside.string() + " " +
                      (folder / "note").string() + " ::/Note.txt")
                         .c_str()),
              0);
    host::rename(outside, plugged);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd0"); }));
    EXPECT_EQ(contents("/udd0/note.TXT"), "from outside\n");
    EXPECT_TRUE(write_whole_file("/udd0/reply.txt", "from inside"));
    int file = sys::open("/udd0/reply.txt", sys::open_read);

    EXPECT_TRUE(becomes_true([&] {
        return run("mtype -i " + plugged.string() + " ::/reply.txt").find("inside") != std::string::npos;
    }));
    host::rename(plugged, outside);
    EXPECT_TRUE(becomes_true([] { return !is_mounted("udd0"); }));
    char byte;
    EXPECT_EQ(sys::read(file, &byte, 1), -1);
    sys::close(file);
    EXPECT_EQ(system(("mtype -i " + outside.string() + " ::/reply.txt | grep -q inside").c_str()), 0);

    host::rename(outside, plugged);
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd0"); }));
    usb_mon_post_event("DU0", false);
    EXPECT_TRUE(disk_monitor_wait(60000));
    EXPECT_FALSE(is_mounted("udd0"));
    host::rename(plugged, outside);
    EXPECT_EQ(system(("fsck.fat -n " + outside.string() + " >/dev/null").c_str()), 0)
        << "asked to leave first";

    host::create_symlink(outside, plugged); // as to a drive of the host
    ASSERT_TRUE(becomes_true([] { return is_mounted("udd0"); }));
    host::rename(outside, folder / "away");
    EXPECT_TRUE(becomes_true([] { return !is_mounted("udd0"); }));
    host::remove(plugged);
}

// What the recording store writes raw to the disk is what a reader of the file sees.
TEST_F(drives, place_files_as_one_run) {
    std::vector<byte_run> runs;
    ASSERT_GT(get_free_list("/hdd0", runs, 10 << 20), 0);
    const int64_t wanted = runs[0].start + (4 << 20);
    EXPECT_EQ(create_contiguous("/hdd0/video/VID00001.PAR", 1 << 20, wanted), wanted);
    EXPECT_EQ(create_contiguous("/hdd0/video/VID00002.PAR", int64_t(1) << 30), 0) << "larger than the disk";
    EXPECT_EQ(sys::access("/hdd0/video/VID00002.PAR", 0), -1);

    const int file = sys::open("/hdd0/video/VID00001.PAR", sys::open_read);
    file_address address;
    ASSERT_EQ(file_extent(file, address), 0);
    EXPECT_EQ(address.start, wanted);
    open_device device;
    ASSERT_EQ(device.open(address.device), 0);
    std::string block(512, 'p');
    EXPECT_EQ(device.write(address.start, block.data(), block.size()), 512);
    std::string back(512, 0);
    EXPECT_EQ(sys::read(file, back.data(), back.size()), 512);
    EXPECT_EQ(back, block);
    sys::close(file);

    ASSERT_TRUE(write_whole_file("/hdd0/a", std::string(100'000, 'a')) && write_whole_file("/hdd0/b", "b"));
    const int longer = sys::open("/hdd0/a", sys::open_write | sys::open_append);
    EXPECT_EQ(sys::write(longer, std::string(1 << 20, 'a').data(), 1 << 20), 1 << 20);
    EXPECT_EQ(file_extent(longer, address), -1) << "in several pieces";
    sys::close(longer);
}

TEST_F(drives, hold_a_ram_disk_of_any_size) {
    ASSERT_EQ(config_ramdisk(0, 256, 8), 1);
    EXPECT_TRUE(write_whole_file("/rdd0/x", "1"));
    EXPECT_GT(fs_get_total_size("/rdd0/"), 900'000);
    ASSERT_EQ(config_ramdisk(0, 512, 8), 1);
    EXPECT_EQ(contents("/rdd0/x"), "");
    EXPECT_GT(fs_get_total_size("/rdd0/"), 1'900'000);
    EXPECT_EQ(config_ramdisk(0, 0, 8), 0);
    EXPECT_FALSE(is_mounted("rdd0"));
    EXPECT_EQ(config_ramdisk(0, 256, 8), 1);
}

} // namespace
