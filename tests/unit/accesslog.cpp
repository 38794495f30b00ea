#include "websrv/accesslog.h"

#include "../files.h"
#include "../matches.h"
#include "hub/sysvarlist.h"
#include "logs/sidelogs.h"
#include "memory_disk.h"
#include "sysvars/shared.h"

#include <gtest/gtest.h>

namespace {

TEST(AccessLog, KeepsVisitorsAndNoPasswords) {
    ASSERT_TRUE(mount_memory_disk(8 << 20, "/logdrive"));
    init_safe_sysvars();
    log_filesize = 100'000;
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

    log_filesize = uint32_t(first.size() - 1);
    access_log({login_kind::ftp, "anonymous", "later", -1, true});
    EXPECT_EQ(contents("/logdrive/logs/access_bak.txt"), first);
    EXPECT_TRUE(
        contents("/logdrive/logs/access.txt").starts_with("FTP User login access by <anonymous>/<later>"));
}

} // namespace
