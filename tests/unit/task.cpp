#include "os/task.h"

#include "../patience.h"
#include "board/chips/clock.h"

#include <gtest/gtest.h>
#include <vector>

using namespace std::chrono_literals;

namespace {

TEST(Threads, AreKnownByNameUntilTheyEndInWhateverWay) {
    std::atomic<int> ended = 0;
    for (int n = 0; n < 100; ++n) {
        ASSERT_TRUE(zqthread_create("short-lived", [&ended, n] {
            EXPECT_STREQ(OS_THREAD_NAME(OS_THREAD_CURRENT_POINTER()), "short-lived");
            ++ended;
            if (n % 2) {
                OS_THREAD_CLEANEXIT(0);
            }
        }));
    }
    EXPECT_TRUE(becomes_true([&] { return ended == 100; }));
}

TEST(JoinedThread, EndsBeforeItsOwner) {
    bool ended = false;
    {
        joined_thread thread;
        thread.start("first", [&] { ended = true; });
        thread.join();
        EXPECT_TRUE(ended);
        thread.start("second", [&] { ended = false; });
    }
    EXPECT_FALSE(ended);
}

// Its owner may be a task to which it hands itself over.
TEST(JoinedThread, MayEndAndGoBeforeItsStartReturns) {
    for (int n = 0; n < 100; ++n) {
        auto* thread = new joined_thread;
        std::atomic<bool> ended = false;
        std::thread owner([&] {
            EXPECT_TRUE(becomes_true([&] { return ended.load(); }));
            delete thread;
        });
        EXPECT_TRUE(thread->start("short-lived", [&] { ended = true; }));
        owner.join();
    }
}

struct counted_task {
    std::atomic<int> runs = 0;
    std::atomic<soon_task::duration> answer = soon_task::DONE;
    soon_task task;

    counted_task() {
        task.start("counted", [this] {
            ++runs;
            return answer.load();
        });
    }
};

TEST(SoonTask, RunsWhenAskedAndAgainWhenItWantsTo) {
    counted_task counted;
    counted.task.run_within(1h);
    counted.answer = 1ms;
    counted.task.run_soon(); // earlier than planned
    EXPECT_TRUE(becomes_true([&] { return counted.runs > 3; }));
    counted.answer = 1h;
    counted.task.stop(); // although it wants to run again
    const int runs = counted.runs;
    counted.task.run_soon();
    EXPECT_EQ(counted.runs, runs);
}

TEST(SoonTask, CanBePutOff) {
    kernel::make_time_movable();
    counted_task counted;
    counted.task.run_within(1h);
    counted.task.run_after(3h);
    EXPECT_TRUE(time_pass(2h));
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(counted.runs, 0);
    counted.task.run_soon();
    EXPECT_TRUE(becomes_true([&] { return counted.runs == 1; }));
}

TEST(SoonTask, IsOnTimeThoughADayPassesWhileItRuns) {
    kernel::make_time_movable();
    std::atomic<int> runs = 0;
    soon_task task;
    task.start("counted", [&] {
        EXPECT_TRUE(++runs > 1 || time_pass(24h));
        return runs > 1 ? soon_task::DONE : 23h;
    });
    task.run_soon();
    EXPECT_TRUE(becomes_true([&] { return runs == 2; }));
}

TEST(SoonTask, KeepsWhatWasAskedForBeforeItsStartAndWhileItRuns) {
    std::atomic<int> runs = 0;
    soon_task task;
    task.run_soon();
    task.start("asks itself", [&] {
        if (++runs < 3) {
            task.run_soon();
        }
        return soon_task::DONE;
    });
    EXPECT_TRUE(becomes_true([&] { return runs == 3; }));
}

TEST(GrowingPause, DoublesUpToItsLimit) {
    growing_pause pause(1s, 3s);
    std::vector<soon_task::duration> pauses;
    for (int failure = 0; failure < 4; ++failure) {
        pauses.push_back(pause.after_failure());
    }
    EXPECT_EQ(pauses, (std::vector<soon_task::duration>{1s, 2s, 3s, 3s}));
    pause.reset();
    EXPECT_EQ(pause.after_failure(), 1s);
}

} // namespace
