#include "websrv/webrealm.h"

#include "board/sockets.h"
#include "websrv/guessing.h"
#include "websrv/nonce.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

TEST(WebRealm, MatchesPatterns) {
    const struct {
        const char* pattern;
        const char* text;
        std::optional<size_t> count; // literal characters; none: no match
    } cases[] = {
        {"live", "pics/live1.jpg", 4},
        {"pics/*", "pics/live1.jpg", 5},
        {"pics/live*", "pics/live1.jpg", 9},
        {"*.jpg", "pics/live1.jpg", 4},
        {"*.jpg", "live.jpg.txt", {}},
        {"live*", "pics/live1.jpg", {}},
        {"p*s/*1.jpg", "pics/live1.jpg", 8},
        {"live?.jpg", "live1.jpg", 8},
        {"live?.jpg", "live.jpg", {}},
        {"variable.cgi\\?variable=x*", "variable.cgi?variable=xy", 23},
        {"variable.cgi\\?*", "variable.cgixvariable", {}},
        {"*", "", 0},
        {"a*a", "a", {}},
    };
    for (const auto& row : cases) {
        size_t count = 0;
        const bool matched = web_pattern_match(row.pattern, row.text, count);
        EXPECT_EQ(matched, row.count.has_value()) << row.pattern << " in " << row.text;
        if (matched && row.count) {
            EXPECT_EQ(count, *row.count) << row.pattern << " in " << row.text;
        }
    }
}

TEST(WebRealm, TheQueryChoosesNoRealm) {
    size_t count = 0;
    const std::string_view request = "useradmin.cgi?x=pics/live.jpg";
    for (const char* pattern : {"pics", "*.jpg", "*pics/*"}) {
        EXPECT_FALSE(web_pattern_match(pattern, request, count, request.find('?'))) << pattern;
    }
    EXPECT_TRUE(web_pattern_match("useradmin.cgi\\?x=*", request, count, request.find('?')));
}

