#include "net/url.h"
#include "net/urllogin.h"

#include "base/encode.h"
#include "base/errors.h"
#include "board/options.h"
#include "board/sockets.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "memory_disk.h"
#include "net/socket.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace {

const std::string OK = "HTTP/1.1 200 OK\r\n";

std::string refusal(const std::string& challenges) {
    return "HTTP/1.1 401 Unauthorized\r\nServer: x\r\n" + challenges + "\r\nLog in first";
}

// Serves one connection after the other, and notes what was asked.
class http_server {
  public:
    using pieces = std::vector<std::string>;

    explicit http_server(std::vector<pieces> answers) : answers(std::move(answers)) {}
    ~http_server() {
        stop = true;
        thread.join();
        host_socket_close(listener);
    }

    std::string host() const {
        ip_endpoint own;
        host_socket_local(listener, own);
        return "127.0.0.1:" + std::to_string(own.port);
    }

    std::vector<std::string> requests() {
        std::lock_guard guard(lock);
        return asked;
    }
    std::atomic<bool> floods = false; // in place of hanging

  private:
    void serve() {
        for (const pieces& answer : answers) {
            ip_endpoint peer;
            while (host_socket_wait(listener, SOCKET_READ, 10) == 0) {
                if (stop) {
                    return;
                }
            }
            const int client = host_socket_accept(listener, peer);
            std::string request;
            char c;
            while (!request.ends_with("\r\n\r\n") && socket_receive(client, &c, 1) == 1) {
                request += c;
            }
            {
                std::lock_guard guard(lock);
                asked.push_back(request);
            }
            if (&answer == &answers.back()) {
                socket_shutdown(listener);
            }
            for (const std::string& piece : answer) {
                std::this_thread::sleep_for(std::chrono::milliseconds(20)); // so that each comes alone
                socket_send(client, piece.data(), piece.size());
            }
            const bool hangs = answer.back().empty();
            while (hangs && !stop && host_socket_wait(client, SOCKET_GONE, floods ? 0 : 10) == 0) {
                const std::string more(floods ? 65536 : 0, '\xFF');
                socket_send(client, more.data(), more.size(), 10);
            }
            host_socket_close(client);
        }
    }

    std::vector<pieces> answers;
    std::mutex lock;
    std::vector<std::string> asked;
    std::atomic<bool> stop = false;
    int listener = host_socket_listen({0x7F000001, 0}, 5);
    std::thread thread{[this] { serve(); }};
};

class Url : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        options.port_offset = 0;
        ASSERT_TRUE(mount_memory_disk(8 << 20, "/hdd0"));
        fs_set_logname("/appdrive", "/hdd0");
        sys::mkdir("/hdd0/etc");
        write_whole_file("/hdd0/etc/URLPROFILES.INI", "# name host user password\r\n"
                                                      "here 127.0.0.1 op pw\r\n"
                                                      "incomplete 127.0.0.1 op\r\n");
        ASSERT_EQ(url_init(), 1);
    }

    void SetUp() override { handle = url_new(); }
    void TearDown() override { close_url(handle); }

    int handle = -1;
};

