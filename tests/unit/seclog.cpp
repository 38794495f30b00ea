#include "logs/seclog.h"

#include "../files.h"
#include "../patience.h"
#include "fs/descriptor.h"
#include "hub/sysvar.h"
#include "memory_disk.h"
#include "os/timerfn.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"

#include <atomic>
#include <gtest/gtest.h>
#include <mutex>

namespace {

constexpr const char* PATH = "/logdrive/logs/seclog.log";
constexpr int32_t NOON = 1330948800; // 5 March 2012, a Monday

std::string record(const std::string& file, size_t number) {
    return file.substr(number * 128, 128);
}

// The first record, which tells when it was written and which one is next
bool is_header(const std::string& record, int32_t earliest, int next) {
    const std::string rest = ":" + std::to_string(next) + ":16384:128";
    const int32_t time = int32_t(std::stoul(record.substr(0, 8), nullptr, 16));
    return time >= earliest && time <= time_current_secs() && record.size() == 128 &&
           record.substr(8) == rest + std::string(118 - rest.size(), '\0') + "\n" + '\0';
}

void write(const std::string& text) {
    seclog_printf("%s", text.c_str());
    ASSERT_TRUE(seclog_lines.flush(60000));
}

void start() {
    static std::once_flag once;
    std::call_once(once, seclog_init);
}

TEST(seclog, keeps_the_latest_messages_in_a_file_that_never_grows) {
    ASSERT_TRUE(mount_memory_disk(16 << 20, "/logdrive"));
    start();
    timerfn_set_clock(int64_t(NOON) * 1000);
    write("a\r\nb");
    std::string file;
    EXPECT_TRUE(becomes_true([&] { return (file = contents(PATH)).find("a  b") != file.npos; }));
    ASSERT_EQ(file.size(), 2097152u);
    const std::string zeros(128, '\0');
    EXPECT_TRUE(is_header(record(file, 0), NOON, 2)) << record(file, 0);
    EXPECT_EQ(record(file, 1), "4F54AAC0:a  b" + zeros.substr(0, 113) + "\n" + zeros.substr(0, 1));
    EXPECT_EQ(record(file, 2), zeros);

    for (int i = 2; i <= 16383; ++i) {
        timerfn_set_clock(int64_t(NOON) * 1000);
        seclog_printf("message %d", i);
        ASSERT_TRUE(i % 1000 || seclog_lines.flush(60000));
    }
    timerfn_set_clock(int64_t(NOON + 60) * 1000);
    write(std::string(200, 'x')); // the 16,384th
    file = contents(PATH);
    EXPECT_EQ(file.size(), 2097152u);
    EXPECT_TRUE(is_header(record(file, 0), NOON + 60, 2)) << record(file, 0);
    EXPECT_EQ(record(file, 1), "4F54AAFC:" + std::string(117, 'x') + "\n" + zeros.substr(0, 1));

    utc_offset = 3600;
    const std::string newest = "Mon 05 Mar 2012 13:01:00 : " + std::string(117, 'x');
    const std::string before = "Mon 05 Mar 2012 13:00:00 : message 16383";
    using lines = std::vector<std::string>;
    EXPECT_EQ(seclog_lines_between(0, 0, 2), (lines{newest, before}));
    EXPECT_EQ(seclog_lines_between(NOON + 1, 0, 9), lines{newest});
    EXPECT_EQ(seclog_lines_between(NOON + 59, NOON, 1), lines{before});
    EXPECT_EQ(seclog_lines_between(0, 0, 99999).size(), 16383u);
    EXPECT_TRUE(seclog_lines_between(0, 0, 0).empty());

    file.replace(0, 20, "4F54AAFC:99999:16384"); // a damaged header
    file.replace(16000 * 128, 128, std::string(128, '\xff'));
    write_whole_file(PATH, file);
    write("again");
    file = contents(PATH);
    EXPECT_EQ(file.size(), 2097152u);
    EXPECT_STREQ(&record(file, 1)[9], "again");
    EXPECT_EQ(seclog_lines_between(0, 0, 99999).size(), 16382u);

    write_whole_file(PATH, "cut");
    write("whole again");
    file = contents(PATH);
    EXPECT_EQ(file.size(), 2097152u);
    EXPECT_STREQ(&record(file, 1)[9], "whole again");

    write_whole_file(PATH, file.substr(0, 300));
    write("behind what is left");
    file = contents(PATH);
    EXPECT_EQ(file.size(), 2097152u);
    EXPECT_STREQ(&record(file, 1)[9], "whole again");
    EXPECT_STREQ(&record(file, 2)[9], "behind what is left");

    {
        const descriptor other(PATH, sys::open_write); // of somebody who sends a file there
        write("waits for him");
        EXPECT_EQ(contents(PATH), file);
    }
    EXPECT_TRUE(becomes_true([] { return record(contents(PATH), 3).find("waits for him") == 9; }));
}

TEST(seclog, goes_on_where_the_run_before_has_ended) {
    ASSERT_TRUE(mount_memory_disk(16 << 20, "/logdrive"));
    ASSERT_EQ(sys::mkdir("/logdrive/logs"), 0);
    std::string file(2097152, '\0');
    file.replace(0, 24, "4F54AAC0:16383:16384:128");
    ASSERT_TRUE(write_whole_file(PATH, file));
    start();
    write("last");
    write("first");
    EXPECT_TRUE(
        becomes_true([] { return record(contents(PATH), 1).substr(9, 6) == std::string("first\0", 6); }));
    EXPECT_STREQ(&record(contents(PATH), 16383)[9], "last");
}

TEST(seclog, tells_others_of_an_event) {
    timerfn_init();
    timerfn_set_clock(int64_t(NOON) * 1000);
    system_zone_inputs_init();
    start();
    static std::atomic<int> evaluations = 0;
    zones_changed.listen([] { ++evaluations; });
    const auto last_event = [] {
        std::string value;
        find_sysvar_value("sec_last_db_entry", value);
        return value;
    };
    seclog_zone_event(SECURITY_TO_DATABASE | SECURITY_TO_LOG, 3, "Address conflict", "%s");
    EXPECT_EQ(last_event(), "0: Address conflict (Cam 3)");
    EXPECT_EQ(evaluations, 0);
    seclog_zone_event(SECURITY_TO_DATABASE | SECURITY_TO_ZONE, 0, "Again", "");
    EXPECT_EQ(last_event(), "1: Again");
    EXPECT_TRUE(system_zone_inputs.has(8));
    EXPECT_EQ(evaluations, 1);
    set_sysvar("security_warn_extension_ms", "0"); // a second
    seclog_zone_event(SECURITY_TO_ZONE, 0, "Once more", "");
    EXPECT_TRUE(becomes_true([] { return !system_zone_inputs.has(8); }));
}

} // namespace
