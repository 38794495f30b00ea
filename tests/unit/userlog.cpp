#include "sysvars/userlog.h"

#include "os/log.h"
#include "sysvars/unitvars.h"

#include <gtest/gtest.h>

namespace {

TEST(UserLog, TellsWhoWatchesAndWhoChangesAccounts) {
    logger_init("/tool/nil");
    const std::string change(250, 'x');
    const auto use_pages = [&] {
        user_log_cgi_request({"10.0.0.5", "ann", "display_pic.cgi", "", mask64(0x2FULL)});
        user_log_cgi_request({"10.0.0.5", "", "display_pic.cgi", "", mask64(4ULL)});
        user_log_cgi_request({"10.0.0.5", "ann", "useradmin.cgi", change, {}});
    };
    use_pages(); // not enabled: nothing is told
    unit.user_logging_enable = 0x91;
    use_pages();

    char text[8192];
    logger_pipe* log = logger_attach(LOG_USER);
    const std::string_view told(text, logger_read_nowait(log, text, sizeof text));
    logger_detach(log);
    size_t from = 0;
    for (const std::string& expected :
         {std::string("live mode, ann, cameras 1-4,6 live mode at 10.0.0.5\r\n"),
          std::string("live mode, not authenticated, camera 3 live mode at 10.0.0.5\r\n"),
          "config change, ann, (1 of 3) \"10.0.0.5\" " + change.substr(0, 100) + "\r\n",
          "config change, ann, (2 of 3) " + change.substr(0, 100) + "\r\n",
          "config change, ann, (3 of 3) " + change.substr(0, 50) + "\r\n"}) {
        const size_t place = told.find("USER_LOG: " + expected, from);
        ASSERT_NE(place, told.npos) << expected << " in " << told;
        EXPECT_EQ(told.find('\n', from), place + expected.size() + 9) << told;
        from = place + expected.size() + 10;
    }
    EXPECT_EQ(from, told.size());
}

} // namespace
