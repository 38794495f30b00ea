#include "../files.h"
#include "base/files.h"
#include "disks/ramdisk.h"
#include "drives/formatdrive.h"
#include "fs/fat/fat.h"
#include "fs/smallfs.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace {

class updates : public testing::Test {
  public:
    static void SetUpTestSuite() {
        rtfs_fs_register();
        fs_filesys_register(update_file_system());
        ASSERT_EQ(sys::mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        ASSERT_EQ(ram_disk_install(0), 0);
        ASSERT_EQ(config_ramdisk(0, 1024, 8), 1);
    }
};

TEST_F(updates, end_in_a_trailer_that_only_plain_readers_see) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/etc/x.ini", "hello"));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/etc/x.ini"), "hello");
    const std::string plain = contents("/rdd0/etc/x.ini");
    ASSERT_EQ(plain.size(), 17u);
    EXPECT_EQ(plain.substr(0, 9), std::string("hello\5\0\0\0", 9));
    EXPECT_EQ(plain.substr(13), std::string("\0\x44\x70\x55", 4));

    sys::file_status status;
    EXPECT_EQ(sys::stat("/SAFE_UPD/rdd0/etc/x.ini", &status), 0);
    EXPECT_EQ(status.size, 5);
    ASSERT_TRUE(write_whole_file("/rdd0/etc/plain.ini", "as it is"));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/etc/plain.ini"), "as it is");

    sys::directory* folder = sys::opendir("/SAFE_UPD/rdd0/etc");
    std::string names;
    for (sys::directory_entry entry; sys::readdir(folder, &entry);) {
        names +=
            entry.is_directory ? "" : std::string(entry.name) + "=" + std::to_string(entry.status.size) + " ";
    }
    sys::closedir(folder);
    EXPECT_EQ(names, "x.ini=5 plain.ini=8 ");
}

TEST_F(updates, keep_the_old_file_until_they_are_closed) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/a", "old content"));
    const int file = sys::open("/SAFE_UPD/rdd0/a", sys::open_read | sys::open_write);
    EXPECT_EQ(sys::lseek(file, 4, SEEK_SET), 4);
    EXPECT_EQ(sys::write(file, "CON", 3), 3);
    EXPECT_EQ(sys::lseek(file, 3, SEEK_END), 14);
    EXPECT_EQ(sys::write(file, "!", 1), 1);
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/a"), "old content");
    EXPECT_EQ(sys::close(file), 0);
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/a"), std::string("old CONtent\0\0\0!", 15));
}

// An interruption after the commit leaves a shadow with a valid trailer; the next reader finishes the change.
TEST_F(updates, are_finished_after_an_interruption) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/b", "new content"));
    const std::string committed = contents("/rdd0/b");
    ASSERT_TRUE(write_whole_file("/rdd0/b", "half a cop"));
    ASSERT_TRUE(write_whole_file("/rdd0/b_upd", committed));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/b"), "new content");
    EXPECT_EQ(contents("/rdd0/b"), committed);

    ASSERT_TRUE(write_whole_file("/rdd0/b_upd", "cut before the commit"));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/b"), "new content");
    EXPECT_EQ(sys::unlink("/SAFE_UPD/rdd0/b"), 0);
    EXPECT_EQ(sys::access("/rdd0/b_upd", 0), -1);
}

TEST_F(updates, keep_the_old_content_when_the_disk_is_full) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", "old content"));
    int64_t room = 0;
    ASSERT_EQ(sys::path_ioctl("/rdd0", FS_GET_FREE_SPACE, &room), 0);
    for (int64_t left : {4096, 24 * 1024}) { // for half of the shadow; for the shadow, but not for the copy
        SCOPED_TRACE(left);
        ASSERT_TRUE(write_whole_file("/rdd0/filler", std::string(size_t(room - left), 'x')));
        const std::string longer(16 * 1024, 'n');
        EXPECT_FALSE(write_whole_file("/SAFE_UPD/rdd0/d", longer));
        const std::string text = contents("/SAFE_UPD/rdd0/d");
        EXPECT_TRUE(text == (left == 4096 ? "old content" : longer)) << text.substr(0, 20) << text.size();
        EXPECT_EQ(contents("/rdd0/d").substr(0, 11), "old content");
        ASSERT_EQ(sys::unlink("/rdd0/filler"), 0);
    }
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", "new content"));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/d"), "new content");
}

TEST_F(updates, can_be_read_while_they_are_saved) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/c", std::string(20000, 'a')));
    std::atomic<bool> saving = true;
    std::thread writer([&] {
        for (int i = 0; i < 100; ++i) {
            EXPECT_TRUE(write_whole_file("/SAFE_UPD/rdd0/c", std::string(20000, char('a' + i % 26))));
        }
        saving = false;
    });
    while (saving) {
        const std::string text = contents("/SAFE_UPD/rdd0/c");
        ASSERT_EQ(text.size(), 20000u) << text;
        ASSERT_EQ(text, std::string(20000, text[0]));
    }
    writer.join();
}

} // namespace
