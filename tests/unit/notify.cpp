#include "sysvars/notify.h"
#include "../patience.h"
#include "os/os.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <utility>

namespace {

std::atomic<int32_t> level = 1;
sv_array<int32_t, 3> rates;
sv_text<40> title("a \"b\"");
sv_text<40> secret("hush");
sysvar* level_record;

// Keeps what a listener was sent.
class reader {
  public:
    explicit reader(std::vector<sysvar*> variables = {}, int format = NOTIFY_PLAIN)
        : handle(attach_notify_stream(
              "reader", [this](std::string_view text) { return take(text); }, std::move(variables), format)) {
    }
    ~reader() {
        open_gate();
        detach_notify_stream(handle);
    }

    bool waits_for(std::string_view text) {
        std::unique_lock guard(lock);
        return arrived.wait_for(guard, PATIENCE, [&] { return received.find(text) != std::string::npos; });
    }
    std::string take_all() {
        std::lock_guard guard(lock);
        return std::exchange(received, {});
    }
    void close_gate() {
        std::lock_guard guard(lock);
        closed = true;
    }
    void open_gate() {
        std::lock_guard guard(lock);
        closed = false;
        arrived.notify_all();
    }

  private:
    bool take(std::string_view text) {
        std::unique_lock guard(lock);
        arrived.wait(guard, [this] { return !closed; });
        received += text;
        arrived.notify_all();
        return true;
    }

    std::mutex lock;
    std::condition_variable arrived;
    std::string received;
    bool closed = false;

  public:
    const int handle;
};

struct notification : testing::Test {
    static void SetUpTestSuite() {
        level_record = create_sysvar(SV_SYSTEM, {"t_level", level});
        create_sysvar(SV_SYSTEM, {"t_rates", rates});
        create_sysvar(SV_SYSTEM, {"t_title", title});
        create_sysvar(SV_SYSTEM, {"t_secret", secret, SV_NO_ECHO});
        create_sysvar(SV_SYSTEM, {"t_act", sv_action([](std::string_view) {})});
        notify_init();
    }
};

TEST_F(notification, sends_the_whole_set_and_then_changes) {
    reader all;
    ASSERT_TRUE(all.waits_for("t_act=0\r\n"));
    EXPECT_EQ(all.take_all(), "t_level=1\r\nt_rates[0]=0,0,0\r\nt_title=a \"b\"\r\nt_act=0\r\n");
    set_sysvar("t_rates[1]", "5");
    ASSERT_TRUE(all.waits_for("\r\n"));
    EXPECT_EQ(all.take_all(), "t_rates[0]=0,5,0\r\n");
    set_sysvar("t_rates[1]", "0");
}

TEST_F(notification, declares_script_variables_once) {
    reader page({find_sysvar("t_title"), find_sysvar("t_rates"), find_sysvar("t_secret")}, NOTIFY_DECLARE);
    ASSERT_TRUE(page.waits_for("t_rates"));
    EXPECT_EQ(page.take_all(), "var t_title = \"a \\x22b\\x22\";\r\nvar t_rates = new Array(0,0,0);\r\n");
    while (!notify_stream_ended(page.handle)) {
        OS_THREAD_SLEEP(1);
    }
}

TEST_F(notification, gives_a_listener_that_fell_behind_the_whole_set) {
    reader slow;
    ASSERT_TRUE(slow.waits_for("t_act"));
    slow.close_gate();
    for (int value = 10; value < 18; ++value) { // more than can wait
        level = value;
        sysvar_changed(level_record);
        OS_THREAD_SLEEP(12);
    }
    set_sysvar("t_title", "late");
    OS_THREAD_SLEEP(15);
    slow.open_gate();
    EXPECT_TRUE(slow.waits_for("t_level=17"));
    EXPECT_TRUE(slow.waits_for("t_title=late"));
}

TEST_F(notification, takes_128_listeners_and_lets_them_go) {
    std::vector<int> handles;
    for (int count = 0; count < 128; ++count) {
        handles.push_back(attach_notify_stream("many", [](std::string_view) { return true; }));
        ASSERT_GE(handles.back(), 0);
    }
    EXPECT_EQ(attach_notify_stream("one more", [](std::string_view) { return true; }), -1);
    for (int handle : handles) {
        EXPECT_EQ(detach_notify_stream(handle), 0);
    }
    EXPECT_EQ(detach_notify_stream(handles[0]), -1);
}

} // namespace
