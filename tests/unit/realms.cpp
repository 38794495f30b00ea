// Realms: their files, how they are made, and what becomes of damaged ones.

#include "../files.h"
#include "base/bytes.h"
#include "board/disk.h"
#include "disks/hostdisk.h"
#include "fs/fat/fat.h"
#include "fs/fat/format.h"
#include "fs/fileapi.h"
#include "os/timerfn.h"
#include "recorded.h"
#include "store/protection.h"
#include "store/realmbuild.h"
#include "store/realmsetup.h"
#include "store/rebuild.h"
#include "store/storestart.h"
#include "store/totals.h"
#include "store/vidctrl.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {

TEST(control_file, reads_lines_of_all_units) {
    const struct {
        const char* text;
        int nfiles;
        std::vector<int> lost;
        partition_record last;
    } cases[] = {
        {"2, 1048576, 1, 99, 7, 210                                      \n"
         "0, 0, 0, 0, 0                                                  \n"
         "1700000000, 1700000060, 1800000000, 7, 8000000000000005        \n",
         2,
         {},
         {1700000000, 1700000060, 1800000000, 7, mask64(5, 0x80000000), 0}},
        {"2 1048576 1 99 7\n0 0 0 0 0\n1700000000 1700000060 1 7 5\n",
         2,
         {},
         {1700000000, 1700000060, 1, 7, mask64(5, 0), 0}},
        {"2, 1048576, 1, 99, 7, 210                                      \n"
         "\1\2\3\4                                                           \n"
         "1700000000, 1700000060, 0, 7, 5                                \n",
         2,
         {0},
         {1700000000, 1700000060, 0, 7, mask64(5, 0), 0}},
        {"2, 1048576, 1, 99, 7, 210                                      \n", 2, {0, 1}, {}},
        {"", 0, {}, {}},
        {"-1, 1048576, 0, 0, 0, 210", 0, {}, {}},
        {"2000000000, 1048576, 0, 0, 0, 210", 0, {}, {}},
        {"what is this", 0, {}, {}},
    };
    for (const auto& expected : cases) {
        const control_data control = parse_control(expected.text);
        EXPECT_EQ(control.header.nfiles, expected.nfiles) << expected.text;
        EXPECT_EQ(control.lost, expected.lost) << expected.text;
        if (!control.records.empty() && control.lost.size() < control.records.size()) {
            const partition_record& last = control.records.back();
            EXPECT_EQ(last.start_time, expected.last.start_time) << expected.text;
            EXPECT_EQ(last.protect, expected.last.protect) << expected.text;
            EXPECT_EQ(last.entries, expected.last.entries) << expected.text;
            EXPECT_EQ(last.camera_mask, expected.last.camera_mask) << expected.text;
        }
    }
}

// A disk that takes no more room on the host than what is written on it
class realms_on_disk : public testing::Test {
  protected:
    void insert(int64_t size) {
        std::string problem;
        ASSERT_TRUE(disk_make(image, size, problem, [](auto) { return true; })) << problem;
        disk = disk_image::open(image, problem);
        ASSERT_TRUE(disk) << problem;
        rtfs_fs_register();
        ASSERT_EQ(host_disk_install("DH0", disk_bay::hard_disk, 0, disk), 0);
        ASSERT_EQ(fat::format("DH0"), 0);
        ASSERT_EQ(sys::mount("DH0", "/hdd0", "FAT"), 0);
    }

    void insert_with_small_partitions() {
        insert(64 << 20);
        fs_mktree("/hdd0/video/x");
        write_whole_file("/hdd0/video/realm.vidcfg.ini", "file_size=1048576\r\n");
        ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    }

    void TearDown() override {
        fs_blank_realm(PATH);
        sys::umount("/hdd0");
        const std::string report = run("fsck.fat -n " + image);
        EXPECT_EQ(report.find("status "), report.npos) << report;
        fs_device_remove("DH0");
        std::filesystem::remove(image);
    }

    void record(int pictures) {
        write_control* control = fs_open_write(domain_number::primary, true);
        for (int64_t clock = START; clock < START + 40 * pictures; clock += 40) {
            ASSERT_EQ(write_picture(control, 1, clock), WRITE_STORED);
        }
        fs_close_write(control);
    }

