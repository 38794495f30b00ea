#include "../files.h"
#include "base/files.h"
#include "fs/smallfs.h"
#include "memory_disk.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace {

class updates : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const int ready =
            fs_filesys_register(update_file_system()) || sys::mount("", "/SAFE_UPD", "UPDATE_FS");
        ASSERT_EQ(ready, 0);
    }
    void SetUp() override {
        disk = mount_memory_disk(2 << 20, "/rdd0");
        ASSERT_TRUE(disk);
        ASSERT_EQ(sys::mkdir("/rdd0/etc"), 0);
    }
    void TearDown() override { take_out(); }

    static void take_out() {
        sys::umount("/rdd0");
        fs_device_remove("DT0");
    }

    std::shared_ptr<memory_disk> disk;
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

// For half of the shadow; for the shadow, but not for the copy
TEST_F(updates, outlast_worn_flash_memory) {
    for (const std::string& text :
         {std::string("one sector"), std::string(700, 'a') + std::string(700, 'b')}) {
        ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/w", text));
        const std::string whole = contents("/rdd0/w");
        std::string worn = whole;
        const size_t last = (worn.size() - 1) / 512 * 512;
        worn.replace(last, worn.npos, worn.size() - last, '\xFF');
        ASSERT_TRUE(write_whole_file("/rdd0/w", worn));
        EXPECT_EQ(contents("/SAFE_UPD/rdd0/w"), text);
        EXPECT_EQ(contents("/rdd0/w"), whole);

        worn[0] = '!'; // somebody has changed the file
        ASSERT_TRUE(write_whole_file("/rdd0/w", worn));
        EXPECT_EQ(contents("/SAFE_UPD/rdd0/w"), worn);
    }
}

TEST_F(updates, keep_the_old_content_and_their_room_when_the_disk_is_full) {
    const std::string longer(16 * 1024, 'n');
    const auto free_space = [] {
        int64_t room = 0;
        EXPECT_EQ(sys::path_ioctl("/rdd0", FS_GET_FREE_SPACE, &room), 0);
        return room;
    };
    ASSERT_TRUE(write_whole_file("/rdd0/large", std::string(32 * 1024, 'l')));
    for (int64_t left : {4096, 24 * 1024}) {
        SCOPED_TRACE(left);
        ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", "old content"));
        ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", "old content"));
        ASSERT_TRUE(write_whole_file("/rdd0/filler", std::string(size_t(free_space() - left), 'x')));
        EXPECT_FALSE(write_whole_file("/SAFE_UPD/rdd0/d", longer));
        EXPECT_LT(sys::open("/SAFE_UPD/rdd0/large", sys::open_read | sys::open_write), 0);
        EXPECT_EQ(free_space(), left);
        EXPECT_EQ(contents("/SAFE_UPD/rdd0/d").substr(0, 20), "old content");
        EXPECT_EQ(contents("/rdd0/d").substr(0, 11), "old content");
        ASSERT_TRUE(write_whole_file("/rdd0/rest", std::string(size_t(left), 'x')));
        EXPECT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", "new content"));
        EXPECT_EQ(contents("/SAFE_UPD/rdd0/d"), "new content");
        ASSERT_EQ(sys::unlink("/rdd0/filler"), 0);
        ASSERT_EQ(sys::unlink("/rdd0/rest"), 0);
    }
    EXPECT_TRUE(write_whole_file("/SAFE_UPD/rdd0/d", longer));
}

TEST_F(updates, are_made_by_one_at_a_time) {
    ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/e", "old content"));
    const int file = sys::open("/SAFE_UPD/rdd0/e", sys::open_write | sys::open_truncate);
    EXPECT_EQ(sys::write(file, "new", 3), 3);
    EXPECT_FALSE(write_whole_file("/SAFE_UPD/rdd0/E", "of another"));
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/e"), "old content");
    EXPECT_EQ(sys::close(file), 0);
    EXPECT_EQ(contents("/SAFE_UPD/rdd0/e"), "new");
    EXPECT_TRUE(write_whole_file("/SAFE_UPD/rdd0/E", "of another"));
}

// A drive that dies or loses its power while a file is saved again and again, longer and shorter
class interrupted_updates : public updates {
  protected:
    static constexpr int ROUNDS = 120;

    // However sectors of an older one lie among them, the checksum stays the same.
    static std::string version(int number) {
        static constexpr size_t sizes[] = {9000, 300, 25000, 25001, 0, 8180, 8192, 1};
        std::string text(sizes[number / 4 % 8], 'a');
        for (size_t i = 0; i < text.size(); ++i) {
            text[i] = (int(i / 256) + number) % 2 ? 'a' : 'b';
        }
        return text;
    }

    void begin(int round) {
        take_out();
        SetUp();
        saved = round % 32;
        ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/x", version(saved)));
    }

    void take_another() {
        EXPECT_TRUE(write_whole_file("/SAFE_UPD/rdd0/x", "next"));
        EXPECT_EQ(contents("/SAFE_UPD/rdd0/x"), "next");
    }

    int saved = 0; // the last version
};

TEST_F(interrupted_updates, leave_the_old_or_the_new_file_when_the_power_goes) {
    for (int round = 0; round < ROUNDS && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        begin(round);
        disk->remembers = true;
        disk->cut_power_after(round * 3 / 2, unsigned(round));
        while (!disk->is_cut()) {
            ASSERT_TRUE(write_whole_file("/SAFE_UPD/rdd0/x", version(++saved)));
        }
        auto left = std::make_shared<memory_disk>(int64_t(disk->bytes.size()));
        left->bytes = disk->after_power_cut();
        take_out();
        ASSERT_TRUE(mount_memory_disk(left, "/rdd0"));
        const std::string text = contents("/SAFE_UPD/rdd0/x");
        EXPECT_TRUE(text == version(saved) || text == version(saved - 1));
        EXPECT_EQ(contents("/rdd0/x").substr(0, text.size()), text);
        take_another();
    }
}

TEST_F(interrupted_updates, say_so_and_leave_a_whole_file_when_a_write_fails) {
    for (int round = 0; round < ROUNDS && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        begin(round);
        disk->writes_left = round;
        while (write_whole_file("/SAFE_UPD/rdd0/x", version(saved + 1))) {
            ++saved;
            ASSERT_LT(saved, 1000);
        }
        const std::string text = contents("/SAFE_UPD/rdd0/x");
        EXPECT_TRUE(text == version(saved) || text == version(saved + 1));
        take_another();
    }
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
