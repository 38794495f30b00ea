#include "sysvars/statusline.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// What the line shows after each of the next seconds, one letter each.
std::string watch(int seconds) {
    std::string seen;
    for (; seconds > 0; seconds--) {
        status_line_tick();
        const std::string text = img_status_msg.get();
        seen += text.empty() ? "-" : text;
    }
    return seen;
}

TEST(status_line, shows_a_message_for_its_time) {
    add_message("a", 5);
    EXPECT_EQ(watch(6), "aaaa--");
}

TEST(status_line, messages_take_turns) {
    const int a = add_message("a", -1);
    const int b = add_message("b", -1);
    EXPECT_EQ(watch(4), "abab");
    const int c = add_message("c", -1); // behind b, which is shown now
    EXPECT_EQ(watch(4), "cabc");
    remove_message(c);
    remove_message(c);
    EXPECT_EQ(watch(2).size(), 2u);
    remove_message(a);
    remove_message(b);
    EXPECT_EQ(watch(1), "-");
}

} // namespace
