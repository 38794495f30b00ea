#include "websrv/accesslog.h"

#include "../matches.h"
#include "fs/fat.h"
#include "fs/fat_format.h"
#include "fs/wholefile.h"
#include "memory_disk.h"
#include "platform/files.h"
#include "platform/sysvarlist.h"
#include "sysvars/saved.h"
#include "sysvars/unitvars.h"

#include <gtest/gtest.h>

namespace {

std::string contents(const char* path) {
    std::string text;
    read_whole_file(path, text);
    return text;
}

TEST(AccessLog, KeepsVisitorsAndNoPasswords) {
    fs_device_install("DT0", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0,
                      std::make_shared<memory_disk>(8 << 20));
    ASSERT_EQ(fat::format("DT0"), 0);
    ASSERT_EQ(rtfs_fs_register(), 0);
    ASSERT_EQ(sys::mount("DT0", "/logdrive", "FAT"), 0);
    init_safe_sysvars();
    ASSERT_EQ(set_sysvar("log_connections", "2"), 0);

    access_log({login_kind::ftp, "ann", "secret", -1, true});
    access_log({login_kind::telnet, "anonymous", "secret", -1, false});
    access_log({login_kind::ftp, "anonymous", "guest@home", -1, true});
    access_log({login_kind::ftp, "anonymous", "anonymous", -1, false});
    const std::string when = " @ [A-Z][a-z]{2} [A-Z][a-z]{2} [ 0-9]{2} [0-9:]{8} [0-9]{4} \\+0000\r\n\r\n";
    const std::string first = contents("/logdrive/logs/access.txt");
    EXPECT_TRUE(matches(first, "FTP User login access by <anonymous>/<guest@home>" + when +
                                   "FTP Login attempt by <anonymous>/<anonymous>" + when))
        << first;

    unit.log_filesize = uint32_t(first.size() - 1);
    access_log({login_kind::ftp, "anonymous", "later", -1, true});
    EXPECT_EQ(contents("/logdrive/logs/access_bak.txt"), first);
    EXPECT_TRUE(
        contents("/logdrive/logs/access.txt").starts_with("FTP User login access by <anonymous>/<later>"));
}

} // namespace
