#include "net/push.h"

#include "../patience.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "hub/sysvar.h"
#include "net/socket.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <sys/socket.h>
#include <thread>

namespace {

using namespace std::chrono_literals;

struct viewer {
    int server = -1; // the unit's end
    int client = -1;
    ~viewer() {
        socket_close(server);
        socket_close(client);
    }
};

viewer connect_viewer() {
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint at;
    host_socket_local(listener, at);
    viewer made;
    made.client = host_socket_connect(at, 1000);
    ip_endpoint peer;
    made.server = socket_accept(listener, peer);
    socket_close(listener);
    return made;
}

std::shared_ptr<const push_message> picture(char content, size_t size, std::atomic<int>* alive = nullptr) {
    auto message = std::make_shared<push_message>();
    auto bytes = std::make_shared<std::string>(size, content);
    message->header = "<";
    message->pieces = {*bytes, ">"};
    if (alive) {
        ++*alive;
        message->owner = std::shared_ptr<void>(nullptr, [alive, bytes](void*) { --*alive; });
    } else {
        message->owner = bytes;
    }
    return message;
}

std::string receive(int socket, size_t size) {
    std::string text(size, 0);
    size_t have = 0;
    ssize_t received;
    while (have < size && (received = socket_receive(socket, &text[have], size - have, 60000)) > 0) {
        have += size_t(received);
    }
    text.resize(have);
    return text;
}

// On a busy machine it may take long until the test reads.
void give_nobody_up() {
    static std::once_flag once;
    std::call_once(once, push_sysvars_init);
    set_sysvar("web_push_timeout", "3600");
    set_sysvar("web_push_mode", "1");
}

TEST(Push, SendsWholeMessagesInOrder) {
    give_nobody_up();
    const viewer to = connect_viewer();
    push_connection push(to.server, 100);
    std::string expected;
    for (char content = 'a'; content < 'k'; ++content) {
        ASSERT_TRUE(push.send(picture(content, 100000)));
        expected += "<" + std::string(100000, content) + ">";
    }
    EXPECT_EQ(receive(to.client, expected.size()), expected);
    push.finish();
    EXPECT_TRUE(push.wait_end(60000));
}

TEST(Push, DropsWholePicturesOfASlowViewerAndDelaysNobody) {
    give_nobody_up();
    const viewer slow = connect_viewer();
    const viewer quick = connect_viewer();
    const int small = 65536;
    setsockopt(slow.server, SOL_SOCKET, SO_SNDBUF, &small, sizeof small);
    setsockopt(slow.client, SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
    push_connection to_slow(slow.server);
    push_connection to_quick(quick.server);
    std::atomic<int> alive = 0;
    const size_t size = 1 << 17;
    for (int i = 0; i < 40; ++i) {
        const auto message = picture(char('A' + i), size, &alive);
        to_slow.send(message);
        ASSERT_TRUE(to_quick.send(message));
        ASSERT_EQ(receive(quick.client, size + 2), "<" + std::string(size, char('A' + i)) + ">");
    }
    EXPECT_GT(to_slow.dropped(), 10u);
    EXPECT_TRUE(becomes_true([&] { return alive <= 4; })); // nothing is left of what nobody waits for
    for (unsigned left = 40 - to_slow.dropped(); left > 0; --left) {
        const std::string text = receive(slow.client, size + 2);
        ASSERT_EQ(text, "<" + std::string(size, text[1]) + ">");
    }
    EXPECT_TRUE(becomes_true([&] { return alive == 0; }));
}

// Pictures never crowd out sound, however slowly they leave.
TEST(Push, WhatIsInAHurryOvertakesAndHasItsOwnRoom) {
    give_nobody_up();
    const viewer to = connect_viewer();
    push_connection push(to.server, 3, 2);
    const size_t size = 20 << 20; // more than the host takes
    for (const char content : {'1', '2', '3'}) {
        ASSERT_TRUE(push.send(picture(content, size)));
    }
    ASSERT_TRUE(becomes_true([&] { return push.sent_bytes() > 0; }));
    EXPECT_FALSE(push.has_room());
    EXPECT_TRUE(push.send_ahead(picture('a', 1)));
    EXPECT_TRUE(push.send_ahead(picture('b', 1)));
    EXPECT_FALSE(push.send_ahead(picture('c', 1)));
    push.finish(picture('!', 1));
    std::string order;
    for (const char expected : {'1', 'a', 'b', '2', '3', '!'}) {
        const std::string text = receive(to.client, (isdigit(expected) ? size : 1) + 2);
        order += text[1];
    }
    EXPECT_EQ(order, "1ab23!");
    EXPECT_TRUE(push.wait_end(60000));
}

TEST(Push, AStuckViewerIsGivenUp) {
    kernel::make_time_movable();
    const viewer stuck = connect_viewer();
    const viewer quiet = connect_viewer(); // gets nothing and owes nothing
    push_connection to_stuck(stuck.server);
    push_connection to_quiet(quiet.server);
    const viewer behind_a_break = connect_viewer();
    push_connection to_patient(behind_a_break.server, 2, 0, 1'000'000h);
    std::atomic<int> alive = 0;
    to_patient.send(picture('x', 64 << 20));
    to_stuck.send(picture('x', 64 << 20, &alive));
    ASSERT_TRUE(becomes_true([&] { return to_stuck.sent_bytes() > 0; }));
    EXPECT_TRUE(becomes_true([&] { // until the host's buffers are full it isn't stuck
        EXPECT_TRUE(time_pass(1h));
        return to_stuck.wait_end(20);
    }));
    EXPECT_TRUE(becomes_true([&] { return alive == 0; }));
    EXPECT_FALSE(to_quiet.ended());
    EXPECT_FALSE(to_patient.ended());
}

TEST(Push, NoticesThatTheViewerHasLeft) {
    viewer to = connect_viewer();
    push_connection idle(to.server);
    EXPECT_FALSE(idle.wait_end(20));
    socket_close(to.client);
    to.client = -1;
    EXPECT_TRUE(idle.wait_end(60000));
    EXPECT_FALSE(idle.send(picture('x', 1)));
}

TEST(Push, ManyThreadsComeAndGo) {
    std::atomic<bool> running = true;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            while (running) {
                viewer to = connect_viewer();
                push_connection push(to.server, 4);
                std::thread sender([&] {
                    for (int n = 0; n < 20; ++n) {
                        push.send(picture('x', 600000));
                    }
                });
                receive(to.client, 600002);
                socket_close(to.client);
                to.client = -1;
                EXPECT_TRUE(push.wait_end(60000));
                sender.join();
            }
        });
    }
    std::this_thread::sleep_for(500ms);
    running = false;
    for (std::thread& thread : threads) {
        thread.join();
    }
}

} // namespace
