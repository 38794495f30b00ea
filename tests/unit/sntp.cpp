#include "net/sntp.h"

#include "../network.h"
#include "../patience.h"
#include "base/bytes.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "board/options.h"
#include "board/sockets.h"
#include "drivers/rtc.h"
#include "hub/sysvar.h"
#include "net/ping.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace {

using packet = std::array<uint8_t, 48>;
constexpr ip_endpoint LOCAL = {0x7F000001, 0};

// One unit for all tests: its servers live as long as the process.
class Sntp : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        ASSERT_TRUE(enter_test_network()); // else the server's port might be another one's
        options.port_offset = 0;
        kernel::make_time_movable();
        soft_rtc_install();
        rtc_drv_nv_init(0);
        timerfn_init();
        time_start();
        fake = host_socket_udp({LOCAL.address, 123});
    }

    // Answers one request with a clock that is ahead, changed by the test. Somebody who hasn't seen the
    // request is faster, in the server's name.
    std::thread serve(
        int seconds_ahead, size_t size, void (*change)(packet&) = [](packet&) {}) {
        packet request;
        ip_endpoint client;
        while (host_socket_wait(fake, SOCKET_READ, 0) > 0) { // asked while nobody answered
            host_socket_receive_from(fake, request.data(), request.size(), client);
        }
        return std::thread([=, this]() mutable {
            host_socket_wait(fake, SOCKET_READ, 60000);
            ASSERT_EQ(host_socket_receive_from(fake, request.data(), request.size(), client), 48);
            EXPECT_EQ(request[0], 0x23);
            EXPECT_TRUE(std::equal(request.begin() + 24, request.begin() + 32, request.begin() + 40))
                << "older units bring back the first, all other servers the second";
            packet reply = request;
            reply[0] = 0x24;
            reply[1] = 2;
            int32_t seconds;
            int32_t milliseconds;
            time_secs_ms(&seconds, &milliseconds);
            for (size_t field : {32, 40}) {
                store_be(&reply[field], uint32_t(seconds + seconds_ahead + 2208988800));
                store_be(&reply[field + 4], uint32_t(milliseconds) * 4294967);
            }
            packet forged = reply;
            std::fill(forged.begin() + 24, forged.begin() + 32, 0);
            forged[33] ^= 1; // 18 hours
            forged[41] ^= 1;
            host_socket_send_to(fake, forged.data(), forged.size(), client);
            change(reply);
            host_socket_send_to(fake, reply.data(), size, client);
        });
    }

    static inline int fake = -1;
};

TEST_F(Sntp, MeasuresTheDifference) {
    sntp_answer answer;
    std::thread server = serve(5, 48);
    EXPECT_EQ(sntp_time("127.0.0.1", 5, answer), 0);
    EXPECT_NEAR(double(answer.offset_ms), 5000, 1 + double(answer.round_trip_ms));
    EXPECT_EQ(answer.transmit_step, 0);
    server.join();
    server = serve(7, 48);
    EXPECT_EQ(sntp_time("127.0.0.1", 5, answer), 0);
    EXPECT_NEAR(double(answer.offset_ms), 7000, 1 + double(answer.round_trip_ms));
    EXPECT_NEAR(answer.transmit_step, 2000, 1100);
    server.join();
}

TEST_F(Sntp, HearsWhomItAskedThroughTheFirewall) {
    socket_set_firewall([](ip_endpoint, uint16_t, bool) { return false; });
    sntp_answer answer;
    std::thread server = serve(5, 48);
    EXPECT_EQ(sntp_time("127.0.0.1", 5, answer), 0);
    server.join();
    socket_set_firewall(nullptr);
}

TEST_F(Sntp, DoubtsATimeThatIsFarOffUntilItIsToldAgain) {
    const auto as_it_is = [](packet&) {};
    const auto half_a_year_ahead = [](packet& reply) { ++reply[32], ++reply[40]; };
    const std::pair<void (*)(packet&), bool> answers[] = {
        {half_a_year_ahead, false}, {as_it_is, true}, {half_a_year_ahead, false}, {half_a_year_ahead, true}};
    for (const auto& [change, is_credible] : answers) {
        sntp_answer answer;
        std::thread server = serve(5, 48, change);
        EXPECT_EQ(sntp_time("127.0.0.1", 5, answer), 0);
        EXPECT_EQ(sntp_is_credible(answer), is_credible);
        server.join();
        time_pass(std::chrono::seconds(1));
    }
}