    static constexpr int64_t START = 1'700'000'000'000;
    std::shared_ptr<disk_image> disk;

    static constexpr const char* PATH = "/hdd0/video";
    const std::string image =
        std::filesystem::temp_directory_path() / ("realms." + std::to_string(getpid()) + ".img");
};

TEST_F(realms_on_disk, fill_a_new_drive) {
    constexpr int64_t SECTORS = 32 + 2 * 2001 + 256'002 * 8; // FAT32 with 1,048,576,000 bytes for files
    insert(SECTORS * 512);
    ASSERT_EQ(fs_get_total_size("/hdd0"), 1'048'576'000);
    ASSERT_EQ(fs_get_cluster_size("/hdd0"), 4096);
    ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);

    const std::string control = contents("/hdd0/video/vidctrl.dat");
    EXPECT_EQ(control.size(), 6336u);
    EXPECT_EQ(control.substr(0, 128), "98, 10485760, 0, 0, 0, 210" + std::string(37, ' ') +
                                          "\n0, 0, 0, 0, 0" + std::string(50, ' ') + "\n");
    EXPECT_EQ(
        contents("/hdd0/video/realm.vidcfg.ini"),
        "[Custom Realm]\r\nmax_blocks=-1\r\nfile_size=10485760\r\ndisk_offset=160\r\nrecord_domain=1\r\n");
    const store_totals totals = fs_get_totals();
    EXPECT_EQ(totals.storage_mb, 980);
    EXPECT_EQ(totals.partitions, 98);
    for (const char* name : {"DIR00000/VID00000.PAR", "DIR00000/VID00063.PAR", "DIR00001/VID00097.PAR"}) {
        sys::file_status status;
        ASSERT_EQ(sys::stat((std::string(PATH) + "/" + name).c_str(), &status), 0) << name;
        EXPECT_EQ(status.size, 10'485'760) << name;
    }
}

// The control file was lost, or a build cut off, when the files were there already.
TEST_F(realms_on_disk, keep_the_files_that_are_there) {
    insert_with_small_partitions();
    const int partitions = fs_get_totals().partitions;
    ASSERT_GT(partitions, 50);
    for (const char* lost : {"vidctrl.dat", "DIR00000/VID00007.PAR"}) {
        sys::unlink((std::string(PATH) + "/vidctrl.dat").c_str());
        sys::unlink((std::string(PATH) + "/" + lost).c_str());
        EXPECT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
        EXPECT_EQ(fs_get_totals().partitions, partitions) << lost;
    }
}

