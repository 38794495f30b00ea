#include "os/os.h"

#include "../patience.h"
#include "base/errors.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono;

int64_t milliseconds_of(auto call) {
    const auto start = steady_clock::now();
    call();
    return duration_cast<milliseconds>(steady_clock::now() - start).count();
}

TEST(Semaphores, EveryPostWakesOneWaiter) {
    static OS_SEM posted, answered;
    OS_SEM_CREATE(&posted, "posted", 0);
    OS_SEM_CREATE(&answered, "answered", 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int n = 0; n < 2000; ++n) {
                OS_SEM_WAIT(&posted);
                OS_SEM_POST(&answered);
            }
        });
    }
    for (int n = 0; n < 8000; ++n) {
        OS_SEM_POST(&posted);
    }
    for (int n = 0; n < 8000; ++n) {
        ASSERT_EQ(OS_SEM_TIMEDWAIT(&answered, PATIENCE_TICKS), OS_SUCCESS);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(OS_SEM_TRYWAIT(&posted), OS_FAILURE);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&posted, 0), OS_TIMED_OUT);
    EXPECT_GE(milliseconds_of([] { OS_SEM_TIMEDWAIT(&posted, 5); }), 50);
}

TEST(Mutexes, BelongToTheirOwner) {
    static OS_MUTEX mutex;
    static int counter = 0;
    OS_MUTEX_CREATE(&mutex, "mutex");
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int n = 0; n < 5000; ++n) {
                OS_MUTEX_OBTAIN(&mutex);
                OS_MUTEX_OBTAIN(&mutex);
                ++counter;
                OS_MUTEX_RELEASE(&mutex);
                ++counter;
                OS_MUTEX_RELEASE(&mutex);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(counter, 40000);

    OS_MUTEX_OBTAIN(&mutex);
    std::thread([] { EXPECT_EQ(OS_MUTEX_RELEASE(&mutex), OS_FAILURE); }).join();
    EXPECT_EQ(OS_MUTEX_RELEASE(&mutex), OS_SUCCESS);
    EXPECT_EQ(OS_MUTEX_RELEASE(&mutex), OS_FAILURE);
}

TEST(EventFlags, WaitForAnyOrAllAndClear) {
    OS_EVENT_FLAG flag;
    OS_EVENT_FLAG_CREATE(&flag, "flag");
    OS_EVENT_FLAG_SET(&flag, 6, OS_FLAG_OR);
    uint32_t value = 0;
    EXPECT_EQ(OS_EVENT_FLAG_TRYWAIT(&flag, 3, OS_FLAG_ALL, &value), 0u);
    EXPECT_EQ(OS_EVENT_FLAG_TRYWAIT(&flag, 2, OS_FLAG_ANY | OS_FLAG_CLEAR, &value), 6u);
    EXPECT_EQ(flag.value, 4u);
    EXPECT_EQ(OS_EVENT_FLAG_TIMEDWAIT(&flag, 2, OS_FLAG_ANY, &value, 2), OS_TIMED_OUT);

    std::thread setter([&] {
        OS_EVENT_FLAG_SET(&flag, 1, OS_FLAG_OR);
        OS_EVENT_FLAG_SET(&flag, 2, OS_FLAG_OR);
    });
    EXPECT_EQ(OS_EVENT_FLAG_WAIT(&flag, 7, OS_FLAG_ALL, &value), OS_SUCCESS);
    EXPECT_EQ(value, 7u);
    setter.join();
}

TEST(Mailboxes, HoldOneMessage) {
    OS_MAILBOX box;
    OS_MAILBOX_CREATE(&box, "box");
    const uintptr_t sent[4] = {1, 2, 3, UINTPTR_MAX};
    uintptr_t received[4] = {};
    EXPECT_EQ(OS_MAILBOX_RECV_TRYWAIT(&box, received), OS_FAILURE);
    EXPECT_EQ(OS_MAILBOX_SEND_WAIT(&box, sent), OS_SUCCESS);
    EXPECT_EQ(OS_MAILBOX_SEND_TRYWAIT(&box, sent), OS_FAILURE);
    EXPECT_EQ(OS_MAILBOX_SEND_TIMEDWAIT(&box, sent, 1), OS_TIMED_OUT);
    EXPECT_EQ(OS_MAILBOX_RECV_WAIT(&box, received), OS_SUCCESS);
    EXPECT_EQ(received[3], UINTPTR_MAX);
}

