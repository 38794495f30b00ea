#include "websrv/origin.h"

#include "board/sockets.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* BROWSER = "Mozilla/5.0";

struct headers {
    std::string host = "unit.lan";
    std::string agent = BROWSER;
    std::string site{}, origin{}, referer{};
    std::string accept = "*/*";
};

http_request request_with(const headers& sent) {
    http_request request;
    request.host = sent.host;
    request.user_agent = sent.agent;
    request.fetch_site = sent.site;
    request.origin = sent.origin;
    request.referer = sent.referer;
    request.accept = sent.accept;
    return request;
}

TEST(Origin, OnlyTheUnitsOwnPagesUseTheRightsOfABrowser) {
    const struct {
        headers sent;
        bool reads, changes; // are allowed
    } cases[] = {
        {{.agent = "curl/7.88"}, true, true},
        {{.agent = ""}, true, true}, // another unit
        {{.agent = "curl/7.88", .origin = "http://elsewhere.example"}, false, false},
        {{}, false, false},                         // an address given by another page that hides itself
        {{.accept = "text/html,*/*"}, true, false}, // or typed by somebody
        {{.referer = "http://unit.lan/settings.html"}, true, true},
        {{.referer = "http://UNIT.lan"}, true, true},
        {{.referer = "http://unit.lan.example/"}, false, false},
        {{.referer = "http://unit.lan:8081/"}, false, false},
        {{.referer = "http://elsewhere.example/unit.lan/"}, false, false},
        {{.origin = "http://unit.lan"}, true, true},
        {{.origin = "null"}, false, false},
        {{.origin = "https://elsewhere.example", .referer = "http://unit.lan/"}, false, false},
        {{.site = "same-origin"}, true, true},
        {{.site = "none"}, true, false}, // typed, or a link in a mail
        {{.site = "same-site", .accept = "text/html"}, false, false},
        {{.site = "cross-site", .referer = "http://unit.lan/"}, false, false},
    };
    for (const auto& row : cases) {
        const http_request request = request_with(row.sent);
        const std::string shown =
            row.sent.agent + "|" + row.sent.site + "|" + row.sent.origin + "|" + row.sent.referer;
        EXPECT_EQ(foreign_request(request, cgi_effect::shows), nullptr) << shown;
        EXPECT_EQ(foreign_request(request, cgi_effect::reads) == nullptr, row.reads) << shown;
        EXPECT_EQ(foreign_request(request, cgi_effect::changes) == nullptr, row.changes) << shown;
    }
}

TEST(Origin, KnowsTheUnitsOwnNames) {
    const std::string own = host_name().substr(0, host_name().find('.'));
    const struct {
        std::string host;
        bool allowed;
    } cases[] = {
        {"", true},
        {"127.0.0.1:8080", true},
        {"10.0.0.7", true},
        {"[::1]:8080", true},
        {"localhost:8080", true},
        {own, true},
        {own + ".local:8080", true},
        {own + ".elsewhere.example", false},
        {"elsewhere.example", false},
        {"10.0.0.7.elsewhere.example", false},
        {"localhost.elsewhere.example", false},
    };
    for (const auto& [host, allowed] : cases) {
        EXPECT_EQ(asked_by_own_name(request_with({.host = host})), allowed) << host;
    }
}

} // namespace
