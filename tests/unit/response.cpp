#include "websrv/response.h"

#include "net/socket.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <thread>

namespace {

TEST(Response, PushesPicturesAtTheirRate) {
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint at;
    host_socket_local(listener, at);
    const int client = host_socket_connect(at, 1000);
    ip_endpoint peer;
    const int server = socket_accept(listener, peer);

    const std::string data(50000, 'x');
    const std::array<std::string_view, 2> pieces = {"head", data};
    const auto begin = std::chrono::steady_clock::now();
    http_push push(server, 4'000'000);
    EXPECT_TRUE(push.start());
    EXPECT_TRUE(push.send(pieces, "image/jpeg"));
    EXPECT_TRUE(push.send(pieces, "image/jpeg"));
    EXPECT_TRUE(push.finish());
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(130)); // of 200 for all
    socket_close(server);

    std::string answer(200000, 0);
    size_t have = 0;
    ssize_t received;
    while ((received = socket_receive(client, &answer[have], answer.size() - have, 1000)) > 0) {
        have += size_t(received);
    }
    answer.resize(have);
    const std::string boundary = "0plm(Zarno-Connected:Server-Push:Boundary-String)1qaz";
    const std::string part = "\n--" + boundary +
                             "\nHTTP/1.0 200 Document follows\r\nServer: KWV-Web\r\n"
                             "Content-type: image/jpeg\r\nContent-length: 050004\r\n\r\nhead" +
                             data;
    EXPECT_EQ(answer, "HTTP/1.0 200 Document follows\r\nServer: KWV-Web\r\n"
                      "Content-type: multipart/x-mixed-replace;boundary=" +
                          boundary + "\r\n\r\n" + part + part + "\n--" + boundary + "--\n");
    socket_close(client);
    socket_close(listener);
}

} // namespace
