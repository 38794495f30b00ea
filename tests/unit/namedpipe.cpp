#include "hub/namedpipe.h"

#include "base/files.h"
#include "os/os.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace {

class named_pipe : public testing::Test {
  public:
    static void SetUpTestSuite() { named_pipes_init(); }
};

TEST_F(named_pipe, carries_bytes_between_its_handles) {
    const int writer = sys::open("/tool/pipe/errlog", sys::open_write);
    const int reader = sys::open("/tool/PIPE/ERRLOG", sys::open_read);
    ASSERT_GE(writer, 0);
    ASSERT_GE(reader, 0);
    char buffer[64] = "";
    EXPECT_EQ(sys::read(reader, buffer, sizeof buffer), -1); // empty
    EXPECT_EQ(sys::write(writer, "one", 3), 3);
    EXPECT_EQ(sys::write(writer, "two", 3), 3);
    sys::close(writer);
    EXPECT_TRUE(pipe_exists("ERRLOG"));
    EXPECT_EQ(sys::read(reader, buffer, sizeof buffer), 6);
    EXPECT_STREQ(buffer, "onetwo");
    sys::close(reader);
    EXPECT_FALSE(pipe_exists("ERRLOG"));
}

TEST_F(named_pipe, stores_a_message_whole_or_not_at_all) {
    const int pipe = sys::open("/tool/pipe/full", sys::open_read | sys::open_write);
    const std::string message(20000, 'a');
    EXPECT_EQ(sys::write(pipe, message.data(), message.size()), 20000);
    EXPECT_EQ(sys::write(pipe, message.data(), message.size()), 0);
    const std::string longer(40000, 'a');
    EXPECT_LE(sys::write(pipe, longer.data(), longer.size()), 0);
    std::string buffer(PIPE_SIZE, '\0');
    EXPECT_EQ(sys::read(pipe, buffer.data(), buffer.size()), 20000);
    sys::close(pipe);
}

TEST_F(named_pipe, waits_when_asked_to) {
    const int writer = sys::open("/tool/pipe/wait", sys::open_write);
    const int reader = sys::open("/tool/spipe/wait", sys::open_read);
    char buffer[8] = "";
    std::thread late([writer] {
        OS_THREAD_SLEEP(2);
        sys::write(writer, "late", 4);
    });
    EXPECT_EQ(sys::read(reader, buffer, sizeof buffer), 4);
    late.join();

    int waits = 1;
    EXPECT_EQ(sys::ioctl(writer, PIPE_READ_WAITS, &waits), 0);
    const int plain = sys::open("/tool/pipe/wait", sys::open_read);
    std::thread later([writer] {
        OS_THREAD_SLEEP(2);
        sys::write(writer, "later", 5);
    });
    EXPECT_EQ(sys::read(plain, buffer, sizeof buffer), 5);
    later.join();
    sys::close(plain);
    sys::close(reader);
    sys::close(writer);
}

TEST_F(named_pipe, wakes_a_reader_whose_handle_is_closed) {
    const int writer = sys::open("/tool/pipe/left", sys::open_write);
    const int reader = sys::open("/tool/spipe/left", sys::open_read);
    std::atomic<bool> waits = false;
    std::thread waiting([&] {
        char buffer[8];
        waits = true;
        EXPECT_EQ(sys::read(reader, buffer, sizeof buffer), -1);
    });
    while (!waits) {
        std::this_thread::yield();
    }
    sys::close(reader);
    waiting.join();
    const int next = sys::open("/tool/spipe/left", sys::open_read);
    sys::write(writer, "for the next", 12);
    char buffer[20];
    EXPECT_EQ(sys::read(next, buffer, sizeof buffer), 12);
    sys::close(next);
    sys::close(writer);
}

TEST_F(named_pipe, refuses_the_257th_name) {
    std::vector<int> pipes;
    for (int i = 0; i < 256; i++) {
        pipes.push_back(sys::open(("/tool/pipe/many" + std::to_string(i)).c_str(), sys::open_read));
        ASSERT_GE(pipes.back(), 0);
    }
    EXPECT_LT(sys::open("/tool/pipe/one_more", sys::open_read), 0);
    for (const int pipe : pipes) {
        sys::close(pipe);
    }
    const int again = sys::open("/tool/pipe/one_more", sys::open_read);
    EXPECT_GE(again, 0);
    sys::close(again);
}

} // namespace
