#include "hub/sysvar.h"
#include "hub/sysvarlist.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

std::string value_of(const char* name) {
    std::string value;
    find_sysvar_value(name, value);
    return value;
}

std::string whole(const char* name, sv_style style) {
    std::string value;
    sysvar_append_value(*find_sysvar(name), style, value);
    return value;
}

sv_array<int32_t, 16> cams;
std::atomic<uint32_t> mask = 5;
std::atomic<uint8_t> level = 7;
std::atomic<uint32_t> address = 0;
std::atomic<uint32_t> gateway = 0;
std::atomic<int32_t> fixed = 3;
sv_text<8> site;
sv_text<40, 3> titles;
sv_text<4> key;
sv_text<30> secret("hush");

std::vector<int> cam_calls;

struct variables : testing::Test {
    static void SetUpTestSuite() {
        create_sysvar("t_cams", cams, 0, SV_IMAGE, [](int index) { cam_calls.push_back(index); });
        create_sysvar("t_mask", mask, 0, SV_IMAGE);
        create_sysvar("t_level", level, 0, SV_IMAGE);
        create_sysvar_ip("t_address", address, SV_IP_NUMBER, 0, SV_NETWORK);
        create_sysvar_ip("t_gateway", gateway, SV_IP_TEXT, 0, SV_NETWORK);
        create_sysvar("t_fixed", fixed, SV_READ_ONLY, SV_SYSTEM);
        create_sysvar("t_site", site, 0, SV_SYSTEM);
        create_sysvar("t_titles", titles, 0, SV_TEXT);
        create_sysvar_hex("t_key", key, 0, SV_SYSTEM);
        create_sysvar("t_secret", secret, SV_NO_ECHO, SV_SYSTEM);
    }
};

TEST_F(variables, take_and_give_text) {
    struct {
        const char* name;
        const char* text;
        int result;
        const char* read;
        const char* value;
    } const cases[] = {
        {"T_Mask", "17", 0, "t_mask", "17"},
        {"t_mask", "-1", 0, "t_mask", "4294967295"},
        {"t_mask", "none", -1, "t_mask", "4294967295"},
        {"t_mask", "4294967296", -1, "t_mask", "4294967295"},
        {"t_mask", "", 0, "t_mask", "4294967295"},
        {"t_level", "300", -1, "t_level", "7"},
        {"t_fixed", "4", -1, "t_fixed", "3"},
        {"t_address", "3232235521", 0, "t_address", "3232235521"},
        {"t_gateway", "\"10.0.0.1\"", 0, "t_gateway", "10.0.0.1"},
        {"t_gateway", "10.0.0.256", -1, "t_gateway", "10.0.0.1"},
        {"t_gateway", "10.0.0", -1, "t_gateway", "10.0.0.1"},
        {"t_site", "front gate", 0, "t_site", "front g"},
        {"t_site", "abcde\xc3\xa4\xc3\xa4", 0, "t_site", "abcde\xc3\xa4"},
        {"t_key", "0aFF2", 0, "t_key", "0AFF0000"},
        {"t_cams[3", "9", 0, "t_cams[3x", "9"},
        {"t_cams[]", "8", 0, "t_cams", "8"},
        {"t_cams[16]", "1", -1, "t_cams[15]", "0"},
        {"t_cams[4294967290]", "1", -1, "t_cams[16]", "undefined"},
        {"t_cams[-1]", "1", -1, "t_cams[-6]", "undefined"},
        {"t_cam", "1", -1, "t_cam", "undefined"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(set_sysvar(row.name, row.text), row.result) << row.name << " = " << row.text;
        EXPECT_EQ(value_of(row.read), row.value) << row.name << " = " << row.text;
    }
}

TEST_F(variables, take_lists_from_an_index_on) {
    for (auto& cam : cams) {
        cam = 0;
    }
    cam_calls.clear();
    EXPECT_EQ(set_sysvar("t_cams", "1,,3"), 0);
    EXPECT_EQ(set_sysvar("t_cams[14]", "7,8,9"), 0);
    EXPECT_EQ(whole("t_cams", sv_style::plain), "1,0,3,0,0,0,0,0,0,0,0,0,0,0,7,8");
    EXPECT_EQ(cam_calls, (std::vector<int>{0, 2, 14, 15}));
}

TEST_F(variables, keep_quotes_inside_titles) {
    const std::string text = R"("the "old" gate","a,b","<c>")";
    EXPECT_EQ(set_sysvar("t_titles", text.c_str()), 0);
    EXPECT_EQ(titles.get(0), "the \"old\" gate");
    EXPECT_EQ(titles.get(1), "a,b");
    EXPECT_EQ(whole("t_titles", sv_style::plain), text);
    EXPECT_EQ(whole("t_titles", sv_style::javascript), R"("the \x22old\x22 gate","a,b","\x3Cc>")");
    EXPECT_EQ(set_sysvar("t_titles[2]", "100%+\r\nx=1"), 0);
    EXPECT_EQ(whole("t_titles", sv_style::form), R"("the "old" gate","a,b","100%25%2B%0D%0Ax=1")");
}

TEST_F(variables, hide_what_is_never_shown) {
    std::string shown;
    EXPECT_EQ(echo_ssi_var("t_secret", shown), 0);
    EXPECT_EQ(shown.find_first_not_of('*'), std::string::npos);
    EXPECT_EQ(value_of("t_secret"), "hush"); // scripts and modules need it
}

TEST_F(variables, lose_no_change_while_changes_are_taken) {
    constexpr int32_t last = 100000;
    static std::atomic<int32_t> counter = 0;
    sysvar* variable = create_sysvar("z_counter", counter, 0, SV_SYSTEM);
    std::thread setter([&] {
        for (int32_t value = 1; value <= last; ++value) {
            counter = value;
            sysvar_changed(variable);
        }
    });
    int32_t seen = 0;
    while (seen != last) { // a lost change would wait for ever
        for (sysvar* changed : sysvar_take_changes()) {
            if (changed == variable) {
                seen = counter;
            }
        }
    }
    setter.join();
}

TEST_F(variables, stand_in_name_order_once) {
    static std::atomic<int32_t> again = 1;
    create_sysvar("T_MASK", again, 0, SV_SYSTEM);
    std::vector<std::string> names;
    for (const sysvar* variable : sysvar_list()) {
        names.push_back(variable->name);
    }
    EXPECT_EQ(std::vector<std::string>(names.begin(), names.begin() + 5),
              (std::vector<std::string>{"t_address", "t_cams", "t_fixed", "t_gateway", "t_key"}));
    EXPECT_NE(find_sysvar("t_mask")->storage, &again);
}

} // namespace
