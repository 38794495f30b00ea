#include "sysvars/timezone.h"

#include "../data_folder.h"
#include "../patience.h"
#include "base/files.h"
#include "drivers/rtc.h"
#include "drives/drives.h"
#include "hub/namedpipe.h"
#include "os/timerfn.h"
#include "script/basic/interpreter.h"
#include "sysvars/clock.h"
#include "unit/records.h"
#include "unit/unitclock.h"

#include <algorithm>

namespace {

// One unit for all tests: its variables and drives live as long as the process.
class TimeZones : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        make_data_folder();
        options.card = {options.data + "/card.img", 64 << 20};
        std::string problem;
        ASSERT_TRUE(clock_chip_open(problem) && flash_open(problem)) << problem;
        board_rtc_probe();
        rtc_drv_nv_init(48);
        records_load();
        timerfn_init();
        ASSERT_TRUE(init_file_systems(problem)) << problem;
        while (check_drive_mounted("mdd0") != 0) {
            timerfn_sleep(1);
        }
        clock_init_timezones();
        init_clock_sysvars();
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    static std::string value(const char* name) {
        std::string text;
        find_sysvar_value(name, text);
        return text;
    }

    static int32_t seconds_of(const char* time) {
        tm parts = {};
        strptime(time, "%Y-%m-%d %H:%M:%S", &parts);
        return int32_t(timegm(&parts));
    }

    static void set_clock(const char* utc) { clock_set_rtc_logged(seconds_of(utc), "test"); }
};

