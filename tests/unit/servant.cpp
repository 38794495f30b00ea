#include "os/servant.h"

#include "../patience.h"
#include "os/xqueue.h"

#include <gtest/gtest.h>
#include <string>

namespace {

TEST(Servant, DoesItsJobsInOrder) {
    static std::string done;
    static OS_SEM finished;
    OS_SEM_CREATE(&finished, "finished", 0);
    for (const char letter : std::string("jobs")) {
        EXPECT_EQ(servant_request([letter] { done += letter; }), OS_SUCCESS);
    }
    servant_request([] { OS_SEM_POST(&finished); });
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&finished, PATIENCE_TICKS), OS_SUCCESS);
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
