#include "net/response.h"

#include "hub/cgi.h"

#include <gtest/gtest.h>

namespace {

// Clients cut pushed pictures apart by these bytes.
TEST(Response, PushesPartsAsClientsKnowThem) {
    const std::string boundary = "0plm(Zarno-Connected:Server-Push:Boundary-String)1qaz";
    const std::string header = "HTTP/1.0 200 Document follows\r\nServer: KWV-Web\r\n"
                               "Content-type: multipart/x-mixed-replace;boundary=" +
                               boundary + "\r\n\r\n";
    EXPECT_EQ(http_push_header({}), header);
    web_client needs_line, takes_bytes;
    needs_line.wants_line = takes_bytes.wants_bytes = true;
    EXPECT_EQ(http_push_header(needs_line), header + "\r"); // which makes a whole one
    EXPECT_NE(http_push_header(takes_bytes).find("\r\nContent-type: application/octet-stream\r\n"),
              std::string::npos);
    EXPECT_EQ(http_push_part("image/jpeg", 50004),
              "\n--" + boundary +
                  "\nHTTP/1.0 200 Document follows\r\nServer: KWV-Web\r\n"
                  "Content-type: image/jpeg\r\n"
                  "Content-length: 050004\r\n\r\n");
    EXPECT_EQ(http_push_close(), "\n--" + boundary + "--\n");
}

} // namespace
