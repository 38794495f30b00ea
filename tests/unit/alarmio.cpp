#include "alarms/alarmio.h"

#include "../patience.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "unit/zoneinputs.h"

#include <atomic>
#include <gtest/gtest.h>

namespace {

std::string value(const char* name) {
    std::string text;
    find_sysvar_value(name, text);
    return text;
}

class AlarmIo : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        config.contacts = 8;
        alarm_io_init();
    }
};

} // namespace

TEST_F(AlarmIo, a_virtual_module_remembers_what_changed_until_somebody_asks) {
    for (int i = 0; i < 2; ++i) { // the second time changes nothing
        cbus_drive_output(227, 7, true);
        EXPECT_EQ(value("vcam_module_sense[4]"), "128");
        EXPECT_EQ(cbus_read_input(227, 7), 128);
        EXPECT_EQ(cbus_read_changed(227, 7), i == 0 ? 128 : 0);
    }
    cbus_drive_output(254, 31, true);
    EXPECT_NE(cbus_read_input(254, 31), 0);
}

TEST_F(AlarmIo, a_pulse_ends_by_itself_and_the_zones_hear_of_both) {
    static std::atomic<int> evaluations = 0;
    zones_changed.listen([] { ++evaluations; });
    EXPECT_EQ(cbus_pulse_output(15, 2, true, 20), 1);
    EXPECT_TRUE(becomes_true([] { return cbus_read_input(15, 2) == 0; }));
    EXPECT_TRUE(becomes_true([&] { return evaluations == 2; }));

    EXPECT_EQ(cbus_pulse_output(15, 2, true, 3'600'000), 1);
    EXPECT_EQ(cbus_read_inputs(15), 4);
    EXPECT_EQ(cbus_pulse_output(15, 2, false, 20), 1); // replaces it
    EXPECT_TRUE(becomes_true([] { return cbus_read_input(15, 2) == 1; }));

    EXPECT_EQ(cbus_pulse_output(15, 2, true, 20), 1);
    EXPECT_EQ(cbus_pulse_output(15, 2, true, 0), 0); // now it stays
    EXPECT_EQ(cbus_pulse_output(15, 3, true, 40), 1);
    EXPECT_TRUE(becomes_true([] { return cbus_read_input(15, 3) == 0; }));
    EXPECT_EQ(cbus_read_inputs(15), 4);
    EXPECT_EQ(cbus_pulse_output(15, 2, false, 0), 0);
}

TEST_F(AlarmIo, the_zones_hear_when_the_owners_word_is_written) {
    static int evaluations = 0;
    zones_changed.listen([] { ++evaluations; });
    for (const auto& [word, heard] : {std::pair(5, 1), {5, 1}, {0, 2}}) {
        cbus_write_outputs(15, uint16_t(word));
        EXPECT_EQ(evaluations, heard);
    }
}

TEST_F(AlarmIo, what_is_not_there_reads_nothing_and_is_not_driven) {
    for (const int module : {-1, 0, 16, 112, 222, 255, 1016}) {
        cbus_drive_output(module, 3, true);
        EXPECT_EQ(cbus_read_input(module, 3), 0) << module;
        EXPECT_EQ(cbus_read_inputs(module), -1) << module;
    }
    EXPECT_EQ(cbus_pulse_output(3, 2, true, 20), -1);
    for (const int bit : {-1, 16, 64}) {
        EXPECT_EQ(cbus_pulse_output(15, bit, true, 20), -1);
        cbus_drive_output(15, bit, true);
    }
    EXPECT_EQ(cbus_read_inputs(15), 0);
}