TEST_F(Url, LogsInWithTheAccountOfTheHost) {
    const std::string first = "GET /a HTTP/1.0\r\n\r\n";
    const std::string basic = "GET /a HTTP/1.0\r\nAuthorization: Basic b3A6cHc=\r\n\r\n";
    const std::string asks = refusal("WWW-Authenticate: Bearer\r\nWWW-Authenticate: Basic realm=\"r\"\r\n");
    const struct {
        std::vector<http_server::pieces> answers;
        int result;
        std::vector<std::string> requests;
    } cases[] = {
        {{{OK + "X: 1\r\n\r\n"}}, 0, {first}},
        {{{asks}, {OK}}, 0, {first, basic}},
        {{{asks}, {asks}, {OK}}, -1, {first, basic}},
        {{{refusal("")}, {OK}}, -1, {first}},
        {{{"HTTP/1.0 302 Found\r\nLocation: /a\r\n\r\n"}, {OK}}, -1, {first}},
        {{{"nonsense\r\n"}, {OK}}, -1, {first}},
        {{{std::string(100'000, 'x')}, {OK}}, -1, {first}},
    };
    for (const auto& row : cases) {
        http_server server(row.answers);
        EXPECT_EQ(open_url(handle, server.host(), "a"), row.result) << row.answers[0][0].substr(0, 100);
        EXPECT_EQ(server.requests(), row.requests);
    }
}

// One that is wrong in a setting leaves the others that name the same server their pictures.
// Else a camera would go on turning, since its unit believes that it may not command it.
TEST_F(Url, TellsALostConnectionFromARefusal) {
    http_server server({{refusal("WWW-Authenticate: Basic realm=\"gate\"\r\n")}});
    EXPECT_EQ(open_url(handle, server.host(), "stop"), -1);
    int status = -1;
    EXPECT_EQ(url_ioctl(handle, URL_STATUS, &status), 0);
    EXPECT_EQ(status, 0);
}

TEST_F(Url, TriesTheOtherAccountsOfTheServer) {
    const std::string asks = refusal("WWW-Authenticate: Basic realm=\"r\"\r\n");
    http_server server({{asks}, {asks}, {OK}});
    url_profile_set({"camera", server.host(), "right", "pw"});
    url_profile_set({"monitor", server.host(), "wrong", "pw"});
    url_profile_set({"another", server.host(), "wrong", "pw"});
    EXPECT_EQ(open_url(handle, server.host(), "a"), 0);
    EXPECT_EQ(server.requests().size(), 3);
    EXPECT_NE(server.requests().back().find("Basic cmlnaHQ6cHc="), std::string::npos)
        << server.requests().back();
}

// Whoever logs in as somebody, once his account is gone as nobody
TEST_F(Url, TellsAServerOnlyTheAccountThatIsMeant) {
    const std::string asks = refusal("WWW-Authenticate: Basic realm=\"r\"\r\n");
    const std::string nobody, ann = "YW5uOnB3", ben = "YmVuOnB3"; // "ann:pw", "ben:pw"
    http_server server({{asks}, {OK}, {asks}, {OK}, {asks}, {OK}});
    url_profile_set({"one", server.host(), "ann", "pw"});
    url_profile_set({"two", server.host(), "ben", "pw"});
    EXPECT_EQ(open_url(handle, server.host(), "a", URL_TIMEOUT_MS, "ann"), 0);
    EXPECT_EQ(open_url(handle, server.host(), "a", URL_TIMEOUT_MS, "ben"), 0);
    url_profile_set({"two", server.host(), "", ""});
    EXPECT_EQ(open_url(handle, server.host(), "a", URL_TIMEOUT_MS, "ben"), -1);
    const std::vector<std::string> requests = server.requests();
    const std::string told[] = {nobody, ann, nobody, ben, nobody};
    ASSERT_EQ(requests.size(), std::size(told));
    for (size_t i = 0; i < std::size(told); ++i) {
        const std::string login = told[i] == nobody ? "" : "Authorization: Basic " + told[i] + "\r\n";
        EXPECT_EQ(requests[i], "GET /a HTTP/1.0\r\n" + login + "\r\n") << i;
    }
}

// The example of RFC 2069, as its errata have it
TEST_F(Url, AnswersDigests) {
    url_profile_add({"", "127.0.0.1", "Mufasa", "CircleOfLife"});
    const std::string nonce = "dcd98b7102dd2f0e8b11d0f600bfb0c093";
    const std::string asks = "WWW-Authenticate: Digest realm=\"testrealm@host.com\", nonce=\"" + nonce + "\"";
    const std::string basic = "WWW-Authenticate: Basic realm=\"r\"\r\n";
    const std::string begin = "GET /dir/index.html HTTP/1.0\r\nAuthorization: Digest "
                              "username=\"Mufasa\",realm=\"testrealm@host.com\",";
    {
        http_server server({{refusal(basic + asks + ", opaque=\"5ccc\"\r\n" + basic)}, {OK}});
        EXPECT_EQ(open_url(handle, server.host(), "dir/index.html"), 0);
        EXPECT_EQ(server.requests().back(),
                  begin + "opaque=\"5ccc\",algorithm=\"MD5\",uri=\"/dir/index.html\",nonce=\"" + nonce +
                      "\",response=\"1949323746fe6a43ef61f9606e7febea\"\r\n\r\n");
    }
    {
        http_server server({{refusal(asks + ", qop=\"auth-int,auth\"\r\n")}, {OK}});
        EXPECT_EQ(open_url(handle, server.host(), "dir/index.html"), 0);
        const std::string request = server.requests().back();
        const size_t place = request.find("nc=00000001,cnonce=\"");
        ASSERT_NE(place, request.npos) << request;
        const std::string own = request.substr(place + 20, 16);
        const std::string response = md5_hex("4945ecf42b1bb868634058a845bedde8:" + nonce +
                                             ":00000001:" + own + ":auth:39aff3a2bab6126f332b942af96d3366");
        EXPECT_TRUE(request.starts_with(begin + "qop=\"auth\","));
        EXPECT_TRUE(request.ends_with(",response=\"" + response + "\"\r\n\r\n")) << request;
    }
    url_profile_add({"", "127.0.0.1", "op", "pw"});
}

TEST_F(Url, NeedsNoChallengeForEachRequest) {
    const auto asks = [](const char* nonce) {
        return refusal("WWW-Authenticate: Digest realm=\"r\", qop=\"auth\", nonce=\"" + std::string(nonce) +
                       "\"\r\n");
    };
    http_server server({{asks("old")}, {OK}, {OK}, {asks("new")}, {OK}});
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(open_url(handle, server.host(), "a"), 0);
    }
    const std::vector<std::string> requests = server.requests();
    ASSERT_EQ(requests.size(), 5);
    const char* answers[] = {"nonce=\"old\",nc=00000001", "nonce=\"old\",nc=00000002",
                             "nonce=\"old\",nc=00000003", "nonce=\"new\",nc=00000001"};
    for (size_t i = 0; i < std::size(answers); ++i) {
        EXPECT_NE(requests[i + 1].find(answers[i]), std::string::npos) << requests[i + 1];
    }
}

TEST_F(Url, FindsWhatComesInPieces) {
    const std::string picture = "\xFF\xD8picture\xFF\xD9";
    http_server server(
        {{OK, "A: 1\r\n", "\r\njunk\xFF", "\xD8\xFF\xD8pic", "ture\xFF\xD9--boun", "dary12345", "67890"}});
    char buffer[64] = "";
    uint8_t pair[2] = {};
    ASSERT_EQ(open_url(handle, server.host(), "a"), 0);
    EXPECT_EQ(url_recv_direct(handle, buffer, 1), 1);
    EXPECT_EQ(buffer[0], 'A');
    EXPECT_EQ(url_recv_until(handle, buffer, '\n', sizeof buffer), 5);
    EXPECT_EQ(url_recv_until(handle, buffer, '\n', sizeof buffer), 2);
    EXPECT_EQ(url_skip_until_pair(handle, pair, 0xFF, 0xD8), 6);
    EXPECT_EQ(pair[1], 0xD8);
    ASSERT_EQ(url_recv_until_pair(handle, buffer, 0xFF, 0xD9, sizeof buffer), ssize_t(picture.size()));
    EXPECT_EQ(std::string(buffer, picture.size()), picture);
    EXPECT_EQ(url_recv_until_string(handle, buffer, 10, "--boundary"), -2);
    EXPECT_EQ(url_recv_until_string(handle, buffer, sizeof buffer, "boundary"), 10);
    EXPECT_EQ(url_read(handle, buffer, 8), 8);
    EXPECT_EQ(std::string(buffer, 8), "12345678");
    EXPECT_EQ(url_read(handle, buffer, 8), 2);
    EXPECT_EQ(url_read(handle, buffer, 8), -1);
}

TEST_F(Url, EndsWithoutThePairInTime) {
    http_server server({{OK, std::string(1000, '\xFF'), ""}});
    server.floods = true;
    std::string buffer(200, '-');
    uint8_t pair[2];
    int ticks = 10;
    ASSERT_EQ(open_url(handle, server.host(), "a"), 0);
    EXPECT_EQ(url_recv_until_pair(handle, buffer.data(), 0xFF, 0xD9, 100), -2);
    EXPECT_EQ(buffer, std::string(100, '\xFF') + std::string(100, '-'));
    url_ioctl(handle, URL_TIMEOUT, &ticks);
    EXPECT_EQ(url_skip_until_pair(handle, pair, 0xFF, 0xD9), -1);
    url_ioctl(handle, URL_TIME_LEFT, &ticks);
    while (url_read(handle, buffer.data(), buffer.size()) > 0) { // which ends, though more comes all the time
    }
}

TEST_F(Url, TellsALateAnswerFromNone) {
    http_server server({{""}, {"nonsense\r\n"}});
    for (const int expected : {1, 0}) {
        int is_late = -1;
        EXPECT_EQ(open_url(handle, server.host(), "a", expected ? 200 : URL_TIMEOUT_MS), -1);
        EXPECT_EQ(url_ioctl(handle, URL_IS_LATE, &is_late), 0);
        EXPECT_EQ(is_late, expected);
    }
}

// What a broken line held back would reach a camera after its stop.
TEST_F(Url, SendsNothingMoreOfARequestThatItGaveUp) {
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    host_socket_receive_buffer(listener, 4096);
    ip_endpoint own, peer;
    host_socket_local(listener, own);
    const std::string path(16 << 20, 'a'); // more than fits on the way
    EXPECT_EQ(open_url(handle, "127.0.0.1:" + std::to_string(own.port), path, 200), -1);
    const int client = host_socket_accept(listener, peer);
    std::string buffer(1 << 20, ' ');
    ssize_t size;
    while ((size = socket_receive(client, buffer.data(), buffer.size())) > 0) {
    }
    EXPECT_EQ(size, -1); // a reset, and not an ordinary end
    host_socket_close(client);
    host_socket_close(listener);
}

TEST_F(Url, OthersMayStopAReader) {
    http_server server({{OK, ""}});
    ASSERT_EQ(open_url(handle, server.host(), "a"), 0);
    int forever = 0;
    url_ioctl(handle, URL_NON_BLOCKING, &forever);
    for (const auto& stop :
         {std::function([&] { url_ioctl(handle, URL_ABORT); }), std::function([&] { close_url(handle); })}) {
        url_ioctl(handle, URL_CLEAR_ABORT);
        std::thread reader([&] {
            char c;
            EXPECT_EQ(url_read(handle, &c, 1), -1);
        });
        stop();
        reader.join();
    }
}

TEST_F(Url, HandsOutAHundredHandles) {
    std::vector<int> handles;
    for (int next; (next = url_new()) >= 0;) {
        handles.push_back(next);
    }
    EXPECT_EQ(sys::error(), sys::emfile);
    EXPECT_EQ(handles.size(), 99u);
    EXPECT_EQ(close_url(handles[40]), 0);
    EXPECT_EQ(url_new(), handles[40]);
    for (const int one : handles) {
        EXPECT_EQ(close_url(one), 0);
    }
    EXPECT_EQ(close_url(100), -1);
}

} // namespace
