#include "alarms/analytics.h"

#include "base/files.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

TEST(Analytics, events_go_to_the_script_of_their_camera_while_it_runs) {
    named_pipes_init();
    analytics_init();
    analytics_events(camera_number(2), "too early");
    const int script = sys::open("/tool/pipe/va_events_01", sys::open_read);
    analytics_events(camera_number(2), "not yet");
    set_sysvar("va_script_running_01", "1");
    analytics_events(camera_number(2), "<event/>");
    analytics_events(camera_number(1), "of another camera");
    analytics_events(camera_number(33), "of none");
    char text[64] = "";
    const ssize_t length = sys::read(script, text, sizeof text);
    EXPECT_EQ(std::string_view(text, size_t(std::max<ssize_t>(length, 0))), "<event/>");
    sys::close(script);
}
