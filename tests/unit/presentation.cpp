#include "pictures/presentation.h"

#include "pictures/eventtext.h"
#include "unit/eeprom.h"

#include <gtest/gtest.h>

namespace {

TEST(presentation_list, shows_each_item_as_long_as_it_asks) {
    presentation_list list;
    list.add("no item", 0);
    list.add("<p>short", 0);
    list.add("<p doc_id=\"till 3\" duration=\"5000\">17.40", 0);
    list.add("<p duration=\"3000\">a\rFrameNum: 7", 0);
    list.add("<p duration=\"5000\" doc_id=\"till 3\">18.20", 100);
    const std::string till = "PRESENTATION: <p duration=\"5000\" doc_id=\"till 3\">18.20\r\n";
    const std::string other = "PRESENTATION: <p duration=\"3000\">a FrameNum: 7\r\n";
    EXPECT_EQ(list.text(999), "PRESENTATION: <p>short\r\n" + till + other);
    EXPECT_EQ(list.text(1000), till + other);
    EXPECT_EQ(list.text(3000), till);
    EXPECT_EQ(list.text(5099), till);
    EXPECT_EQ(list.text(5100), "");
    for (int i = 0; i < 10000; ++i) {
        list.add("<p duration=\"9\">x", 6000);
    }
    EXPECT_LE(list.text(6000).size(), 16384u);
}

TEST(event_picture_line, keeps_its_fields_apart) {
    event_entry entry = {};
    entry.time = 1300000000;
    entry.utc_offset = -3600;
    entry.camera = 2;
    set_field(entry.text, "5%, \"x\"\t");
    entry.type = EVENT_ZONE;
    entry.after = 8;
    entry.status = EVENT_CLOSED;
    EXPECT_EQ(event_picture_line(entry),
              "DbaseEntry:1300000000,-3600,2,\"5%%%2c %22x%22%09\",\"\",0,1,8,0,4,0\n");
}

} // namespace