// Other units set the clock as soon as nobody else does.
TEST_F(Sntp, IsATimeServerAsLongAsItAnswers) {
    using namespace std::chrono_literals;
    timesync_sysvars_register();
    EXPECT_FALSE(has_time_server());
    ASSERT_EQ(set_sysvar("sntp_server", "127.0.0.1"), 0);
    EXPECT_TRUE(has_time_server());
    const auto begin = os_clock::now() - std::chrono::seconds(time_current_secs());
    std::thread server = serve(100, 48);
    time_pass(61s); // it asks a minute after the start
    EXPECT_TRUE(becomes_true(
        [&] { return os_clock::now() - std::chrono::seconds(time_current_secs()) < begin - 50s; }));
    server.join();
    time_pass(2h);
    EXPECT_TRUE(has_time_server());
    EXPECT_TRUE(becomes_true([] { return time_pass(1h) && !has_time_server(); }));
}

TEST_F(Sntp, RefusesWhatIsNoTime) {
    sntp_answer answer;
    const std::pair<size_t, void (*)(packet&)> answers[] = {
        {20, [](packet&) {}},
        {48, [](packet& reply) { reply[0] = 0x23; }},  // a client
        {48, [](packet& reply) { reply[0] |= 0xC0; }}, // a server that knows no time
        {48, [](packet& reply) { reply[1] = 0; }},
        {48, [](packet& reply) { reply[24] ^= 1; }}, // the answer to another request
        {48, [](packet& reply) { std::fill(reply.begin() + 32, reply.end(), 0); }}, // a clock never set
        {48, [](packet& reply) { std::fill(reply.begin() + 40, reply.end(), 0); }},
        {48, [](packet& reply) { reply[40] = 0x20; }}, // 2053: the unit's clock ends in 2038
    };
    for (const auto& [size, change] : answers) {
        std::thread server = serve(5, size, change);
        EXPECT_EQ(sntp_time("127.0.0.1", 1, answer), -1);
        server.join();
    }
    EXPECT_EQ(sntp_time("127.0.0.1", 0, answer), -1);
}

TEST_F(Sntp, ServesStandardClients) {
    sntp_server_start(124);
    const int client = socket_udp(0);
    packet request = {0x23};
    request[40] = 0xE8;
    request[47] = 0x77;
    packet reply = {};
    ip_endpoint from;
    const int32_t begin = time_current_secs();
    for (int attempt = 0; attempt < 100 && reply[0] == 0; ++attempt) {
        socket_send_to(client, request.data(), 47, {LOCAL.address, 124}); // not answered
        socket_send_to(client, request.data(), request.size(), {LOCAL.address, 124});
        socket_receive_from(client, reply.data(), reply.size(), from, 50);
    }
    EXPECT_EQ(reply[0], 0x0C);
    EXPECT_EQ(reply[1], 3);
    EXPECT_EQ(reply[3], 0xF6); // the unit's precision
    EXPECT_TRUE(std::equal(reply.begin() + 24, reply.begin() + 32, request.begin() + 40));
    const uint32_t seconds =
        uint32_t(reply[40]) << 24 | uint32_t(reply[41]) << 16 | uint32_t(reply[42]) << 8 | reply[43];
    EXPECT_GE(seconds - 2208988800 + 1, begin);
    EXPECT_LE(seconds - 2208988800, time_current_secs() + 1);
    socket_close(client);
}

TEST_F(Sntp, FindsNoRouterOnTheWayToItself) {
    uint32_t from = 0;
    EXPECT_EQ(host_socket_probe({LOCAL.address, 33434}, 1, 5000, from), probe_answer::host);
    EXPECT_EQ(from, LOCAL.address);
}

TEST_F(Sntp, PingsItself) {
    char* text = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&text, &size);
    std::atomic<bool> done = false;
    std::thread others([&] { // who hear that nobody takes what they send
        const int socket = host_socket_udp({});
        while (!done) {
            host_socket_send_to(socket, "", 1, {LOCAL.address, 1});
        }
        host_socket_close(socket);
    });
    const int good = ping_remote("127.0.0.1", 4, 0, 100, stream, true);
    done = true;
    others.join();
    fclose(stream);
    const std::string printed(text, size);
    free(text);
    if (good < 0) {
        GTEST_SKIP() << "this host lets us send no echo requests";
    }
    EXPECT_EQ(good, 4) << printed;
    for (const char* line :
         {"PING: 64 bytes from 127.0.0.1: icmp_seq=0", "PING: 766 bytes from 127.0.0.1: icmp_seq=3",
          "PING: Sent 4 packets, received 4 OK, 0 bad\r\n"}) {
        EXPECT_NE(printed.find(line), std::string::npos) << printed;
    }
}

} // namespace
