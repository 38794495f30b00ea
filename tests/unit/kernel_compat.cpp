#include "os/kernel_compat.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

TEST(OlderInterface, HasCodesOfItsOwn) {
    OS_SEM sem;
    nuke_semaphore_create(&sem, "sem", 1);
    EXPECT_EQ(nuke_semaphore_obtain(&sem, -1), 0);
    EXPECT_EQ(nuke_semaphore_obtain(&sem, 0), -51);
    EXPECT_EQ(nuke_semaphore_obtain(&sem, 2), -51);

    OS_EVENT_FLAG group;
    uint32_t found = 0;
    nuke_event_group_create(&group, "group");
    EXPECT_EQ(nuke_event_group_set(&group, 3, NUKE_OR_CONSUME), -13);
    EXPECT_EQ(nuke_event_group_set(&group, 3, NUKE_OR), 0);
    EXPECT_EQ(nuke_event_group_retrieve(&group, 1, 4, &found, 0), -13);
    EXPECT_EQ(nuke_event_group_retrieve(&group, 1, NUKE_OR_CONSUME, &found, 0), 0);
    EXPECT_EQ(found, 3u);
    EXPECT_EQ(nuke_event_group_retrieve(&group, 1, NUKE_OR_CONSUME, &found, 0), -50);

    OS_QUEUE queue;
    uintptr_t buffer[2], message = 5, words[1];
    int received = 0;
    nuke_queue_create(&queue, "queue", buffer, 2, 1);
    EXPECT_EQ(nuke_queue_send(&queue, &message, 1, 0), 0);
    EXPECT_EQ(nuke_queue_send(&queue, &message, 1, 0), 0);
    EXPECT_EQ(nuke_queue_send(&queue, &message, 1, 0), -1);
    EXPECT_EQ(nuke_queue_send(&queue, &message, 1, 2), -50);
    EXPECT_EQ(nuke_queue_receive(&queue, words, 1, &received, 0), 0);
    EXPECT_EQ(nuke_queue_receive(&queue, words, 1, &received, -1), 0);
    EXPECT_EQ(received, 1);
    EXPECT_EQ(nuke_queue_receive(&queue, words, 1, &received, 2), -50);
}

// What one thread changes under it, another one reads under the scheduler lock.
TEST(OlderInterface, WithoutPreemptionHoldsTheSchedulerLock) {
    EXPECT_EQ(nuke_task_change_preemption(NUKE_NO_PREEMPT), NUKE_PREEMPT);
    std::thread([] {
        EXPECT_EQ(nuke_task_change_preemption(NUKE_PREEMPT), NUKE_NO_PREEMPT); // not its own
    }).join();
    EXPECT_TRUE(kernel::scheduler.held());
    EXPECT_EQ(nuke_task_change_preemption(NUKE_PREEMPT), NUKE_NO_PREEMPT);
    EXPECT_FALSE(kernel::scheduler.held());
    EXPECT_EQ(nuke_task_change_preemption(9), 255);
}

} // namespace
