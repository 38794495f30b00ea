#include "fs/paths.h"

#include "base/errors.h"

#include <gtest/gtest.h>

namespace {

std::string canonical(const std::string& path) {
    std::string result;
    int error = fs_canonical_path(path.c_str(), result);
    return error ? "error " + std::to_string(error) : result;
}

std::string times(int count, const char* text) {
    std::string result;
    while (count-- > 0) {
        result += text;
    }
    return result;
}

TEST(paths, have_one_canonical_form) {
    const std::pair<std::string, std::string> cases[] = {
        {R"(C:\data\x.txt)", "/C/data/x.txt"},
        {"C:x", "/C/x"},
        {"/C:/x", "/C/x"},
        {":x", "error 22"},
        {"/:", "error 22"},
        {"/a/./b/../c", "/a/c"},
        {"/../x", "/../x"},
        {"/../../x", "/../../x"},
        {"a//b/", "/a/b"},
        {times(40, "/a") + times(40, "/.."), "/"},
        {"/hdd0/etc. ./.../x.ini.", "/hdd0/etc/x.ini"},
        {"/a\tb", "error 22"},
        {"/" + times(253, "x"), "/" + times(253, "x")},
        {"/" + times(254, "x"), "error 60"},
    };
    for (auto& [path, expected] : cases) {
        EXPECT_EQ(canonical(path), expected) << path;
    }
}

TEST(paths, begin_with_logical_names) {
    ASSERT_EQ(fs_set_logname("/appdrive", "/mdd0"), 0);
    ASSERT_EQ(fs_set_logname("/appdrive/web", "/hdd0/pages"), 0);
    EXPECT_EQ(canonical("/AppDrive/etc/x.ini"), "/mdd0/etc/x.ini");
    EXPECT_EQ(canonical("/appdrive/web/index.htm"), "/hdd0/pages/index.htm");
    EXPECT_EQ(canonical("/appdrives/x"), "/appdrives/x");
    EXPECT_EQ(canonical("/appdrive/../hdd0/x"), "/hdd0/x");
    for (const char* hidden : {"/x/../appdrive/a", "/./appdrive/a", "/appdrive./a", "/x/../appdrive:/a"}) {
        EXPECT_EQ(canonical(hidden), "/mdd0/a") << hidden;
    }
    EXPECT_EQ(fs_set_logname("/appdrive/web", nullptr), 0);
    EXPECT_EQ(fs_set_logname("/appdrive/web", nullptr), sys::enoent);
    EXPECT_EQ(fs_set_logname("appdrive", "/x"), sys::einval);
    for (int i = 1; i < 256; ++i) {
        ASSERT_EQ(fs_set_logname(("/n" + std::to_string(i)).c_str(), "/x"), 0);
    }
    EXPECT_NE(fs_set_logname("/one_more", "/x"), 0);
    EXPECT_EQ(fs_set_logname("/appdrive", "/hdd0"), 0) << "replacing needs no room";
}

TEST(paths, reach_data_through_the_update_file_system) {
    EXPECT_EQ(fs_data_path("/SAFE_UPD/hdd0/etc"), "/hdd0/etc");
    EXPECT_EQ(fs_data_path("/safe_upd/SAFE_UPD/hdd0"), "/hdd0");
    EXPECT_EQ(fs_data_path("/hdd0/SAFE_UPD/x"), "/hdd0/SAFE_UPD/x");
    ASSERT_EQ(fs_set_logname("/appdrive", "/hdd0"), 0);
    EXPECT_EQ(fs_data_path("/SAFE_UPD/appdrive/etc"), "/hdd0/etc");
}

TEST(paths, match_patterns) {
    struct {
        const char *pattern, *name;
        bool match;
    } cases[] = {
        {"*", "anything.txt", true},
        {"*.ini", "VIDCFG.INI", true},
        {"a*b*c", "a12b34c", true},
        {"a*b*c", "a12b34", false},
        {"?.txt", "a.txt", true},
        {"a?txt", "a.txt", false},
        {"readme", "README;1", true},
        {"abc", "ab", false},
        {"ab**", "ab", true},
        {"*.txt", "report.txt.bak", false},
        {"", "", true},
    };
    for (auto& c : cases) {
        EXPECT_EQ(fs_wildcard_match(c.pattern, c.name), c.match) << c.pattern << " " << c.name;
    }
}

} // namespace
