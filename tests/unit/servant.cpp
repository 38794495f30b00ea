#include "os/servant.h"

#include "os/xqueue.h"

#include <gtest/gtest.h>
#include <string>

namespace {

TEST(Threads, FreeTheirRecords) {
    static std::atomic<int> ended = 0;
    for (uintptr_t n = 0; n < 200; ++n) {
        const auto entry = [](uintptr_t number, uintptr_t) {
            ++ended;
            if (number % 2) {
                OS_THREAD_CLEANEXIT(0);
            }
        };
        ASSERT_TRUE(zqthread_create("short-lived", entry, n, 0, 8192, 10));
    }
    while (ended < 200) {
        OS_THREAD_SLEEP(1);
    }
}

TEST(Threads, ThatCannotStartLeaveTheirCallerAlone) {
    static std::atomic<bool> kept = false;
    const auto caller = [](uintptr_t, uintptr_t) {
        const OS_THREAD* self = OS_THREAD_CURRENT_POINTER();
        const auto nothing = [](uintptr_t, uintptr_t) {};
        kept = !zqthread_create("too large", nothing, 0, 0, size_t(1) << 50, 10) &&
               OS_THREAD_CURRENT_POINTER() == self;
        OS_THREAD_AWAIT_DELETION();
    };
    OS_THREAD thread;
    OS_THREAD_CREATE(&thread, "caller", caller, 0, 0, 8192, 10);
    OS_THREAD_DELETE_WAIT(&thread);
    EXPECT_TRUE(kept);
}

TEST(Servant, DoesItsJobsInOrder) {
    static std::string done;
    static OS_SEM finished;
    OS_SEM_CREATE(&finished, "finished", 0);
    for (const char letter : std::string("jobs")) {
        EXPECT_EQ(servant_request([letter] { done += letter; }), OS_SUCCESS);
    }
    servant_request([] { OS_SEM_POST(&finished); });
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&finished, 1000), OS_SUCCESS);
    EXPECT_EQ(done, "jobs");
}

TEST(WordQueues, RoundMessagesUpToWords) {
    xqueue* queue = xqueue_create(4);
    char buffer[12];
    EXPECT_EQ(xqueue_write(queue, "first", 5), 0);
    EXPECT_EQ(xqueue_write(queue, "second..", 8), 0);
    EXPECT_EQ(xqueue_write(queue, "x", 1), -1);
    EXPECT_EQ(xqueue_count(queue), 4u);
    EXPECT_EQ(xqueue_peek(queue, 5, buffer, 6), 0);
    EXPECT_EQ(std::string(buffer, 6), "second");
    buffer[5] = '!';
    EXPECT_EQ(xqueue_read(queue, buffer, 5), 0);
    EXPECT_EQ(std::string(buffer, 6), "first!");   // no byte more than asked for
    EXPECT_EQ(xqueue_write(queue, "third", 5), 0); // across the end
    EXPECT_EQ(xqueue_read(queue, buffer, 8), 0);
    EXPECT_EQ(xqueue_read(queue, buffer, 9), -1);
    EXPECT_EQ(xqueue_read(queue, buffer, 5), 0);
    EXPECT_EQ(std::string(buffer, 5), "third");
    xqueue_delete(queue);
}

} // namespace
