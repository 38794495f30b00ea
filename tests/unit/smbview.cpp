#include "services/smbview.h"

#include "../files.h"
#include "base/errors.h"
#include "base/files.h"
#include "disks/ramdisk.h"
#include "drives/formatdrive.h"
#include "fs/fat/fat.h"
#include "fs/smallfs.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

class network_drives : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        rtfs_fs_register();
        ASSERT_EQ(ram_disk_install(0), 0);
        ASSERT_EQ(config_ramdisk(0, 1024, 8), 1);
        sys::mkdir("/rdd0/etc");
        smb_config config;
        config.shares.resize(2);
        config.shares[0].path = "/rdd0";
        config.shares[0].most = {true, true};
        config.shares[1].path = "/rdd0/drop";
        config.shares[1].most = {false, true};
        sys::mkdir("/rdd0/drop");
        smb_view_set(config);
    }

    static std::unique_ptr<view_file> open(const std::string& path, uint32_t flags) {
        std::unique_ptr<view_file> file;
        error = smb_view.open("/x" + path, flags, file);
        return file;
    }
    static std::string read(view_file& file) {
        char buffer[100];
        const int64_t size = file.read(0, buffer, sizeof buffer);
        return size < 0 ? sys::error_text(int(-size)) : std::string(buffer, size_t(size));
    }

    static constexpr uint32_t BOTH = sys::open_read | sys::open_write;
    static inline int error = 0;
};

TEST_F(network_drives, several_write_rename_and_remove_a_file_that_all_have_open) {
    const auto first = open("/0/notes", BOTH | sys::open_create);
    const auto second = open("/0/NOTES", BOTH);
    const auto reader = open("/0/notes", sys::open_read);
    ASSERT_TRUE(first && second && reader);
    EXPECT_EQ(first->write(0, "hello", 5), 5);
    EXPECT_EQ(second->write(0, "HE", 2), 2);
    EXPECT_EQ(second->settle(), 0);
    EXPECT_EQ(read(*reader), "HEllo");

    ASSERT_TRUE(write_whole_file("/rdd0/old", "to be replaced"));
    EXPECT_EQ(smb_view.rename("/x/0/notes", "/x/0/old", false), sys::eexist);
    EXPECT_EQ(smb_view.rename("/x/0/notes", "/x/0/old", true), 0);
    EXPECT_EQ(first->write(5, "!", 1), 1);
    EXPECT_EQ(first->settle(), 0);
    EXPECT_EQ(contents("/rdd0/old"), "HEllo!");

    view_entry kept;
    EXPECT_EQ(smb_view.set_modified("/x/0/old", 1'000'000'000), 0);
    EXPECT_EQ(smb_view.stat("/x/0/old", kept), 0);
    EXPECT_EQ(kept.modified, 1'000'000'000);

    EXPECT_EQ(read(*reader), "HEllo!");
    EXPECT_EQ(smb_view.unlink("/x/0/OLD"), 0);
    EXPECT_EQ(reader->settle(), 0);
    view_entry entry;
    EXPECT_EQ(smb_view.stat("/x/0/old", entry), sys::enoent);
}

TEST_F(network_drives, many_use_a_file_at_once) {
    std::vector<std::thread> clients;
    for (int client = 0; client < 4; ++client) {
        clients.emplace_back([client] {
            const std::string own(1000, char('a' + client));
            for (int round = 0; round < 100; ++round) {
                std::unique_ptr<view_file> file;
                if (smb_view.open("/x/0/busy", BOTH | sys::open_create, file) == 0) {
                    file->write(client * 1000, own.data(), own.size());
                    file->settle();
                }
                smb_view.rename("/x/0/busy", "/x/0/moved", true);
                smb_view.rename("/x/0/moved", "/x/0/busy", true);
            }
        });
    }
    for (std::thread& client : clients) {
        client.join();
    }
    const auto last = open("/0/last", BOTH | sys::open_create);
    ASSERT_TRUE(last);
    EXPECT_EQ(last->write(0, "fine", 4), 4);
    EXPECT_EQ(last->settle(), 0);
    EXPECT_EQ(contents("/rdd0/last"), "fine");
}

TEST_F(network_drives, nobody_reads_more_than_he_may) {
    ASSERT_TRUE(write_whole_file("/rdd0/etc/profiles", "secret"));
    ASSERT_TRUE(write_whole_file("/rdd0/drop/letter", "private"));
    for (const char* path : {"/0/etc/profiles", "/0/etc/.. ./Profiles", "/1/letter"}) {
        EXPECT_EQ(open(path, sys::open_read), nullptr) << path;
        const auto writer = open(path, BOTH); // as clients do who only write
        ASSERT_TRUE(writer) << path;
        EXPECT_EQ(read(*writer), sys::error_text(sys::eacces)) << path;
    }
    for (const char* path : {"/1/..\\etc", "/1/x\\..\\..\\old", "/1/rdd0:", "/2/x", "/-1/x", "/0x/x"}) {
        EXPECT_EQ(open(path, sys::open_read), nullptr) << path;
        EXPECT_NE(error, 0) << path;
    }
    EXPECT_EQ(smb_view.rename("/x/0/etc", "/x/0/open", false), sys::eacces);
    EXPECT_EQ(smb_view.list("/x/1", [](const char* name) { ADD_FAILURE() << name; }), 0);
}

} // namespace