TEST(Pipes, OverwritingKeepsTheNewestBytes) {
    char buffer[100], data[100], read[100];
    OS_PIPE pipe;
    OS_PIPE_CREATE(&pipe, "pipe", buffer, sizeof buffer);
    for (int i = 0; i < 100; ++i) {
        data[i] = char(i);
    }
    EXPECT_EQ(OS_PIPE_SEND_TRYWAIT(&pipe, data, 90), OS_SUCCESS);
    EXPECT_EQ(OS_PIPE_SEND_TRYWAIT(&pipe, data, 11), OS_FAILURE);
    EXPECT_EQ(sys::error(), sys::eagain);
    EXPECT_EQ(OS_PIPE_SEND_OVERWRITE(&pipe, data, 30), OS_SUCCESS);
    ASSERT_EQ(OS_PIPE_RECV_WAIT(&pipe, read, 100, 10), 100);
    EXPECT_EQ(read[0], 20);
    EXPECT_EQ(read[69], 89);
    EXPECT_EQ(read[70], 0);
    EXPECT_EQ(read[99], 29);
    EXPECT_EQ(OS_PIPE_RECV_WAIT(&pipe, read, 0, OS_WAIT_FOREVER), 0);
    EXPECT_GE(milliseconds_of([&] { EXPECT_EQ(OS_PIPE_RECV_WAIT(&pipe, read, 9, 5), 0); }), 50);
    EXPECT_EQ(sys::error(), sys::etimedout);
    EXPECT_EQ(OS_PIPE_SEND_TIMEDWAIT(&pipe, data, 101, 1), OS_FAILURE);
    EXPECT_EQ(sys::error(), sys::einval);
}

// Every byte arrives once and in the order of its sender, whatever the sizes.
TEST(Pipes, CarryBytesBetweenManyThreads) {
    constexpr uint64_t EACH = 3000 / 90 * (90 * 91 / 2) + 30 * 31 / 2; // bytes of one sender
    static char buffer[97];
    static OS_PIPE pipe;
    OS_PIPE_CREATE(&pipe, "pipe", buffer, sizeof buffer);
    static std::atomic<uint64_t> received_sum = 0, received_count = 0;
    std::vector<std::thread> senders, receivers;
    for (int i = 0; i < 3; ++i) {
        senders.emplace_back([i] {
            uint8_t data[90];
            std::fill_n(data, sizeof data, uint8_t(i + 1));
            for (int n = 0; n < 3000; ++n) {
                EXPECT_EQ(OS_PIPE_SEND_WAIT_FOREVER(&pipe, data, 1 + size_t(n) % 90), OS_SUCCESS);
            }
        });
        receivers.emplace_back([] {
            uint8_t data[64];
            while (received_count < 3 * EACH) {
                const int size = OS_PIPE_RECV_WAIT(&pipe, data, sizeof data, 5);
                received_count += size;
                for (int n = 0; n < size; ++n) {
                    received_sum += data[n];
                }
            }
        });
    }
    for (std::thread& sender : senders) {
        sender.join();
    }
    for (std::thread& receiver : receivers) {
        receiver.join();
    }
    EXPECT_EQ(received_sum, 6 * EACH);
    EXPECT_EQ(OS_PIPE_DELETE(&pipe), OS_SUCCESS);
}

TEST(Pipes, LetALargeMessageThroughAmongSmallOnes) {
    static char buffer[100];
    static OS_PIPE pipe;
    OS_PIPE_CREATE(&pipe, "pipe", buffer, sizeof buffer);
    std::atomic<bool> arrived = false;
    std::vector<std::thread> senders;
    for (int i = 0; i < 2; ++i) {
        senders.emplace_back([&] {
            const char small[20] = {};
            while (!arrived) {
                OS_PIPE_SEND_TIMEDWAIT(&pipe, small, sizeof small, 1);
            }
        });
    }
    std::thread large([&] {
        const std::vector<char> message(sizeof buffer, 'L');
        EXPECT_EQ(OS_PIPE_SEND_WAIT_FOREVER(&pipe, message.data(), message.size()), OS_SUCCESS);
    });
    while (!arrived) {
        char data[20];
        const int size = OS_PIPE_RECV_WAIT(&pipe, data, sizeof data, 1);
        arrived = size > 0 && data[0] == 'L';
        std::this_thread::sleep_for(microseconds(100)); // the pipe is nearly always full
    }
    large.join();
    for (std::thread& sender : senders) {
        sender.join();
    }
}

