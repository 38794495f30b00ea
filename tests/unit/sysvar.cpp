#include "hub/sysvar.h"
#include "../patience.h"
#include "board/process.h"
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

std::atomic<int32_t> timeout;
std::atomic<uint8_t> share;
sv_array<int32_t, 3> speeds;
std::atomic<uint32_t> port_kind;
std::atomic<int16_t> shown;
sv_text<8> standard;
sv_mask relays;

struct variables : testing::Test {
    static void SetUpTestSuite() {
        create_sysvars<SV_IMAGE>({
            {"t_cams", cams, [](int index) { cam_calls.push_back(index); }},
            {"t_mask", mask},
            {"t_level", level},
        });
        create_sysvars<SV_SYSTEM>({
            {"t_address", sv_ip_number(address)},
            {"t_gateway", sv_ip_text(gateway)},
            {"t_fixed", fixed, SV_READ_ONLY},
            {"t_site", site},
            {"t_titles", titles},
            {"t_key", sv_hex(key)},
            {"t_secret", secret, SV_NO_ECHO},
            {"t_relays", relays, mask64(3, 0)},
        });
        create_sysvars<SV_SERIAL>({
            {"u_timeout", timeout, 300, sv_within(10, 3600)},
            {"u_share", share, 50, sv_within(5, 100).cut()},
            {"u_speeds", speeds, 9600, sv_one_of({9600, 19200, 115200})},
            {"u_port_kind", port_kind, sv_within(0, 14).otherwise(0)},
            {"u_shown", shown, 1, sv_on_off, SV_NO_STORE},
            {"u_standard", standard, "PAL", sv_one_of_texts({"PAL", "NTSC"})},
        });
    }
};

