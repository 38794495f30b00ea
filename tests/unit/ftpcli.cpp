#include "net/ftpcli.h"

#include "board/options.h"
#include "board/sockets.h"
#include "net/ftp.h"
#include "net/socket.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <thread>
#include <utility>

namespace {

// Answers each command from a table. Data commands whose answer begins with "1" get a data connection first,
// and their last word is found under the command with a "." behind it. With a "-" it is what the server
// answers as long as it would have to come itself.
class ftp_server {
  public:
    explicit ftp_server(std::map<std::string, std::string> answers) : answers(std::move(answers)) {}
    ~ftp_server() {
        stop = true;
        thread.join();
        host_socket_close(listener);
    }

    uint16_t port() const {
        ip_endpoint own;
        host_socket_local(listener, own);
        return own.port;
    }

    std::string commands; // all that came
    std::string stored;
    std::atomic<bool> is_endless = false; // what it sends
    std::atomic<bool> takes_drops = false;

  private:
    void say(int client, const std::string& text) { socket_send(client, text.data(), text.size()); }

    bool wait(int socket, uint32_t event) {
        while (!stop) {
            if (host_socket_wait(socket, event, 10) > 0) {
                return true;
            }
        }
        return false;
    }

    void serve() {
        if (!wait(listener, SOCKET_READ)) {
            return;
        }
        ip_endpoint peer;
        const int client = host_socket_accept(listener, peer);
        say(client, answers.contains("") ? answers[""] : "220-Hello\r\n230 users\r\n220 Ready\r\n");
        std::string line;
        char c;
        while (wait(client, SOCKET_READ) && socket_receive(client, &c, 1) == 1) {
            line += c;
            if (c == '\n') {
                answer(client, line);
                line.clear();
            }
        }
        host_socket_close(client);
    }

    void answer(int client, const std::string& line) {
        commands += line;
        const std::string word = line.substr(0, line.find_first_of(" \r"));
        unsigned numbers[6];
        if (std::sscanf(line.c_str(), "PORT %u,%u,%u,%u,%u,%u", &numbers[0], &numbers[1], &numbers[2],
                        &numbers[3], &numbers[4], &numbers[5]) == 6) {
            data_port = uint16_t(numbers[4] << 8 | numbers[5]);
        }
        if (word == "PASV") { // with the address that it has behind its router
            ip_endpoint own;
            passive = host_socket_listen({0x7F000001, 0}, 1);
            host_socket_local(passive, own);
            return say(client, "227 Passive (10,0,0,1," + std::to_string(own.port >> 8) + "," +
                                   std::to_string(own.port & 255) + ")\r\n");
        }
        const std::string found = passive < 0 && answers.contains(word + "-") ? word + "-" : word;
        const std::string text = answers.contains(found) ? answers[found] : "200 Okay\r\n";
        say(client, text);
        if (!text.starts_with('1')) {
            return;
        }
        ip_endpoint peer;
        const int stranger =
            passive < 0 ? host_socket_connect({0x7F000001, data_port}, 5000, 0x7F000002) : -1;
        const int data = passive >= 0 && wait(passive, SOCKET_READ)
                             ? host_socket_accept(passive, peer)
                             : host_socket_connect({0x7F000001, data_port}, 5000);
        host_socket_close(stranger);
        if (takes_drops) {
            take_drops(data);
        } else if (word == "STOR") {
            char block[4096];
            for (ssize_t size; (size = socket_receive(data, block, sizeof block, 60000)) > 0;) {
                stored.append(block, size_t(size));
            }
        } else {
            const std::string piece = is_endless ? std::string(65536, '\n') : contents;
            while (socket_send(data, piece.data(), piece.size()) >= 0 && is_endless) {
            }
        }
        host_socket_close(data);
        say(client, answers.contains(word + ".") ? answers[word + "."] : "226 Done\r\n");
    }