TEST(Pipes, EndAllWaitsWhenTheyAreDeleted) {
    char buffer[10], data[10] = {};
    OS_PIPE pipe;
    for (const bool sending : {false, true}) {
        OS_PIPE_CREATE(&pipe, "pipe", buffer, sizeof buffer);
        OS_PIPE_SEND_TRYWAIT(&pipe, data, sending ? sizeof data : 0);
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; ++i) {
            threads.emplace_back([&pipe, sending] {
                char own[10] = {};
                EXPECT_EQ(sending ? OS_PIPE_SEND_WAIT_FOREVER(&pipe, own, sizeof own)
                                  : OS_PIPE_RECV_WAIT_FOREVER(&pipe, own, sizeof own),
                          OS_FAILURE);
            });
        }
        const auto all_wait = [&] {
            std::lock_guard guard(pipe.lock);
            return pipe.senders.waiting.size() + pipe.receivers.waiting.size() == threads.size();
        };
        EXPECT_TRUE(becomes_true(all_wait));
        OS_PIPE_DELETE(&pipe);
        for (std::thread& thread : threads) {
            thread.join();
        }
    }
}

TEST(Queues, CarryWholeMessages) {
    struct message {
        uint32_t words[5];
    };
    char buffer[4 * sizeof(message)];
    OS_QUEUE queue;
    message sent = {}, received;
    EXPECT_EQ(OS_QUEUE_SEND_WAIT(&queue, &sent, sizeof sent), OS_NOT_CREATED);
    OS_QUEUE_CREATE(&queue, "queue", buffer, 4, sizeof(message));
    for (uint32_t n = 1; n <= 4; ++n) {
        sent.words[4] = n;
        EXPECT_EQ(OS_QUEUE_SEND_TRYWAIT(&queue, &sent, sizeof sent), OS_SUCCESS);
    }
    EXPECT_EQ(OS_QUEUE_SEND_TRYWAIT(&queue, &sent, sizeof sent), OS_FAILURE);
    EXPECT_EQ(OS_QUEUE_SEND_TIMEDWAIT(&queue, &sent, sizeof sent, 1), OS_TIMED_OUT);
    EXPECT_EQ(OS_QUEUE_RECV_WAIT(&queue, &received, sizeof received), 20);
    EXPECT_EQ(received.words[4], 1u);
    EXPECT_EQ(OS_QUEUE_FREE_COUNT(&queue), 1);
    sent.words[4] = 5;
    OS_QUEUE_SEND_OVERWRITE(&queue, &sent, sizeof sent);
    sent.words[4] = 6;
    OS_QUEUE_SEND_OVERWRITE(&queue, &sent, sizeof sent);
    for (uint32_t expected = 3; expected <= 6; ++expected) {
        EXPECT_EQ(OS_QUEUE_RECV_TRYWAIT(&queue, &received, sizeof received), 20);
        EXPECT_EQ(received.words[4], expected);
    }
    EXPECT_EQ(OS_QUEUE_RECV_TRYWAIT(&queue, &received, sizeof received), OS_FAILURE);
    EXPECT_EQ(OS_QUEUE_RECV_TIMEDWAIT(&queue, &received, sizeof received, 1), OS_TIMED_OUT);
}

