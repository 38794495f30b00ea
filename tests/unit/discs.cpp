// Discs, from what the drive is told up to the files on them.

#include "../data_folder.h"
#include "../files.h"
#include "archive/burnfiles.h"
#include "archive/cdrw.h"
#include "archive/disccommands.h"
#include "archive/discdrive.h"
#include "archive/isoimage.h"
#include "archive/isotree.h"
#include "archive/isovolume.h"
#include "base/errors.h"
#include "board/chips/discbay.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "fs/wholefile.h"

#include <fstream>
#include <gtest/gtest.h>

namespace {

// One unit with a disc writer, for all tests.
class discs : public testing::Test {
  public:
    static void SetUpTestSuite() {
        make_data_folder();
        std::filesystem::create_directories(options.data + "/flash");
        options.disks[0] = {options.data + "/disk0.img", 64 << 20};
        options.card = {options.data + "/card.img", 64 << 20};
        std::string problem;
        ASSERT_TRUE(init_file_systems(problem)) << problem;
        ASSERT_TRUE(disk_monitor_wait(60000));
        fs_set_logname("/datadrive", "/hdd0");
        disc_drives_start();
        write_whole_file("/hdd0/small.txt", "small");
        fs_mktree("/hdd0/tree/a/large.bin");
        write_whole_file("/hdd0/tree/a/large.bin", std::string(300'000, 'x'));
        write_whole_file("/hdd0/tree/empty.txt", "");
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    void SetUp() override { disc_bay_put_in("dvd"); }

    iso_image_pointer image(uint32_t kilobytes = 10'000) {
        return iso_image_start("test", kilobytes, "/hdd0");
    }
    int add(const iso_image_pointer& to, const std::string& target) {
        return iso_image_add_file(to.get(), "/hdd0/small.txt", target, iso_source::in_place);
    }
    disc_media media() {
        disc_media found;
        cdrw_check_media(cdrw_open("CD0:"), found);
        return found;
    }
};

TEST_F(discs, what_is_burnt_is_read_again) {
    for (const auto& [kind, drive] :
         {std::pair("cd", "CD0:"), std::pair("cd-rw", "CD0"), std::pair("dvd", "/CD0")}) {
        disc_bay_put_in(kind);
        EXPECT_EQ(media().blocks, std::string(kind) == "dvd" ? 2298496U : 359849U) << kind;
        const auto made = image();
        EXPECT_EQ(iso_image_add_tree(made.get(), "/hdd0/tree", "copy", iso_source::copied), 0);
        EXPECT_EQ(add(made, "A name that is longer than most, as logs of days have"), ISO_OK);
        ASSERT_EQ(iso_image_burn(made.get(), drive), ISO_OK) << kind;
        EXPECT_EQ(iso_image_verify(made.get(), drive), ISO_OK) << kind;
        ASSERT_EQ(iso_mount(drive), 0);
        EXPECT_EQ(contents("/CD0/Copy/A/large.bin"), std::string(300'000, 'x'));
        EXPECT_EQ(contents("/CD0/copy/empty.txt;1"), "");
        EXPECT_EQ(sys::open("/CD0/new", sys::open_write | sys::open_create), -1);
        EXPECT_EQ(iso_umount(drive), 0);
        EXPECT_EQ(iso_image_burn(made.get(), "CD0:"), ISO_PROTECTED) << kind;
    }
}

TEST_F(discs, names_of_a_hostile_disc_lead_nowhere) {
    const auto made = image();
    add(made, "AAAAAA.TXT");
    ASSERT_EQ(iso_image_burn(made.get(), "CD0"), ISO_OK);
    const std::string file = options.data + "/discs/new.img";
    std::string disc(std::filesystem::file_size(file), '\0');
    std::ifstream(file, std::ios::binary).read(disc.data(), std::streamsize(disc.size()));
    disc.replace(disc.find("AAAAAA.TXT"), 10, "../../\33.TX");
    std::ofstream(file, std::ios::binary) << disc;
    ASSERT_EQ(iso_mount("CD0"), 0);
    FS_DSTAT found;
    ASSERT_EQ(fs_findfirst(found, "/CD0/*T*"), 0);
    EXPECT_EQ(found.name, ".._..__.TX");
    fs_findclose(found);
    EXPECT_EQ(contents("/CD0/" + found.name), "small");
    EXPECT_EQ(iso_umount("CD0"), 0);
}

TEST_F(discs, a_changed_source_or_a_scratch_is_found) {
    const auto made = image();
    write_whole_file("/hdd0/changes.txt", "before");
    iso_image_add_file(made.get(), "/hdd0/changes.txt", "x", iso_source::in_place);
    ASSERT_EQ(iso_image_burn(made.get(), "CD0"), ISO_OK);
    write_whole_file("/hdd0/changes.txt", "behind");
    EXPECT_EQ(iso_image_verify(made.get(), "CD0"), ISO_BAD_FILE);
    disc_bay_scratch(iso_files(*made)[0]->extent);
    EXPECT_EQ(iso_image_verify(made.get(), "CD0"), ISO_READ_ERROR);
}

TEST_F(discs, names_and_levels) {
    const auto made = image();
    EXPECT_EQ(add(made, "DIR/FILE.TXT"), ISO_OK);
    EXPECT_EQ(made->root.children[0]->children[0]->name, "FILE.TXT;1");
    EXPECT_EQ(add(made, "dir/file.txt"), ISO_OK); // takes its place
    EXPECT_EQ(made->files, 1);
    for (const std::string name : {"a;0", "a;123456", "", "a#b", "dir"}) {
        EXPECT_EQ(add(made, name), ISO_BAD_FILE) << name;
    }
    EXPECT_EQ(add(made, std::string(57, 'a')), ISO_OK);
    EXPECT_EQ(add(made, std::string(58, 'a')), ISO_BAD_FILE);
    EXPECT_EQ(add(made, "1/2/3/4/5/6/7/file"), ISO_OK);
    EXPECT_EQ(add(made, "1/2/3/4/5/6/7/8/file"), ISO_BAD_FILE);
}

TEST_F(discs, an_image_has_an_end) {
    const auto made = image(1024);
    int files = 0;
    while (add(made, "file" + std::to_string(files)) == ISO_OK) {
        ++files;
    }
    EXPECT_EQ(made->used() + 1, made->capacity);
    EXPECT_GT(files, 400);
    EXPECT_EQ(image(1000), nullptr);
}

TEST_F(discs, a_drive_tells_its_disc) {
    disc_bay_put_in("none");
    EXPECT_FALSE(media().is_present);
    const open_device drive = cdrw_open("CD0");
    uint8_t whole = 0;
    EXPECT_EQ(drive.ioctl(DISC_ERASE, &whole), -sys::enomedium);
    EXPECT_EQ(iso_image_burn(image().get(), "CD0"), ISO_NO_DISC);
    EXPECT_EQ(iso_mount("CD0"), -1);
    disc_bay_put_in("cd");
    EXPECT_TRUE(media().takes_image());
    EXPECT_EQ(drive.ioctl(DISC_ERASE, &whole), -sys::eacces);
    disc_speed speed;
    EXPECT_EQ(drive.ioctl(DISC_SPEED, &speed), 0);
    EXPECT_EQ(speed.write, 40);
    EXPECT_FALSE(cdrw_open("CD7"));
}

TEST_F(discs, a_list_of_files_goes_onto_a_blank_one_only) {
    EXPECT_TRUE(file_op_burn_cd({"/hdd0/small.txt"}, {"CD0:/log.txt"}, "LOG"));
    EXPECT_TRUE(media().is_blank); // the written one was ejected
    const auto made = image();
    add(made, "x");
    iso_image_burn(made.get(), "CD0");
    EXPECT_FALSE(file_op_burn_cd({"/hdd0/small.txt"}, {"CD0:/log.txt"}, "LOG"));
}

TEST(disc_tables, have_their_values) {
    const std::vector<uint8_t> sheet = iso_cue_sheet(41);
    EXPECT_EQ(std::vector<uint8_t>(sheet.end() - 8, sheet.end()),
              (std::vector<uint8_t>{0x41, 0xAA, 0x01, 0x01, 0, 0, 0x02, 0x29}));
    EXPECT_STREQ(cdrw_status_text(-20), "error deferred from previous command");
    EXPECT_STREQ(cdrw_status_text(5), "unknown error");
    EXPECT_STREQ(iso_error_text(-17), "unknown error");
}

} // namespace
