#include "websrv/webrealm.h"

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

} // namespace
