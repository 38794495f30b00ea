#include "websrv/ftprealm.h"

#include "fs/paths.h"

#include <gtest/gtest.h>

namespace {

TEST(FtpRealm, LetsUsersIntoTheirFoldersOnly) {
    fs_set_logname("/datadrive", "/hdd1");
    for (const char* line : {"path=/datadrive/pictures -r", "path=\\datadrive\\pictures\\upload -RW",
                             "path=*:/public -r", "path=*:drop -rw"}) {
        EXPECT_TRUE(parse_ftp_realm_access("Video FTP", line));
    }
    EXPECT_FALSE(parse_ftp_realm_access("Video FTP", "anna=secret"));
    const struct {
        const char* path;
        bool read;
        bool write;
    } cases[] = {
        {"/hdd1/pictures/a.jpg", true, false},
        {"/HDD1/Pictures", true, false},
        {"/hdd1/pictures/upload/a.jpg", true, true},
        {"/hdd1/pictures/upload/../a.jpg", true, false},
        {"/hdd1/pictures2", false, false},
        {"/hdd1/etc/USER.DB", false, false},
        {"/hdd0/public/x", true, false},
        {"/hdd0/pictures/x", false, false},
        {"/hdd0/drop/x", true, true},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(useracc_ftp_access("video ftp", row.path, ftp_mode::read), row.read) << row.path;
        EXPECT_EQ(useracc_ftp_access("video ftp", row.path, ftp_mode::write), row.write) << row.path;
    }
    EXPECT_TRUE(useracc_ftp_access("Admin FTP", "/hdd1/etc/USER.DB", ftp_mode::write)); // has no folders
    std::string root;
    ASSERT_TRUE(useracc_ftp_root("Video FTP", root));
    EXPECT_EQ(root, "/hdd1/pictures");
}

} // namespace
