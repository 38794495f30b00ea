#include "hub/cgi.h"

#include "net/socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr web_argument asked[] = {{"name", "nobody"}, {"rate", "25"}, {"cameras"}};

std::string said;

int say(web_answer&, const web_query<asked>& ask) {
    said = ask["name"] + (ask.given("name") ? "!" : "?") + std::to_string(ask.number("rate", 1, 50)) + "/" +
           mask64_to_list(ask.mask("cameras")) + "/" + std::to_string(ask.pieces().size());
    return 200;
}

int nothing(web_answer&, const web_query<>&) {
    return 200;
}

// What a client gets
std::string sent(const web_client& client, bool within_page,
                 const std::function<int(web_answer&)>& function) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    {
        web_answer to(ends[0], client, within_page);
        to.complete(function(to));
    }
    close(ends[0]);
    char text[4096];
    const ssize_t size = read(ends[1], text, sizeof text);
    close(ends[1]);
    return {text, size_t(std::max<ssize_t>(size, 0))};
}

TEST(Cgi, GivesArgumentsByName) {
    web_cgi_register("say.cgi", say);
    const cgi_row* row = web_cgi_find("zq_say.cgi");
    ASSERT_NE(row, nullptr);
    EXPECT_EQ(web_cgi_find("Say.cgi"), nullptr);
    web_answer unused(-1, {});
    const struct {
        std::vector<std::string_view> pieces;
        const char* expected;
    } cases[] = {
        {{}, "nobody?25//0"},
        {{"name=a%26b+c", "rate=99", "cameras=8000000000000005"}, "a&b c!50/1,3,64/3"},
        {{"name=first", "other=1", "n%61me=", "rate=-7x"}, "!1//4"},
        {{"rate=99999999999999999999"}, "nobody?1//1"},
        {{"name=stdio.h%00.c"}, "stdio.h!25//1"},
    };
    for (const auto& [pieces, expected] : cases) {
        EXPECT_EQ(row->function(unused, web_values(row->asked, pieces)), 200);
        EXPECT_EQ(said, expected);
    }
}

TEST(Cgi, AWrongRegistrationEndsTheStart) {
    static constexpr web_argument twice[] = {{"a"}, {"b"}, {"a"}};
    int (*bad)(web_answer&, const web_query<twice>&) = [](web_answer&, const web_query<twice>&) {
        return 200;
    };
    EXPECT_EXIT(
        {
            web_cgi_register("nothing.cgi", nothing);
            web_cgi_register("nothing.cgi", nothing);
        },
        testing::ExitedWithCode(2), "nothing.cgi.* is registered twice");
    EXPECT_EXIT(web_cgi_register("bad.cgi", bad), testing::ExitedWithCode(2), "bad.cgi.* argument");
}

TEST(Cgi, AnswersWithOneHead) {
    const web_client client;
    const std::string start = "HTTP/1.0 200 Document follows\r\nServer: KWV-Web\r\nContent-type: ";
    EXPECT_EQ(sent(client, false, [](web_answer& to) { return to.text("abc"); }),
              start + "text/plain; charset=utf-8\r\nContent-length: 000003\r\n\r\nabc");
    EXPECT_EQ(sent(client, false, [](web_answer&) { return 200; }),
              start + "text/plain; charset=utf-8\r\nContent-length: 000004\r\n\r\nOK\r\n");
    const auto film = [&](std::string_view name) {
        return sent(client, false, [=](web_answer& to) {
            to.begin({"video/mp4", -1, 200, name});
            to.write("1");
            to.write("2");
            return 200;
        });
    };
    const std::string saved = start + "video/mp4\r\nContent-disposition: attachment; filename=";
    EXPECT_EQ(film("a\"\r\nX: b.mp4"), saved + "\"a___X_ b.mp4\"\r\n\r\n12");
    EXPECT_EQ(film(" ..\\A/B? 5%.mp4"),
              saved + "\"_._A_B_ 5%.mp4\"; filename*=UTF-8''_._A_B_%205%25.mp4\r\n\r\n12");
    EXPECT_EQ(film("T\u00FCr.mp4"), saved + "\"T\u00FCr.mp4\"; filename*=UTF-8''T%C3%BCr.mp4\r\n\r\n12");
    EXPECT_EQ(film("T\xFCr.mp4"), saved + "\"T\xFCr.mp4\"\r\n\r\n12");
    EXPECT_TRUE(sent(client, false, [](web_answer&) { return 403; }).starts_with("HTTP/1.0 403 "));
    EXPECT_EQ(sent(client, true, [](web_answer& to) { return to.html("<b>"); }), "<b>");
    EXPECT_EQ(sent(client, true, [](web_answer&) { return 403; }), "");
}

} // namespace
