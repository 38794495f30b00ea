#include "net/tls.h"

#include "net/socket.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <memory>
#include <sched.h>
#include <string>
#include <thread>
#include <vector>

namespace {

double used_seconds(clockid_t clock) {
    timespec used;
    clock_gettime(clock, &used);
    return double(used.tv_sec) + double(used.tv_nsec) / 1e9;
}

void shake_hands(const ip_endpoint& server, const std::shared_ptr<tls_identity>& nobody) {
    const int socket = host_socket_connect(server, 60000);
    tls_session session(socket, nobody);
    session.be_client_of("localhost");
    session.handshake(60000);
    socket_close(socket);
}

// On one core, which every thread that this one starts from now on shares
TEST(Tls, AFloodOfHandshakesLeavesTimeForOtherWork) {
    cpu_set_t before, one;
    sched_getaffinity(0, sizeof before, &before);
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);

    std::string problem;
    const auto identity =
        tls_identity::load(tls_make_certificate("localhost"), tls_standard_group(), "", problem);
    const auto nobody = tls_identity::nobody();
    const int listener = host_socket_listen({0x7F000001, 0}, 64);
    ip_endpoint server;
    host_socket_local(listener, server);
    std::atomic<bool> over = false;
    std::atomic<int> served = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 16; ++i) {
        threads.emplace_back([&] {
            ip_endpoint peer;
            for (int socket; (socket = socket_accept(listener, peer)) >= 0 && !over; socket_close(socket)) {
                served += tls_session(socket, identity).handshake(60000);
            }
        });
        threads.emplace_back([&] {
            while (!over) {
                shake_hands(server, nobody);
            }
        });
    }
    while (served < 16) {
        std::this_thread::yield();
    }
    const double all = used_seconds(CLOCK_PROCESS_CPUTIME_ID), own = used_seconds(CLOCK_THREAD_CPUTIME_ID);
    while (used_seconds(CLOCK_PROCESS_CPUTIME_ID) < all + 1) {
    }
    EXPECT_GT(used_seconds(CLOCK_THREAD_CPUTIME_ID) - own, 0.07);

    over = true;
    socket_shutdown(listener);
    for (std::thread& thread : threads) {
        thread.join();
    }
    socket_close(listener);
    sched_setaffinity(0, sizeof before, &before);
}

} // namespace