TEST_F(variables, keep_to_their_limits) {
    struct {
        const char* name;
        const char* text;
        int result;
        const char* value;
    } const cases[] = {
        {"u_timeout", "9", -1, "300"},
        {"u_timeout", "-5", -1, "300"},
        {"u_timeout", "3600", 0, "3600"},
        {"u_share", "1000", 0, "100"}, // more than its storage holds
        {"u_share", "-1", 0, "5"},
        {"u_speeds", "7", -1, "9600,9600,9600"},
        {"u_speeds", "19200,7,115200", -1, "19200,9600,115200"},
        {"u_port_kind", "15", 0, "0"},
        {"u_port_kind", "14", 0, "14"},
        {"u_port_kind", "-1", 0, "0"},
        {"u_port_kind", "x", -1, "0"},
        {"u_shown", "2", -1, "1"},
        {"u_standard", "SECAM", -1, "PAL"},
        {"u_standard", "ntsc", 0, "ntsc"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(set_sysvar(row.name, row.text), row.result) << row.name << " = " << row.text;
        EXPECT_EQ(whole(row.name, sv_style::plain), row.value) << row.name << " = " << row.text;
    }
}

TEST_F(variables, hold_masks_as_two_words) {
    EXPECT_EQ(whole("t_relays", sv_style::plain), "3,0");
    relays.add(33);
    relays.remove(1);
    EXPECT_EQ(whole("t_relays", sv_style::plain), "2,1");
    EXPECT_EQ(set_sysvar("t_relays", "-1,2147483648"), 0);
    EXPECT_TRUE(relays.has(64));
    EXPECT_EQ(relays.get().count(), 33);
}

TEST_F(variables, wait_on_a_task_of_their_group) {
    static std::atomic<int32_t> network = 0;
    static std::atomic<int32_t> disk = 0;
    static std::atomic<bool> connected = false;
    static std::mutex seen_lock;
    static std::vector<std::string> seen;
    static const auto note = [](const std::string& what) {
        std::lock_guard guard(seen_lock);
        seen.push_back(what);
    };
    create_sysvars<SV_NETWORK>({
        {"v_network", network, SV_MAY_WAIT,
         [] {
             EXPECT_TRUE(becomes_true([] { return connected.load(); }));
             note("network " + std::to_string(network));
         }},
        {"v_dial", sv_action([](std::string_view number) { note("dial " + std::string(number)); }),
         SV_MAY_WAIT},
    });
    create_sysvar(SV_DISK, {"v_disk", disk, SV_MAY_WAIT, [] { note("disk"); }});

    EXPECT_EQ(set_sysvar("v_network", "1"), 0);
    EXPECT_EQ(set_sysvar("v_dial", "112"), 0);
    EXPECT_EQ(set_sysvar("v_dial", "113"), 0);
    EXPECT_EQ(set_sysvar("v_disk", "1"), 0);
    const auto calls = [] {
        std::lock_guard guard(seen_lock);
        return seen;
    };
    EXPECT_TRUE(becomes_true([&] { return calls().size() == 1; }));
    EXPECT_EQ(set_sysvar("t_mask", "8"), 0);
    connected = true;
    EXPECT_TRUE(becomes_true([&] { return calls().size() == 4; }));
    EXPECT_EQ(calls(), (std::vector<std::string>{"disk", "network 1", "dial 112", "dial 113"}));
}

TEST_F(variables, end_the_start_when_they_cannot_be) {
    static std::atomic<int32_t> number = 0;
    const auto ends = testing::ExitedWithCode(END_ERROR);
    EXPECT_EXIT(create_sysvar(SV_SYSTEM, {"T_Mask", number}), ends, "two variables called T_Mask");
    EXPECT_EXIT(create_sysvar(SV_SYSTEM, {"a_name_of_more_than_29_letters", number}), ends,
                "can't be called");
    EXPECT_EXIT(create_sysvar(SV_SYSTEM, {"t_new", number, 5, sv_on_off}), ends, "outside its limits");
}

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
        {"t_mask", "0x10", -1, "t_mask", "4294967295"},
        {"t_mask", "4294967296", -1, "t_mask", "4294967295"},
        {"t_mask", " ", 0, "t_mask", "4294967295"},
        {"t_level", "300", -1, "t_level", "7"},
        {"t_fixed", "4", -1, "t_fixed", "3"},
        {"t_address", "3232235521", 0, "t_address", "3232235521"},
        {"t_address", "192.0.2.50", 0, "t_address", "3221226034"},
        {"t_address", "192.0.2", -1, "t_address", "3221226034"},
        {"t_address", "5x", -1, "t_address", "3221226034"},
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

TEST_F(variables, take_whole_texts_from_pages) {
    static std::string name = "gate"; // as the boot record cuts its texts
    create_sysvar(SV_SYSTEM,
                  {"t_name", sv_get_text([] { return name; },
                                         [](std::string_view text) { name = text.substr(0, 6); })});
    struct {
        const char* variable;
        const char* text;
        int result;
        const char* value;
    } const cases[] = {
        {"t_site", "harbour", 0, "harbour"},
        {"t_site", "harbours", -1, "harbour"},
        {"t_site", "", 0, ""},
        {"t_site", "abcd\xc3\xa4\xc3\xa4", -1, ""},
        {"t_name", "harbou", 0, "harbou"},
        {"t_name", "harbours", -1, "harbou"},
        {"t_titles", R"("north","a title of more than 39 letters that is cut","south")", -1,
         R"("north","","south")"},
    };
    titles.set("", 1);
    for (const auto& row : cases) {
        EXPECT_EQ(set_sysvar_whole(row.variable, row.text), row.result) << row.variable << " = " << row.text;
        EXPECT_EQ(whole(row.variable, sv_style::plain), row.value) << row.variable << " = " << row.text;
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
    EXPECT_EQ(whole("t_titles", sv_style::form), R"("the %22old%22 gate","a,b","100%25%2B%0D%0Ax=1")");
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
    sysvar* variable = create_sysvar(SV_SYSTEM, {"z_counter", counter});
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

TEST_F(variables, stand_in_name_order) {
    std::vector<std::string> names;
    for (const sysvar* variable : sysvar_list()) {
        names.push_back(variable->name);
    }
    EXPECT_EQ(std::vector<std::string>(names.begin(), names.begin() + 5),
              (std::vector<std::string>{"t_address", "t_cams", "t_fixed", "t_gateway", "t_key"}));
}

} // namespace