TEST_F(realms_on_disk, find_their_recordings_without_a_control_file) {
    timerfn_set_clock(START + 86'400'000); // later than the pictures: the order of writing isn't their time
    insert_with_small_partitions();
    record(2000);
    max_prot_part_percent = 100;
    ASSERT_EQ(fs_protect(int32_t(START / 1000) + 20, int32_t(START / 1000) + 40, -1), 0);
    const auto recorded = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    const std::string path = std::string(PATH) + "/vidctrl.dat";
    const std::string good = contents(path);
    std::string old_style = good; // of older units: lines of any length, without commas
    std::erase(old_style, ',');
    for (size_t blanks; (blanks = old_style.find(" \n")) != old_style.npos;) {
        old_style.erase(blanks, 1);
    }
    const std::string damaged[] = {
        old_style,
        "",
        std::string(good.size(), '\0'),
        std::string(good.size() / 2, ','),
        good.substr(0, 100),
        std::string(good).replace(0, 64, 64, '?'),
        std::string(good).replace(64 * 3, 64 * 5, 64 * 5, '\xFF'),
    };
    for (const std::string& text : damaged) {
        write_whole_file(path.c_str(), text);
        if (text.empty()) {
            write_whole_file((std::string(PATH) + "/vidorder.dat").c_str(), "");
        }
        ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1) << text.substr(0, 64);
        const auto found = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
        ASSERT_EQ(found.size(), recorded.size()) << text.substr(0, 64);
        for (size_t i = 0; i < found.size(); ++i) {
            EXPECT_EQ(found[i].place, recorded[i].place);
            EXPECT_EQ(found[i].record.entries, recorded[i].record.entries);
            EXPECT_EQ(found[i].record.camera_mask, recorded[i].record.camera_mask);
            EXPECT_EQ(found[i].record.protect, recorded[i].record.protect);
        }
        EXPECT_EQ(contents(path).size(), good.size());
        EXPECT_TRUE(find_picture(1, START + 40'000));
    }

    int lost = 0; // with the folder that named them
    while (sys::unlink(partition_path(PATH, lost).c_str()) == 0) {
        ++lost;
    }
    EXPECT_GT(lost, 0);
    ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    EXPECT_TRUE(find_picture(1, START + 40'000));

    // What a partition holds that was not closed, or is damaged itself, is looked for.
    const int partition = sys::open("/hdd0/video/DIR00000/VID00000.PAR", sys::open_write);
    EXPECT_EQ(sys::write(partition, std::string(512, '\0').data(), 512), 512);
    sys::close(partition);
    write_whole_file(path.c_str(), "");
    ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    EXPECT_FALSE(fs_has_all_drives()); // nobody takes what isn't found yet for lost
    while (rebuild_next_partition()) {
    }
    EXPECT_TRUE(fs_has_all_drives());
    EXPECT_TRUE(find_picture(1, START));

    const std::string order_path = std::string(PATH) + "/vidorder.dat";
    write_whole_file(order_path.c_str(), std::string(contents(order_path).size(), '\xFF')); // a worn card
    ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    std::vector<uint32_t> order;
    EXPECT_TRUE(read_order(PATH, order));
    EXPECT_EQ(std::ranges::max(order), uint32_t(recorded.back().record.start_time));

    // Without the order of writing the recordings' own times tell it.
    sys::unlink(order_path.c_str());
    write_whole_file(path.c_str(), damaged[2]);
    EXPECT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    EXPECT_EQ(fs_partitions_between(domain_selector::any, 0, INT32_MAX).size(), recorded.size());

    // One that can't be read may be read the next time.
    sys::unlink(path.c_str());
    sys::mkdir(path.c_str());
    EXPECT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 0);
    EXPECT_EQ(fs_get_realm_trouble(domain_number::primary), "The disk can't be read");
    sys::rmdir(path.c_str());
    write_whole_file(path.c_str(), good);
    EXPECT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
    EXPECT_TRUE(find_picture(1, START + 40'000));
    max_prot_part_percent = 0;
}

// Recording must not end for one sector out of millions, nor what it told of be written over.
TEST_F(realms_on_disk, lose_nothing_with_a_sector_of_their_control_file) {
    timerfn_set_clock(START);
    insert_with_small_partitions();
    record(5000);
    max_prot_part_percent = 100;
    const std::string path = std::string(PATH) + "/vidctrl.dat";
    const auto recorded = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
    ASSERT_GT(recorded.size(), 16u); // more than two sectors tell of
    for (const int sector : {0, 1}) {
        ASSERT_EQ(fs_protect(int32_t(START / 1000), INT32_MAX, -1), 0);
        const int file = sys::open(path.c_str(), sys::open_read);
        file_address address;
        ASSERT_EQ(file_extent(file, address), 0);
        sys::close(file);
        disk->damage(address.start / 512 + sector, 1);
        ASSERT_EQ(sys::umount("/hdd0"), 0);
        ASSERT_EQ(sys::mount("DH0", "/hdd0", "FAT"), 0);
        ASSERT_EQ(fs_add_full_realm(PATH, 0, 0, domain_number::primary), 1);
        const auto found = fs_partitions_between(domain_selector::any, 0, INT32_MAX);
        EXPECT_EQ(found.size(), recorded.size()) << sector;
        EXPECT_EQ(fs_get_totals().protected_now, int(recorded.size())) << sector;
    }
    fs_blank_realm(PATH);
    sys::umount("/hdd0"); // a volume that has met the damage is checked at its next mount
    EXPECT_EQ(sys::mount("DH0", "/hdd0", "FAT"), 0);
    max_prot_part_percent = 0;
}

} // namespace