    void take_drops(int data) {
        char drops[100];
        while (takes_drops) {
            socket_receive(data, drops, sizeof drops, 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    const std::string contents = "one\r\ntwo\\three\r\nfour";
    std::map<std::string, std::string> answers;
    uint16_t data_port = 0;
    int passive = -1;
    std::atomic<bool> stop = false;
    int listener = host_socket_listen({0x7F000001, 0}, 5);
    std::thread thread{[this] { serve(); }};
};

class FtpClient : public testing::Test {
  protected:
    static void SetUpTestSuite() { options.port_offset = 0; }

    int connect(const ftp_server& server) {
        conn.port = server.port();
        return ftpcli_connect(conn, 0x7F000001, "op", "pw");
    }
    void TearDown() override { ftpcli_quit(conn); }

    int64_t store(const std::string& text) {
        bool done = false;
        return ftpcli_xfer(conn, "a", true, [&](char* buffer, size_t) -> ssize_t {
            text.copy(buffer, text.size());
            return std::exchange(done, true) ? 0 : ssize_t(text.size());
        });
    }

    ftpcli_conn conn;
};

TEST(FtpLine, HasItsTimeThoughThePeerNeverStops) {
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint own, peer;
    host_socket_local(listener, own);
    const int client = host_socket_connect(own, 5000);
    const int server = host_socket_accept(listener, peer);
    std::thread flood([&] {
        const std::string piece(65536, '2');
        while (socket_send(server, piece.data(), piece.size()) >= 0) {
        }
    });
    std::string line;
    EXPECT_EQ(ftp_get_line(client, line, 100, 100), -1);
    for (const int socket : {client, listener}) {
        host_socket_close(socket);
    }
    flood.join();
    host_socket_close(server);
}

TEST_F(FtpClient, LogsIn) {
    const std::string user = "USER op\r\n";
    const std::string password = "PASS pw\r\n";
    const struct {
        std::map<std::string, std::string> answers;
        int result;
        std::string commands;
    } cases[] = {
        {{{"USER", "331 Password\r\n"}, {"PASS", "230-Welcome\r\n 230 a\r\n230 In\r\n"}}, 0, user + password},
        {{{"USER", "230 In\r\n"}}, 0, user},
        {{{"", "230 In\r\n"}}, 0, ""},
        {{{"", "421 Too many\r\n"}}, -2, ""},
        {{{"USER", "530 No\r\n"}}, -2, user},
        {{{"USER", "331 Password\r\n"}, {"PASS", "530 No\r\n"}}, -3, user + password},
    };
    for (const auto& row : cases) {
        const ftp_server server(row.answers);
        EXPECT_EQ(connect(server), row.result) << row.commands;
        EXPECT_EQ(conn.socket >= 0, row.result == 0);
        EXPECT_EQ(server.commands, row.commands);
        ftpcli_quit(conn);
    }
}

TEST_F(FtpClient, BelievesNoUploadThatWasRefused) {
    const struct {
        std::string first, last;
        int result;
    } cases[] = {
        {"150 Send\r\n", "226 Done\r\n", 5},
        {"125 Send\r\n", "250 Done\r\n", 5},
        {"150 Send\r\n", "552 Disk full\r\n", -6},
        {"553 Not allowed\r\n", "", -3},
    };
    for (const auto& row : cases) {
        const ftp_server server(
            {{"USER", "230 In\r\n"}, {"STOR", row.first}, {"STOR.", row.last}, {"DELE", "550 No\r\n"}});
        ASSERT_EQ(connect(server), 0);
        EXPECT_EQ(store("hello"), row.result) << row.first << row.last;
        EXPECT_EQ(server.stored, row.result == -3 ? "" : "hello");
        EXPECT_EQ(ftpcli_delete(conn, "a"), -1); // the connection is still of use
        EXPECT_EQ(ftpcli_cwd(conn, "a"), 0);
        EXPECT_EQ(ftpcli_cwd(conn, "a\r\nDELE b"), -1);
        EXPECT_EQ(server.commands.find("DELE b"), std::string::npos);
        ftpcli_quit(conn);
    }
}

TEST_F(FtpClient, TakesNoLateReplyForTheNextOne) {
    const ftp_server server(
        {{"USER", "230 In\r\n"}, {"DELE", ""}, {"CWD", "250 Deleted\r\n550 No folder\r\n"}});
    ASSERT_EQ(connect(server), 0);
    conn.reply_time = std::chrono::milliseconds(50);
    EXPECT_EQ(ftpcli_delete(conn, "a"), -3);
    EXPECT_EQ(ftpcli_cwd(conn, "a"), -3);
}

TEST_F(FtpClient, LeavesAServerThatTakesDrops) {
    ftp_server server({{"USER", "230 In\r\n"}, {"STOR", "150 Send\r\n"}});
    server.takes_drops = true;
    ASSERT_EQ(connect(server), 0);
    conn.buffer_time = std::chrono::milliseconds(100);
    const auto fill = [&](char*, size_t size) {
        conn.reply_time = std::chrono::milliseconds(50); // none comes
        return ssize_t(size);
    };
    EXPECT_EQ(ftpcli_xfer(conn, "a", true, fill), -8);
    server.takes_drops = false;
}

TEST_F(FtpClient, GoesToAServerThatDoesNotCome) {
    for (const auto& [asked, refusal] : {std::pair("PORT", "500 No\r\n"), {"STOR-", "425 I can't\r\n"}}) {
        const ftp_server server({{"USER", "230 In\r\n"}, {asked, refusal}, {"STOR", "150 Send\r\n"}});
        ASSERT_EQ(connect(server), 0);
        EXPECT_EQ(store("hello"), 5);
        EXPECT_EQ(server.stored, "hello");
        ftpcli_quit(conn);
    }
}

TEST_F(FtpClient, GetsFilesAndListings) {
    socket_set_firewall([](ip_endpoint, uint16_t, bool) { return false; }); // for those who come unasked
    const ftp_server server({{"USER", "230 In\r\n"},
                             {"RETR", "150 Comes\r\n"},
                             {"RETR.", "451 Almost\r\n"},
                             {"NLST", "150 Comes\r\n"},
                             {"PWD", "257 \"/a\" is it\r\n"}});
    ASSERT_EQ(connect(server), 0);
    std::string text;
    EXPECT_EQ(ftpcli_xfer(conn, "a", false,
                          [&](const char* data, size_t size) {
                              text.append(data, size);
                              return 0;
                          }),
              20);
    EXPECT_EQ(text, "one\r\ntwo\\three\r\nfour");
    EXPECT_EQ(ftpcli_xfer(conn, "a", false, [](char*, size_t) { return -1; }), -6);
    std::string names;
    EXPECT_EQ(ftpcli_dir(conn, true, "", [&](const std::string& line) { names += line + ";"; }), 0);
    EXPECT_EQ(names, "one;two/three;four;");
    EXPECT_EQ(ftpcli_pwd(conn, text), 0);
    EXPECT_EQ(text, "\"/a\" is it");
    socket_set_firewall(nullptr);
}

TEST_F(FtpClient, KnowsWhetherItHasGotAll) {
    struct {
        const char* last_word;
        bool is_all;
    } const cases[] = {{"226 Done\r\n", true}, {"451 Almost\r\n", false}, {"", false}};
    for (const auto& [last_word, is_all] : cases) {
        const ftp_server server({{"USER", "230 In\r\n"}, {"RETR", "150 Comes\r\n"}, {"RETR.", last_word}});
        ASSERT_EQ(connect(server), 0);
        const auto take = [&](char*, size_t) {
            conn.reply_time = std::chrono::milliseconds(*last_word ? 30000 : 50);
            return 0;
        };
        EXPECT_EQ(ftpcli_xfer(conn, "a", false, take), 20);
        EXPECT_EQ(conn.has_sent_all(), is_all) << last_word;
        ftpcli_quit(conn);
    }
}

TEST_F(FtpClient, SurvivesAServerThatSpeaksNonsense) {
    ftp_server server({{"USER", "230 In\r\n"}, {"SIZE", "213\r\n"}, {"NLST", "150 Comes\r\n"}});
    ASSERT_EQ(connect(server), 0);
    EXPECT_EQ(ftpcli_size(conn, "a"), -1);
    server.is_endless = true;
    EXPECT_EQ(ftpcli_dir(conn, true, "", [](const std::string&) {}), -6);
}

} // namespace