TEST_F(TimeZones, ASetClockOfTheMachineIsAnEvent) {
    named_pipes_init();
    const int pipe = sys::open("/tool/spipe/dbase", sys::open_read);
    rtc_set_seconds(1'800'000'000);
    clock_sync_soft_clock();
    rtc_set_seconds(1'790'000'000);
    clock_sync_soft_clock();
    clock_check_last_run(1'789'999'990);
    clock_check_last_run(1'900'000'000);
    char lines[400];
    std::string told;
    while (told.find("17/Mar/2030") == told.npos) {
        const ssize_t length = sys::read(pipe, lines, sizeof lines);
        ASSERT_GT(length, 0);
        told.append(lines, size_t(length));
    }
    EXPECT_NE(told.find("\"RTC reset (this machine)\",\"(08:00:0"), told.npos) << told;
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 3) << told;
    sys::close(pipe);
}

TEST_F(TimeZones, NewCardOffersThem) {
    EXPECT_GT(atoi(value("timezones").c_str()), 200);
    EXPECT_EQ(value("timezone_name[0]"), "nodst");
    set_clock("2026-07-01 12:00:00");
    EXPECT_EQ(set_sysvar("timezone_data", "newyork"), 0);
    EXPECT_EQ(value("utc_offset"), "-14400");
    EXPECT_EQ(value("locale"), "EDT");
    EXPECT_EQ(local_time_text(time_current_secs(), "%H"), "08");
    EXPECT_EQ(utc_offset_text(), "-0400");
}

TEST_F(TimeZones, AreRenewedWhenTheLawHasChanged) {
    const auto write = [](const char* name, const char* text) {
        FILE* file = sys::fopen(name, "w");
        ASSERT_TRUE(file);
        fputs(text, file);
        fclose(file);
    };
    set_clock("2026-07-01 12:00:00");
    for (const auto& [written, offset] :
         {std::pair<const char*, const char*>{nullptr, "5400"}, {"older", "7200"}}) {
        write("/mdd0/etc/tz/berlin.ini", "[locale]\r\nstandard=OLD\r\noffset=90\r\n"); // somebody's own
        if (written) {
            write("/mdd0/etc/tz/written.md5", written);
        }
        clock_init_timezones();
        set_sysvar("timezone_data", "nodst");
        set_sysvar("timezone_data", "berlin");
        EXPECT_EQ(value("utc_offset"), offset);
    }
}

TEST_F(TimeZones, EndWithTheClock) {
    set_clock("2026-07-01 12:00:00");
    adjust_time_and_set((int64_t(seconds_of("2038-01-01 00:00:00")) - time_current_secs() + 1) * 1000);
    EXPECT_NE(set_sysvar("current_julian", "2145916800"), 0);
    EXPECT_EQ(utc_time_text(time_current_secs(), "%Y"), "2026");
}

TEST_F(TimeZones, AreFoundByWhatDevicesCallTheirPlace) {
    set_clock("2026-07-01 12:00:00");
    const std::string all = ";" + value("timezone_places");
    for (const auto& [place, offset] : {std::pair("Europe/Amsterdam", "7200"),
                                        {"America/Sao_Paulo", "-10800"},
                                        {"Asia/Calcutta", "19800"},
                                        {"Asia/Kolkata", "19800"}}) {
        const size_t found = all.find(std::string(" ") + place + " ");
        ASSERT_NE(found, all.npos) << place;
        const size_t name = all.rfind(';', found) + 1;
        EXPECT_EQ(set_sysvar("timezone_data", all.substr(name, all.find(' ', name) - name).c_str()), 0);
        EXPECT_EQ(value("utc_offset"), offset) << place;
    }
}

TEST_F(TimeZones, ChangeOnTheirDays) {
    const struct {
        const char* zone;
        const char* utc;
        const char* offset;
        const char* locale;
    } cases[] = {
        {"london", "2026-03-29 00:59:59", "0", "GMT"},
        {"london", "2026-03-29 01:00:00", "3600", "BST"},
        {"london", "2026-10-25 00:59:59", "3600", "BST"},
        {"london", "2026-10-25 01:00:00", "0", "GMT"},
        {"atlantis", "2026-07-01 00:00:00", "3600", "BST"}, // no such zone: the last one stays
        {"sydney", "2026-01-01 00:00:00", "39600", "AEDT"},
        {"auckland", "2030-01-01 00:00:00", "46800", "NZDT"},
        {"auckland", "2030-07-01 00:00:00", "43200", "NZST"},
        {"kolkata", "2030-07-01 00:00:00", "19800", "IST"},
        {"../tz/london", "2030-07-01 00:00:00", "19800", "IST"},
    };
    for (const auto& row : cases) {
        set_sysvar("timezone_data", row.zone);
        set_clock(row.utc);
        EXPECT_EQ(value("utc_offset"), row.offset) << row.zone << " " << row.utc;
        EXPECT_EQ(value("locale"), row.locale) << row.zone << " " << row.utc;
        const int32_t then = time_current_secs();
        for (const char* later : {"2031-01-15 12:00:00", "2031-07-15 12:00:00"}) {
            set_clock(later);
            EXPECT_EQ(std::to_string(utc_offset_at(then)), row.offset) << row.zone << " " << row.utc;
        }
    }
}

// Half past two comes twice in autumn, and not at all in spring.
TEST_F(TimeZones, FindTheMomentOfALocalTime) {
    set_sysvar("timezone_data", "berlin");
    for (const char* now : {"2027-01-15 12:00:00", "2027-07-15 12:00:00"}) {
        set_clock(now);
        for (const auto& [local, utc] : {std::pair("2026-03-29 01:59:59", "2026-03-29 00:59:59"),
                                         {"2026-03-29 02:30:00", "2026-03-29 01:30:00"},
                                         {"2026-03-29 03:00:00", "2026-03-29 01:00:00"},
                                         {"2026-10-25 02:30:00", "2026-10-25 00:30:00"},
                                         {"2026-10-25 03:00:00", "2026-10-25 02:00:00"}}) {
            EXPECT_EQ(utc_of_local(seconds_of(local)), seconds_of(utc)) << local;
        }
        EXPECT_EQ(local_time_text(seconds_of("2026-10-25 00:30:00"), "%H:%M"), "02:30");
        EXPECT_EQ(local_time_text(seconds_of("2026-10-25 01:30:00"), "%H:%M"), "02:30");
    }
}

TEST_F(TimeZones, NobodySetsAYearThatNoClockShows) {
    set_clock("2026-07-01 12:00:00");
    set_rtc_date(1, 1, 2050);
    EXPECT_EQ(utc_time_text(time_current_secs(), "%Y-%m-%d"), "2026-07-01");
}

TEST_F(TimeZones, ProgramsSleepUntilAnHourOfTheNewTime) {
    set_sysvar("timezone_data", "berlin");
    for (const auto& [now, wake] : {std::pair("2026-03-28 20:00:00", "2026-03-29 10:00:00"),
                                    {"2026-10-24 20:00:00", "2026-10-25 11:00:00"},
                                    {"2026-10-25 10:59:59", "2026-10-25 11:00:00"},
                                    {"2026-10-25 11:00:00", "2026-10-26 11:00:00"}}) {
        set_clock(now);
        std::string printed;
        basic_interpreter interpreter([&](std::string_view text) { printed += text; });
        for (const char* line : {"10 TSLEEP 12,0", "RUN", "PROCS"}) {
            interpreter.take_line(line);
            while (interpreter.turn() == os_clock::duration()) {
            }
        }
        EXPECT_NE(printed.find(std::to_string(seconds_of(wake))), printed.npos) << now << "\n" << printed;
    }
}

TEST_F(TimeZones, RunningUnitSwitches) {
    FILE* file = sys::fopen("/mdd0/etc/tz/own.ini", "w");
    ASSERT_TRUE(file);
    fputs(
        "# "
        "ours\r\n[locale]\r\nstandard=GMT\r\nsummer=BST\r\noffset=0\r\n[time]\r\nsummer=1:00\r\noffset=60\r\n"
        "[dates]\r\nsummer=3-27-11\r\n",
        file);
    fclose(file);
    set_sysvar("timezone_data", "own");
    set_clock("2011-03-27 00:59:59");
    EXPECT_EQ(value("utc_offset"), "0");
    clock_take_offset_change();
    EXPECT_TRUE(becomes_true([] { return value("utc_offset") == "3600"; }));
    EXPECT_EQ(value("locale"), "BST");
    EXPECT_EQ(value("current_dst"), "3600");
    EXPECT_EQ(clock_take_offset_change(), 3600);
}

TEST_F(TimeZones, OffsetByHandStays) {
    set_clock("2026-07-01 12:00:00");
    EXPECT_EQ(set_sysvar("timezone_data", "sydney"), 0);
    EXPECT_EQ(set_sysvar("timezone_data", "atlantis"), -1);
    EXPECT_EQ(value("timezone_data"), "sydney");
    EXPECT_EQ(set_sysvar("timezone_data", "nodst"), 0);
    EXPECT_EQ(value("utc_offset") + value("locale") + value("current_dst"), "0GMT0"); // nothing stays of it
    set_sysvar("utc_offset", "-7200");
    set_clock("2026-07-01 12:00:00");
    EXPECT_EQ(value("utc_offset"), "-7200");
}

} // namespace