constexpr const char* REALMS = R"(
[Plans]
object=plans/*
[Secret]
object=plans/secret*
[Later]
object=plans/*
[Functions]
object=cgi
[Pictures]
object=/qnc/display_pic.cgi
object=*.jpg
live_cams=1-4
[Service]
object=service/*
[Service at home]
object=serv*
[Nobody]
object=service/key*
[Everybody]
object=plans/public/*
)";

void add_realm(const char* name, int auth_type, int connection_type) {
    user_realm& realm = get_user_realm(name);
    realm.auth_type = auth_type;
    realm.connection_type = connection_type;
    realm.users = {{"ann", "", "", ALL_CAMERAS, ALL_CAMERAS}};
}

TEST(WebRealm, TheMostSpecificRealmGuardsAnObject) {
    for (const char* name : {"Web", "Plans", "Secret", "Later", "Functions", "Pictures", "Service at home"}) {
        add_realm(name, AUTH_DIGEST, CONNECT_BOTH);
    }
    add_realm("Service", AUTH_DIGEST, CONNECT_LOCAL);
    add_realm("Nobody", AUTH_FORBIDDEN, CONNECT_BOTH);
    add_realm("Everybody", AUTH_OPEN, CONNECT_BOTH);
    web_realm_set(read_sections(REALMS));
    constexpr uint32_t here = 0x7F000001;
    constexpr uint32_t there = 0x0A000007;
    const struct {
        const char* path;
        bool is_function;
        uint32_t peer;
        const char* realm; // empty: open to everybody
        auth_result result;
    } cases[] = {
        {"index.html", false, there, "", auth_result::accepted},
        {"plans/a.txt", false, there, "Plans", auth_result::unauthorised}, // the earlier one of two
        {"Plans/Secret1.txt", false, there, "Secret", auth_result::unauthorised},
        {"plans/public/a.txt", false, there, "Everybody", auth_result::accepted},
        {"plans/a.jpg", false, there, "Plans", auth_result::unauthorised},
        {"a.jpg", false, there, "Pictures", auth_result::unauthorised},
        {"variable.cgi", true, there, "Functions", auth_result::unauthorised},
        {"display_pic.cgi", true, there, "Functions", auth_result::unauthorised}, // both match all of it
        {"variable.cgi?x=plans/secret", true, there, "Functions", auth_result::unauthorised},
        {"service/a", false, here, "Service", auth_result::unauthorised},
        {"service/a", false, there, "Service at home",
         auth_result::unauthorised}, // the other is for here only
        {"service/key1", false, here, "Nobody", auth_result::forbidden},
    };
    for (const auto& row : cases) {
        const std::string_view whole = row.path;
        const realm_answer answer = web_realm_best({whole.substr(0, whole.find('?')), whole, row.is_function},
                                                   {row.peer, "GET", "/"});
        EXPECT_EQ(answer.realm ? answer.realm->name : "", row.realm) << row.path;
        EXPECT_EQ(answer.auth.result, row.result) << row.path;
    }
}

TEST(WebRealm, ALostFileOpensNothing) {
    add_realm("Web", AUTH_DIGEST, CONNECT_BOTH);
    for (const char* text : {"", "\n\n", "damaged", "[Web]\n"}) {
        web_realm_set(read_sections(text));
        EXPECT_EQ(web_realm_best({"index.html", "index.html", false}, {1, "GET", "/"}).auth.result,
                  auth_result::unauthorised)
            << text;
    }
}

TEST(WebRealm, CutsCamerasDownToTheAllowedOnes) {
    const struct {
        const char* query;
        camera_use use;
        uint64_t allowed;
        const char* result; // null: refused
    } cases[] = {
        {"cam=3&cam=5", camera_use::live, 0xF, "seq=0000000000000004&cam=0"},
        {"res=hi&SEQ=ff00000001&x=1", camera_use::live, 0xF000000001,
         "res=hi&x=1&seq=000000f000000001&cam=0"},
        {"fields=1", camera_use::live, 1, "fields=1&seq=0000000000000001&cam=0"},
        {"fields=1", camera_use::live, 2, nullptr},
        {"c%61m=3", camera_use::live, 4, "seq=0000000000000004&cam=0"},
        {"", camera_use::replay, 6, "seq=0000000000000006&cam=0"},
        {"cam=3", camera_use::live, ALL_CAMERAS, "cam=3"},
        {"cam=3", camera_use::none, 0, "cam=3"},
    };
    for (const auto& row : cases) {
        std::string query = row.query;
        EXPECT_EQ(web_realm_limit_cams(query, row.use, row.allowed) != 0, row.result != nullptr) << row.query;
        if (row.result) {
            EXPECT_EQ(query, row.result);
        }
    }
}

TEST(Nonce, StrangersLogNobodyOut) {
    const std::string used = nonce_issue(1);
    EXPECT_EQ(nonce_check(used, 2), nonce_state::wrong);
    EXPECT_EQ(nonce_check(used, 1), nonce_state::good);
    const std::string unused = nonce_issue(1);
    for (int stranger = 0; stranger < 10000; ++stranger) {
        nonce_issue(3);
    }
    EXPECT_EQ(nonce_check(used, 1), nonce_state::good);
    EXPECT_EQ(nonce_check(unused, 1), nonce_state::stale);
    EXPECT_EQ(nonce_check("nonsense", 1), nonce_state::wrong);
}

// Whoever sends datagrams may forge their sender.
TEST(Guesses, OfDatagramsLockNobodyOut) {
    for (int guess = 0; guess < 100; ++guess) {
        guess_was_wrong(1, guess_way::datagram);
    }
    EXPECT_FALSE(guess_was_right(1, "", guess_way::datagram));
    EXPECT_TRUE(guess_was_right(1, "owner"));
    for (int guess = 0; guess < 100; ++guess) {
        guess_was_wrong(1);
    }
    EXPECT_FALSE(guess_was_right(1, "other"));
}

TEST(Guesses, HideTheRightPasswordAlsoFromFtp) {
    user_realm& realm = get_user_realm("FTP");
    realm.users = {{"ann"}, {"bob"}};
    for (user_account& user : realm.users) {
        set_password(realm, user, "secret");
    }
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint here;
    host_socket_local(listener, here);
    const int client = host_socket_connect(here, 1000);
    std::string accepting;
    EXPECT_TRUE(validate_user(login_kind::ftp, "ann", "secret", client, accepting));
    for (int guess = 0; guess < 100; ++guess) {
        guess_was_wrong(here.address);
    }
    EXPECT_FALSE(validate_user(login_kind::ftp, "bob", "secret", client, accepting));
    EXPECT_TRUE(validate_user(login_kind::ftp, "ann", "secret", client, accepting)); // who is known there
}

TEST(Nonce, ManyLogInsLeaveTimeForOthers) {
    for (int login = 0; login < 10000; ++login) {
        ASSERT_EQ(nonce_check(nonce_issue(3), 3), nonce_state::good);
    }
    const std::string first = nonce_issue(1);
    const std::string second = nonce_issue(2);
    EXPECT_EQ(nonce_check(first, 1), nonce_state::good);
    EXPECT_EQ(nonce_check(second, 2), nonce_state::good);
}

} // namespace
