#include "logs/eventpipe.h"

#include "base/files.h"
#include "hub/namedpipe.h"
#include "unit/eeprom.h"
#include "unit/unitclock.h"

#include <gtest/gtest.h>

namespace {

TEST(event_lines, tell_one_event_each_whatever_their_texts_hold) {
    named_pipes_init();
    utc_offset = 3600;
    const int pipe = sys::open("/tool/spipe/dbase", sys::open_read);
    ASSERT_TRUE(event_line_write(1300000000, 2, "Gate\",\"x\",1\r\n1,0,3,\"forged\",\"\"",
                                 "by \"Bob\", at the gate!"));
    char line[200];
    const ssize_t length = sys::read(pipe, line, sizeof line);
    EXPECT_EQ(std::string(line, size_t(length)),
              "1300000000,3600,2,\"Gate   x  1  1 0 3  forged    \",\"by  Bob   at the gate!\"\r\n");
    sys::close(pipe);
}

TEST(event_lines, are_read_as_scripts_write_them) {
    event_entry entry;
    ASSERT_TRUE(event_from_line("1300000000,-3600,2,\"Door, open\",\" \"", entry));
    EXPECT_EQ(entry.time, 1300000000);
    EXPECT_EQ(entry.utc_offset, -3600);
    EXPECT_EQ(entry.camera, 2u);
    EXPECT_EQ(std::string(entry.text, 32), "Door, open" + std::string(22, ' '));
    EXPECT_EQ(std::string(entry.text2, 24), std::string(24, ' '));
    EXPECT_EQ(entry.type, EVENT_SYSTEM);
    EXPECT_EQ(entry.status, EVENT_CLOSED);
    EXPECT_EQ(entry.after, 8u);
    EXPECT_EQ(entry.before, 2u);
    ASSERT_TRUE(event_from_line("0,0,0,\"" + std::string(40, 'x') + "\",\"\",64\r", entry));
    EXPECT_EQ(std::string(entry.text, 32), std::string(32, 'x'));
    EXPECT_EQ(entry.type, EVENT_TEXT);
    for (const char* bad :
         {"", "text", "1,2", "1,2,3", "1,2,3,x,y", "1,2,3,\"x\"", "1,2,3,\"x\",\"y", "x,2,3,\"x\",\"y\""}) {
        EXPECT_FALSE(event_from_line(bad, entry)) << bad;
    }
}

} // namespace