TEST(Threads, EndByThemselvesOrWithTheirDeleter) {
    static OS_THREAD ended, deleted;
    static OS_SEM done;
    OS_SEM_CREATE(&done, "done", 0);
    const auto end_early = [](uintptr_t value, uintptr_t) {
        EXPECT_EQ(value, 7u);
        EXPECT_STREQ(OS_THREAD_NAME(OS_THREAD_CURRENT_POINTER()), "a name of more than thirty-one ");
        OS_THREAD_SUSPEND(OS_THREAD_CURRENT_POINTER());
        OS_SEM_POST(&done);
        OS_THREAD_CLEANEXIT(0);
    };
    OS_THREAD_CREATE(&ended, "a name of more than thirty-one characters", end_early, 7, 0, 8192, 10);
    OS_THREAD_RESUME(&ended);
    EXPECT_EQ(OS_SEM_TIMEDWAIT(&done, PATIENCE_TICKS), OS_SUCCESS);
    EXPECT_EQ(OS_THREAD_CHANGE_PRIORITY(&ended, 0), 10);

    const auto await_deletion = [](uintptr_t, uintptr_t) {
        OS_THREAD_AWAIT_DELETION();
        ADD_FAILURE() << "nobody deleted the thread";
    };
    for (int n = 0; n < 50; ++n) {
        OS_THREAD_CREATE(&deleted, "deleted", await_deletion, 0, 0, 8192, 10);
        OS_THREAD_DELETE_WAIT(&deleted);
    }
}

std::string thread_list() {
    char* text = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&text, &size);
    OS_THREAD_LIST_PRINT(stream);
    fclose(stream);
    const std::string list(text, size);
    free(text);
    return list;
}

TEST(Threads, AreListedWhileTheyRun) {
    static OS_THREAD thread;
    static OS_SEM started, finish;
    OS_SEM_CREATE(&started, "started", 0);
    OS_SEM_CREATE(&finish, "finish", 0);
    const auto wait = [](uintptr_t, uintptr_t) {
        OS_SEM_POST(&started);
        OS_SEM_WAIT(&finish);
    };
    OS_THREAD_CREATE(&thread, "A long-named listed thread", wait, 0, 0, 65536, 12);
    OS_SEM_WAIT(&started);
    const std::string list = thread_list();
    const size_t line = list.find("<Thread: A long-named listed thread (");
    ASSERT_NE(line, std::string::npos) << list;
    EXPECT_NE(list.find("/ Pri: 12 / CurPri: 12 / StackBase: ", line), std::string::npos);
    EXPECT_NE(list.find("StackSize: 65536>\r\n", line), std::string::npos);
    EXPECT_NE(list.find("\nTotal Time (All threads) :"), std::string::npos);
    OS_SEM_POST(&finish);
    while (thread_list().find("A long-named") != std::string::npos) {
        OS_THREAD_SLEEP(1);
    }
}

TEST(Handlers, RunOnceForEachRoundOfPosts) {
    static std::atomic<int> runs = 0;
    static std::atomic<bool> running = false;
    static OS_SEM entered, leave;
    OS_SEM_CREATE(&entered, "entered", 0);
    OS_SEM_CREATE(&leave, "leave", 0);
    OS_INTERRUPT handler;
    OS_INTERRUPT_CREATE(
        &handler, "handler",
        [](uintptr_t) {
            ++runs;
            running = true;
            EXPECT_EQ(OS_CURRENT_CONTEXT(), OS_CONTEXT_HISR);
            OS_SEM_POST(&entered);
            while (OS_SEM_TRYWAIT(&leave) != OS_SUCCESS) {
                std::this_thread::yield();
            }
            running = false;
        },
        0);
    OS_INTERRUPT_POST_HISR(&handler);
    OS_SEM_WAIT(&entered);
    for (int n = 0; n < 10; ++n) {
        OS_INTERRUPT_POST_HISR(&handler);
    }
    OS_SEM_POST(&leave);
    OS_SEM_WAIT(&entered);
    EXPECT_EQ(runs, 2);
    OS_INTERRUPT_POST_HISR(&handler);
    std::thread([&] { // may not wait, and only drops the third post
        kernel::enter_context(kernel::context::interrupt);
        OS_INTERRUPT_DELETE(&handler);
    })
        .join();
    EXPECT_TRUE(running);
    std::thread release([] {
        OS_THREAD_SLEEP(2);
        OS_SEM_POST(&leave);
    });
    OS_INTERRUPT_DELETE(&handler);
    EXPECT_FALSE(running);
    release.join();
    OS_THREAD_SLEEP(2);
    EXPECT_EQ(runs, 2); // the third post was dropped
}

} // namespace
