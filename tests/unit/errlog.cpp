#include "logs/errlog.h"

#include "../data_folder.h"
#include "../files.h"
#include "../matches.h"
#include "../patience.h"
#include "base/files.h"
#include "board/process.h"
#include "drivers/rtc.h"
#include "hub/namedpipe.h"
#include "memory_disk.h"
#include "os/os.h"
#include "unit/eventlog.h"
#include "unit/exceptions.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"

namespace {

std::string value_of(const char* name) {
    std::string value;
    find_sysvar_value(name, value);
    return value;
}

class event_log : public DataFolder {
  protected:
    void start_machine() {
        open_memories();
        ASSERT_EQ(board_rtc_probe(), 0);
        rtc_drv_nv_init(RTC_SLOTS);
        time_start();
        disk = mount_memory_disk(8 << 20, "/logdrive");
        ASSERT_TRUE(disk);
    }

    std::shared_ptr<memory_disk> disk;
};

TEST_F(event_log, tells_how_the_last_run_ended_and_what_happens_now) {
    start_machine();
    named_pipes_init();
    utc_offset = 19800;
    rtcvar_get_run_time();               // makes the words valid
    rtcvar_set_run_time(77, 2100000000); // by a clock that was ahead
    rtcvar_set(RTC_RESTART_CODE, RESTART_ASSERT);
    rtcvar_set_assert_location("store.cpp", 12);
    rtcvar_set(RTC_FTP_STATE, 0xAB);
    rtcvar_set(RTC_ERROR_RANGES, RTC_FTP_STATE << 16 | 2);
    rtcvar_set(rtc_slot(RTC_ERROR_RANGES + 1), 15 << 16 | 1);
    rtcvar_set(rtc_slot(15), 0xCD);
    errlog_printf("Early : %s", "line");

    errlog_init();
    const int pipe = sys::open("/tool/pipe/errlog", sys::open_write);
    EXPECT_EQ(sys::write(pipe, "From a pipe\r\n", 13), 13);
    sys::close(pipe);
    std::string text;
    const auto told = [&](const char* event) {
        text = contents("/logdrive/logs/log.txt");
        return text.find(event) != text.npos;
    };
    EXPECT_TRUE(becomes_true([&] { return told("From a pipe\r\n"); }));
    std::string expected =
        "#\r\n#-{31}\r\n#\r\n"
        "System-Start : NOW \\+0550\r\n"
        "System-Halt :  at 18:50:00 on 18-07-2036 \\+0550\r\n"
        "Restart code : 126\r\n"
        "Restart reason : Programmed assert failure\r\n"
        "System-Error : store.cpp:12\r\n"
        "System-Status : System StartupNOW \r\n"
        "System-Error : Variable 16, value 0xAB\r\n"
        "System-Error : Variable 17, value 0x0\r\n"
        "System-Error : Variable 15, value 0xCD\r\n"
        "Early : lineNOW \\+0550\r\n"
        "The clock was set \\(this machine\\). Before it was 18:50:00 on 18-07-2036, nowNOW \\+0550\r\n"
        "From a pipe\r\n";
    for (size_t place; (place = expected.find("NOW")) != expected.npos;) {
        expected.replace(place, 3, " at [0-9:]{8} on [0-9]{2}-[0-9]{2}-[0-9]{4}");
    }
    EXPECT_TRUE(matches(text, expected)) << text;
    EXPECT_EQ(rtcvar_get(RTC_RESTART_CODE), 0u);
    EXPECT_EQ(rtcvar_get(RTC_ERROR_RANGES), 0u);
    EXPECT_EQ(rtcvar_get(rtc_slot(15)), 0u);
    EXPECT_EQ(rtcvar_get(RTC_FTP_STATE), 0xABu); // the unit's own word, whoever named it
    EXPECT_EQ(value_of("restart_var"), "126");
    EXPECT_EQ(value_of("restart_string"), "Programmed assert failure");
    EXPECT_NE(contents("/logdrive/logs/arc_log.txt").find("Restart code : 126"), std::string::npos);

    // A fault that needs no restart
    system_exception(EXCEPTION_CAMERA | 0x8000);
    EXPECT_TRUE(becomes_true([&] { return told("bit mask 00008000"); }));
    EXPECT_NE(text.find("System-Exception : Camera failed at "), text.npos);
    EXPECT_EQ(value_of("last_critical_warning"), "1: Camera failed: safe system restart");

    // The log moves to its second file and goes on
    errlog_printf_plain("%s", std::string(250, 'x').c_str());
    for (int i = 0; i < 100; i++) {
        errlog_printf_plain("%s%d", std::string(250, 'x').c_str(), i);
    }
    EXPECT_TRUE(errlog_lines.flush(60000));
    errlog_printf_plain("In the new file");
    EXPECT_TRUE(errlog_lines.flush(60000));
    const std::string newest = contents("/logdrive/logs/log.txt");
    EXPECT_TRUE(newest.ends_with("In the new file\r\n"));
    EXPECT_LT(newest.size(), 20480u);
    EXPECT_GT(contents("/logdrive/logs/bak.txt").size(), 20480u);

    // Nobody waits for a drive that fails
    disk->broken = sys::eio;
    errlog_printf_plain("Lost");
    EXPECT_TRUE(errlog_lines.flush(60000));
}

TEST_F(event_log, restarts_the_unit_after_a_fault) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_EXIT(
        {
            start_machine();
            errlog_init();
            assert_fail("store.cpp", 12);
            OS_THREAD_SLEEP(60 * OS_TICKS_PER_SECOND());
        },
        testing::ExitedWithCode(END_FAULT), "Programmed assert failure");
}

TEST(restart_reason, of_unknown_codes) {
    EXPECT_STREQ(restart_reason_of(0).text, "No recorded code, typically power down");
    EXPECT_STREQ(restart_reason_of(4711).text, "Default error code");
    EXPECT_STREQ(restart_reason_of(RESTART_BY_USER).verdict, "GOOD");
}

TEST(line_queue, counts_what_it_has_no_room_for) {
    line_queue queue;
    const std::string line(1000, 'x');
    for (int i = 0; i < 300; i++) {
        queue.put(line);
    }
    const std::string text = queue.take();
    EXPECT_TRUE(text.ends_with("xSystem-Error : 38 lines are missing\r\n")) << text.substr(text.size() - 60);
}

} // namespace
