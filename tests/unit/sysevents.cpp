// Records for the programs of the unit's owner

#include "alarms/sysevents.h"

#include "alarms/alarmio.h"
#include "alarms/analytics.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

TEST(SysEvents, each_reader_has_all_and_a_slow_one_the_newest) {
    sysevents_init();
    sysevent_reader slow;
    sysevent event;
    EXPECT_FALSE(slow.take(event));
    for (int i = 0; i < 401; ++i) {
        input_changed.tell(1, i, true);
    }
    sysevent_reader later;
    plate_read.tell({camera_number(3), "AB 12 CDE", 90, 7});

    ASSERT_TRUE(slow.take(event));
    EXPECT_EQ(event.arguments[1], 2u); // two more found no room
    ASSERT_TRUE(later.take(event));
    EXPECT_EQ(event.code, SYSEVENT_PLATE);
    EXPECT_EQ(event.arguments[0], 3u);
    EXPECT_EQ(event.arguments[2], 90u);
    EXPECT_EQ(event.more[0], 7u);
    EXPECT_STREQ(reinterpret_cast<const char*>(&event.more[1]), "AB 12 CDE");
    EXPECT_FALSE(later.take(event));
    int left = 0;
    while (slow.take(event)) {
        ++left;
    }
    EXPECT_EQ(left, 399);
    EXPECT_EQ(event.code, SYSEVENT_PLATE);
}

} // namespace
