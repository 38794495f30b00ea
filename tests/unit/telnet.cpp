#include "net/telnet.h"

#include "../patience.h"
#include "board/options.h"
#include "hub/tool.h"
#include "net/socket.h"
#include "os/os.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// A client and the unit's end of its connection; what the unit prints goes to the client.
class Telnet : public testing::Test {
  protected:
    void SetUp() override {
        options.port_offset = 0;
        listener = host_socket_listen({0x7F000001, 0}, 2);
        host_socket_local(listener, at);
        client = host_socket_connect(at, 1000);
        ip_endpoint peer;
        session.socket = socket_accept(listener, peer);
    }
    void TearDown() override {
        for (const int socket : {client, session.socket, listener}) {
            socket_close(socket);
        }
    }

    // Runs on a thread of the layer, whose output stream is the connection. So many bytes are waited for.
    std::string answer_to(const std::string& sent, void (*run)(telnet_state& session), size_t expected) {
        socket_send(client, sent.data(), sent.size());
        socket_readable(session.socket, 1000);
        struct job {
            telnet_state& session;
            void (*run)(telnet_state& session);
        } work{session, run};
        OS_THREAD thread;
        OS_THREAD_CREATE(
            &thread, "session",
            [](uintptr_t argument, uintptr_t) {
                const job& work = *reinterpret_cast<job*>(argument);
                FILE* output = socket_stream(work.session.socket, "w");
                OS_THREAD_STDOUT_SET(output);
                work.run(work.session);
                std::fclose(output);
                OS_THREAD_AWAIT_DELETION();
            },
            uintptr_t(&work), 0, 0, 10);
        OS_THREAD_DELETE_WAIT(&thread);
        std::string text;
        char piece[200];
        const auto wait = [&] { return text.size() < expected ? 60000 : 100; };
        for (ssize_t size; (size = socket_receive(client, piece, sizeof piece, wait())) > 0;) {
            text.append(piece, size_t(size));
        }
        return text;
    }

    int listener = -1;
    int client = -1;
    ip_endpoint at;
    telnet_state session;
};

// What the console does with IAC and what follows it
void hear(telnet_state& session) {
    uint8_t bytes[3] = {};
    socket_receive(session.socket, bytes, 2, 0);
    if (bytes[1] == TELNET_SB) {
        t_server_suboption(session);
    } else if (socket_receive(session.socket, bytes + 2, 1, 0) == 1) {
        t_server_receive_option(session, bytes[1], bytes[2]);
    }
}

TEST_F(Telnet, AnswersOptions) {
    const struct {
        std::string sent;
        std::string answer;
    } cases[] = {
        {"\xFF\xFD\x03", "\xFF\xFC\x03"},                         // DO no go-ahead: WONT
        {"\xFF\xFB\x18", "\xFF\xFD\x18\xFF\xFA\x18\x01\xFF\xF0"}, // WILL terminal type
        {"\xFF\xFB\x18", ""},                                     // agreed already
        {"\xFF\xFC\x18", "\xFF\xFE\x18"},                         // WONT: acknowledged
        {std::string("\xFF\xFA\x18\x00VT100\xFF\xF0", 11), ""},   //
        {"\xFF\xFD\x22", "\xFF\xFB\x01\xFF\xFC\x22"},             // DO line mode: echo again
        {"\xFF\xFA\x18" + std::string(70, 'x') + "\xFF\xF0", ""}, // too long: dropped
    };
    session.echo_mode = 2;
    for (const auto& row : cases) {
        EXPECT_EQ(answer_to(row.sent, hear, row.answer.size()), row.answer)
            << testing::PrintToString(row.sent);
        char rest[100];
        while (socket_receive(session.socket, rest, sizeof rest, 0) > 0) {
        }
    }
    EXPECT_EQ(session.terminal, telnet_terminal::other);
    EXPECT_EQ(answer_to("", t_server_erase_char, 7), "\x1B[D \x1B[D");
}

TEST_F(Telnet, ConnectionsAreDevices) {
    tn_drv_init();
    const std::string path = "telnet/127.0.0.1/ETHER/" + std::to_string(at.port);
    std::unique_ptr<tool_device> made = tool_open_device(path.c_str(), 0);
    ASSERT_NE(made, nullptr);
    ip_endpoint peer;
    const int server = socket_accept(listener, peer);
    int socket = -1;
    ASSERT_EQ(made->ioctl(1, &socket), 0);
    std::unique_ptr<tool_device> second = tool_open_device(("telnet/" + std::to_string(socket)).c_str(), 0);
    ASSERT_NE(second, nullptr);
    made.reset(); // the second one still needs the connection
    EXPECT_EQ(second->write("x", 1), 1);
    EXPECT_TRUE(OS_SOCK_IS_CONNECTED(server));
    second.reset();
    EXPECT_TRUE(becomes_true([&] { return !OS_SOCK_IS_CONNECTED(server); }));
    socket_close(server);

    // A socket of somebody else stays open, and whoever reads it as a device goes on when that is closed.
    const std::unique_ptr<tool_device> shared =
        tool_open_device(("telnet/" + std::to_string(session.socket)).c_str(), 0);
    std::thread reader([&] {
        char byte;
        EXPECT_LE(shared->read(&byte, 1), 0);
    });
    shared->closing();
    reader.join();
    EXPECT_TRUE(OS_SOCK_IS_CONNECTED(client));
}

} // namespace
