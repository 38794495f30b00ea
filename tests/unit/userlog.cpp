#include "logs/userlog.h"

#include "../data_folder.h"
#include "../files.h"
#include "../patience.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "logs/logwriter.h"
#include "memory_disk.h"
#include "os/clock.h"
#include "os/timerfn.h"
#include "sysvars/clock.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"
#include "websrv/replaystream.h"

#include <regex>

namespace {

constexpr int64_t NOON = 1330948800; // 5 March 2012
constexpr int64_t DAY = 86400;

void use_pages() {
    web_client viewer = {.address = 0x0A000005};
    user_log_live(viewer, mask64::only(3));
    viewer.user = "ann";
    user_log_live(viewer, mask64(0x2F));
    for (const char* query : {
             "control=FFWD&ffmult=4&seq=3", "control=rwnd&fields=1&seq=1&time=1330948800",
             "control=play&seq=1&local=12:30:0:4:3:112", "seq=1&query_only=1",
             "control=PLAY&QUERY_ONLY=1&TIME=1&seq=8&time=2&s%65q=1&tim%65=1330948800", // as the film is
                                                                                        // found
         }) {
        const web_values values(replay_asked, str_split(query, "&"));
        replay_tell_user_log(replay_question(values), viewer);
    }
    user_log_cgi_request({"10.0.0.5", "ann", "useradmin.cgi", std::string(250, 'x')});
}

TEST_F(DataFolder, of_user_activity) {
    const auto disk = mount_memory_disk(8 << 20, "/logdrive");
    ASSERT_TRUE(disk && sys::mkdir("/logdrive/logs") == 0);
    for (const char* day : {"2011-12-31", "2012-02-28", "2012-02-29", "2012-03-04"}) {
        write_whole_file((std::string("/logdrive/logs/user-log-") + day + ".txt").c_str(), "old");
    }
    utc_offset = 3600;
    timerfn_set_clock(NOON * 1000);
    user_log_set_horizon([] { return NOON - 5 * DAY; });
    user_log_sysvars_init();
    init_clock_sysvars();
    use_pages(); // not enabled: nothing is told
    set_sysvar("user_logging_enable", "496");
    use_pages(); // nor without bit 0
    set_sysvar("user_logging_enable", "177");
    use_pages();
    user_log(user_log_category::system, "ann", "not wanted");
    timerfn_set_clock((NOON - 2 * DAY) * 1000);
    user_log_live({}, mask64::only(1)); // waits with the others, but belongs to that day
    timerfn_set_clock(NOON * 1000);
    set_sysvar("user_logging_enable", "0");
    user_log_start();

    std::string expected;
    for (const std::string& line : {
             std::string("startup, not authenticated, User logging status changed to enabled"),
             std::string("startup, not authenticated, Logging archive mode events now disabled"),
             std::string("startup, not authenticated, Logging telnet access events now disabled"),
             std::string("live mode, not authenticated, camera 3 live mode at 10.0.0.5"),
             std::string("live mode, ann, cameras 1-4,6 live mode at 10.0.0.5"),
             std::string("replay mode, ann, cameras 1-2 FFWD x4 mode from last time at 10.0.0.5"),
             std::string("replay mode, ann, camera 1 Frame RWD mode from 05 Mar 2012 13:00:00 at 10.0.0.5"),
             std::string("replay mode, ann, camera 1 play mode from 04 Mar 2012 12:30:00 at 10.0.0.5"),
             std::string("replay mode, ann, camera 1 PLAY mode from 05 Mar 2012 13:00:00 at 10.0.0.5"),
             "config change, ann, (1 of 3) \"10.0.0.5\" " + std::string(100, 'x'),
             "config change, ann, (2 of 3) " + std::string(100, 'x'),
             "config change, ann, (3 of 3) " + std::string(50, 'x'),
             std::string("startup, not authenticated, User logging status changed to disabled"),
         }) {
        expected += "05 Mar 2012 13:00:00, USER_LOG: " + line + "\r\n";
    }
    EXPECT_TRUE(becomes_true(
        [&] { return contents("/logdrive/logs/user-log-2012-03-05.txt").ends_with("to disabled\r\n"); }));
    const std::regex soon("13:0\\d:\\d\\d, USER_LOG"); // a busy machine takes some seconds
    EXPECT_EQ(
        std::regex_replace(contents("/logdrive/logs/user-log-2012-03-05.txt"), soon, "13:00:00, USER_LOG"),
        expected);
    EXPECT_EQ(contents("/logdrive/logs/user-log-2012-02-28.txt"), "");
    EXPECT_EQ(contents("/logdrive/logs/user-log-2012-02-29.txt"), "old");

    // Two days are kept, however young the recordings are.
    user_log_set_horizon([] { return NOON + DAY; });
    timerfn_set_clock((NOON + DAY) * 1000);
    set_sysvar("user_logging_enable", "1");
    EXPECT_TRUE(becomes_true([] { return !contents("/logdrive/logs/user-log-2012-03-06.txt").empty(); }));
    EXPECT_EQ(contents("/logdrive/logs/user-log-2012-02-29.txt"), "");
    EXPECT_EQ(contents("/logdrive/logs/user-log-2012-03-04.txt"), "old");

    // Unless they take too much of a small drive
    write_whole_file("/logdrive/logs/user-log-2012-03-05.txt", std::string(3 << 20, 'x'));
    timerfn_set_clock((NOON + 2 * DAY) * 1000);
    set_sysvar("user_logging_enable", "0");
    EXPECT_TRUE(becomes_true([] { return !contents("/logdrive/logs/user-log-2012-03-07.txt").empty(); }));
    EXPECT_EQ(contents("/logdrive/logs/user-log-2012-03-05.txt"), "");
    EXPECT_NE(contents("/logdrive/logs/user-log-2012-03-06.txt"), "");

    // Whoever writes all the time
    set_sysvar("user_logging_enable", "19");
    timerfn_set_clock((NOON + 3 * DAY) * 1000);
    const auto flood = [](auto log, int lines) {
        for (int i = 0; i < lines; ++i) {
            log(user_log_category::system, "eve", "%s", std::string(900, 'x').c_str());
        }
    };
    flood(user_log_look, 4000);
    user_log(user_log_category::system, "ann", "is heard");
    user_log(user_log_category::system, "eve", "is heard as well");
    user_log_lines.flush(LOG_STOP_MS);
    const std::string today = contents("/logdrive/logs/user-log-2012-03-08.txt");
    EXPECT_NE(today.find("ann, is heard"), std::string::npos);
    EXPECT_TRUE(today.ends_with("eve, is heard as well\r\n"));
    EXPECT_LT(today.size(), size_t(3) << 20);

    // Can't hide what he changes, only be refused more of it.
    timerfn_set_clock((NOON + 4 * DAY) * 1000);
    EXPECT_FALSE(user_log_holds_up("eve"));
    flood(user_log, 2273);
    user_log(user_log_category::system, "eve", "deletes the owner");
    EXPECT_TRUE(user_log_holds_up("eve"));
    EXPECT_FALSE(user_log_holds_up("ann"));
    user_log_lines.flush(LOG_STOP_MS);
    const std::string last_day = contents("/logdrive/logs/user-log-2012-03-09.txt");
    EXPECT_TRUE(last_day.ends_with("deletes the owner\r\n"));
    EXPECT_EQ(last_day.find("are missing"), std::string::npos);
}

} // namespace
