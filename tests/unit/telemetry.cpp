#include "telemetry/manager.h"

#include "alarms/alarmoutputs.h"
#include "base/files.h"
#include "base/text.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "netcams/cameracontrol.h"
#include "serial_peer.h"
#include "telemetry/pipe.h"
#include "telemetry/protocols.h"
#include "telemetry/sender.h"

#include <gtest/gtest.h>

#include <functional>

using namespace std::chrono_literals;

namespace {

constexpr int PORT = 3;
constexpr int GUARD = tlm_client(1), OTHER_GUARD = tlm_client(2), KEYBOARD = 4;
constexpr camera_number FIRST(1), SECOND(2);

std::string from_hex(std::string_view text) {
    std::string bytes;
    for (size_t at = 0; at + 1 < text.size(); at += 3) {
        bytes += char(std::stoi(std::string(text.substr(at, 2)), nullptr, 16));
    }
    return bytes;
}

std::string to_hex(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        text += (text.empty() ? "" : " ") + hex_format(uint8_t(byte), 2);
    }
    return text;
}

// What cameras at a serial line hear
class Line {
  public:
    Line() : peer(PORT) {}

    // Reads up to the end of these bytes.
    testing::AssertionResult hears(std::string_view bytes) {
        const bool heard = becomes_true([&] {
            unread += peer.read(10);
            return unread.find(bytes) != unread.npos;
        });
        if (!heard) {
            return testing::AssertionFailure() << "not " << to_hex(bytes) << " in " << to_hex(unread);
        }
        before = unread.substr(0, unread.find(bytes));
        unread.erase(0, before.size() + bytes.size());
        return testing::AssertionSuccess();
    }
    testing::AssertionResult hears_bytes(std::string_view hex) { return hears(from_hex(hex)); }

    // Nothing else comes before these.
    testing::AssertionResult hears_next(std::string_view hex) {
        const testing::AssertionResult heard = hears_bytes(hex);
        return !heard || before.empty() ? heard : testing::AssertionFailure() << "first " << to_hex(before);
    }

    std::string before;

  private:
    serial_peer peer;
    std::string unread;
};

class Telemetry : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        start_serial_lines();
        ASSERT_EQ(ser_set_store_port(PORT, nullptr, SERIAL_TELEMETRY), 0);
        telemetry_manager_init();
        telemetry_manager_start();
        ASSERT_TRUE(tlm_open_port(PORT));
        line = new Line;
    }
    static void TearDownTestSuite() {
        delete line;
        remove_data_folder();
    }

    static void speak(int protocol, std::initializer_list<camera_number> cameras = {FIRST}) {
        for (const int camera : {1, 2, 3}) {
            tlm_change_protocol(camera_number(camera), TLM_BY_SETTINGS, 0);
        }
        tlm_set_port(PORT, protocol);
        for (const camera_number camera : cameras) {
            EXPECT_EQ(tlm_change_protocol(camera, TLM_BY_SETTINGS, protocol), TLM_SUCCESS);
        }
        forget();
    }

    // All that was sent until now
    static void forget() {
        EXPECT_TRUE(tlm_port_write(PORT, "MARK"));
        EXPECT_TRUE(line->hears("MARK"));
    }

    static void set_speeds(camera_number camera, int pan, int tilt, int zoom) {
        tlm_speed_control(camera, GUARD, TLM_PAN_SPEED, pan);
        tlm_speed_control(camera, GUARD, TLM_TILT_SPEED, tilt);
        tlm_speed_control(camera, GUARD, TLM_ZOOM_SPEED, zoom);
    }

    static inline Line* line;
};

struct protocol_row {
    int protocol;
    int camera;
    std::function<void(camera_number camera)> act;
    const char* heard;
};

std::function<void(camera_number)> moves(uint32_t mask, uint32_t then = 0) {
    return [=](camera_number camera) {
        EXPECT_EQ(motion_control(camera, GUARD, mask), TLM_SUCCESS);
        if (then != 0) {
            EXPECT_EQ(motion_control(camera, GUARD, then), TLM_SUCCESS);
        }
    };
}

std::function<void(camera_number)> uses_preset(int action, int preset) {
    return [=](camera_number camera) { EXPECT_EQ(tlm_preset(camera, GUARD, preset, action), TLM_SUCCESS); };
}

} // namespace

TEST_F(Telemetry, every_protocol_has_its_own_words) {
    const protocol_row rows[] = {
        {16, 1, moves(TLM_PAN_LEFT), "A0 00 00 04 3F 00 AF 34"},
        {17, 1, moves(TLM_PAN_LEFT, TLM_STOP_PAN), "FF 01 00 04 3F 00 44 FF 01 00 00 00 00 01"},
        {17, 1, uses_preset(TLM_GO_TO, 5), "FF 01 00 07 00 05 0D"},
        {18, 1, moves(TLM_PAN_RIGHT), "87 00 00 05 00 78 01 05"},
        {27, 1, uses_preset(TLM_STORE, 200), "86 00 00 07 14 48 69"},
        {21, 1, moves(TLM_PAN_RIGHT, TLM_STOP_PAN), "01 C0 82 64 59 01 83 7C"},
        {26, 1, uses_preset(TLM_GO_TO, 5), "AA 02 01 81 05 00 00 87 03"},
        {26, 1, moves(TLM_PAN_RIGHT), "AA 02 01 02 00 FF 00 02 03"},
        {23, 1, uses_preset(TLM_GO_TO, 52), "41 20 01 40 04 02 00 34 1B 03 1B 00"},
        {10, 2, moves(TLM_PAN_RIGHT, TLM_STOP_PAN), "02 01 01 01 00 05 02 01 01 00 00 04"},
        {19, 1, uses_preset(TLM_GO_TO, 1), "A0 FE 01 03 19 01 FF FF E5"},
        {22, 1, moves(TLM_PAN_RIGHT), "00 00 FF 80 80 A0"},
        {22, 1, uses_preset(TLM_GO_TO, 5), "B0 00 50 05 00 E0"},
        {7, 3, uses_preset(TLM_GO_TO, 5), "B0 02 00 07 00 05 BF 0F"},
        {11, 1, moves(TLM_PAN_RIGHT), "B1 01 01 83 45 00 1F"},
        {25, 1, moves(TLM_PAN_RIGHT), "80 51 20 00 00 00 08 00 00 00"},
        {32, 1, moves(TLM_ZOOM_IN), "81 01 04 15 02 FF 81 01 04 07 27 FF"},
        // AD01;GC7:9022CF0 between STX and ETX, the zoom first
        {15, 1, moves(TLM_ZOOM_IN, TLM_PAN_RIGHT),
         "02 41 44 30 31 3B 47 43 37 3A 39 30 32 32 31 46 30 03 02 41 44 30 31 3B 47 43 37 3A 39 30 32 32 43 "
         "46 30 03"},
        {13, 1, uses_preset(TLM_STORE, 45),
         "5B 40 30 31 50 34 35 30 31 30 33 4E 59 4E 4E 5D"}, // [@01P450103NYNN]
        // 1#a0Ua1Da
        {29, 1, moves(TLM_TILT_DOWN), "31 23 61 30 55 61 31 44 61"},
    };
    for (const protocol_row& row : rows) {
        SCOPED_TRACE(tlm_protocols[size_t(row.protocol)].name);
        const camera_number camera(row.camera);
        speak(row.protocol, {camera});
        set_speeds(camera, 15, 0, 8);
        forget();
        row.act(camera);
        EXPECT_TRUE(line->hears_next(row.heard));
    }
}

TEST_F(Telemetry, a_camera_stands_still_once_it_is_known) {
    speak(17, {});
    EXPECT_EQ(tlm_change_protocol(FIRST, TLM_BY_SETTINGS, 17), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_next(
        "FF 01 00 00 00 00 01 FF 01 00 21 00 00 22 FF 01 00 07 00 60 68 FF 01 00 00 00 00 01"));
}

TEST_F(Telemetry, a_text_names_all_that_moves_with_its_speed) {
    const camera_number fifth(5);
    speak(13, {fifth});
    tlm_speed_control(fifth, GUARD, TLM_PAN_SPEED, 10);
    forget();
    motion_control(fifth, GUARD, TLM_PAN_RIGHT);
    motion_control(fifth, GUARD, TLM_TILT_UP);
    tlm_speed_control(fifth, GUARD, TLM_TILT_SPEED, 2);
    motion_control(fifth, GUARD, TLM_STOP_PAN);
    EXPECT_TRUE(line->hears("[@05TR35][@05TR35U][@05TR35U05][@05TU05]"));
    motion_control(fifth, GUARD, TLM_STOP_ALL);
    EXPECT_TRUE(line->hears("[@05*]"));
    tlm_patrol(fifth, GUARD, TLM_SWITCH_ON, 6);
    tlm_patrol(fifth, GUARD, TLM_SWITCH_OFF, 0);
    tlm_patrol(fifth, GUARD, TLM_SWITCH_ON, 8);
    tlm_preset(fifth, GUARD, 125, TLM_STORE);
    EXPECT_TRUE(line->hears("[@05XP0][@005X8][@05*][@005L134][@05P1250103NNNN]"));
    EXPECT_EQ(tlm_patrol(fifth, GUARD, TLM_SWITCH_ON, 9), TLM_BAD_PARAMETER);
    tlm_change_protocol(fifth, TLM_BY_SETTINGS, 0);
}

TEST_F(Telemetry, movements_are_said_again_until_they_end) {
    speak(17, {FIRST, SECOND});
    set_speeds(FIRST, 15, 0, 0);
    motion_control(FIRST, GUARD, TLM_PAN_LEFT);
    motion_control(SECOND, OTHER_GUARD, TLM_FOCUS_NEAR);
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(line->hears_bytes("FF 01 00 04 3F 00 44"));
        EXPECT_TRUE(line->hears_bytes("FF 02 01 00 00 00 03"));
        time_pass(500ms);
    }
    motion_control(FIRST, GUARD, TLM_STOP_PAN);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 00 00 00 01"));
    for (int i = 0; i < 3; ++i) { // the other one goes on, alone
        EXPECT_TRUE(line->hears_bytes("FF 02 01 00 00 00 03"));
        EXPECT_EQ(line->before.find("\xFF\x01"), std::string::npos);
        time_pass(500ms);
    }
}

TEST_F(Telemetry, the_wheel_turns_without_a_pause) {
    speak(12);
    set_speeds(FIRST, 15, 0, 0);
    motion_control(FIRST, GUARD, TLM_PAN_LEFT);
    std::string wheel = from_hex("00 91 1E 00");
    for (int i = 0; i < 9; ++i) {
        wheel += from_hex("00 80 00 00");
    }
    EXPECT_TRUE(line->hears(wheel + wheel + wheel));
    motion_control(FIRST, GUARD, TLM_STOP_PAN);
    EXPECT_TRUE(line->hears(from_hex("00 80 00 00") + wheel.substr(4)));
}

TEST_F(Telemetry, a_matrix_hears_the_monitor_once_and_the_movement_again_and_again) {
    speak(28);
    set_speeds(FIRST, 15, 4, 0);
    motion_control(FIRST, GUARD, TLM_PAN_LEFT);
    tlm_set_matrix_context(3);
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    EXPECT_TRUE(line->hears("3Ma1#aLa2UaLa2UaLa2Ua"));
    motion_control(FIRST, GUARD, TLM_STOP_TILT);
    EXPECT_TRUE(line->hears("1#aLaLa"));
}

TEST_F(Telemetry, a_slow_line_leaves_out_what_is_out_of_date) {
    speak(20);
    set_speeds(FIRST, 15, 15, 0);
    motion_control(FIRST, GUARD, TLM_PAN_LEFT | TLM_TILT_UP);
    EXPECT_TRUE(line->hears_bytes("FD 25 06 3F 1F 1F 1F"));
    for (int speed = 14; speed >= 5; --speed) {
        tlm_speed_control(FIRST, GUARD, TLM_PAN_SPEED, speed);
    }
    motion_control(FIRST, GUARD, TLM_PAN_RIGHT);
    motion_control(FIRST, GUARD, TLM_STOP_ALL);
    EXPECT_TRUE(line->hears_bytes("FD 25 00 00"));
    EXPECT_EQ(line->before.find("\x25\x05"), std::string::npos); // to the right
}

// Half a second for each message: who lets go sees the camera stop, and others use the line, too.
TEST_F(Telemetry, a_slow_line_never_falls_behind) {
    constexpr size_t FEW = 100; // bytes
    speak(20, {FIRST, SECOND});
    set_speeds(FIRST, 15, 15, 0);
    for (int i = 0; i < 10; ++i) {
        motion_control(FIRST, GUARD, int(TLM_STOP_PAN) | TLM_PAN_LEFT);
        motion_control(FIRST, GUARD, int(TLM_STOP_PAN) | TLM_PAN_RIGHT);
        tlm_preset(FIRST, GUARD, 1 + i, TLM_GO_TO);
        motion_control(SECOND, GUARD, TLM_PAN_LEFT); // leaves the first one standing still
    }
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    motion_control(FIRST, GUARD, TLM_STOP_TILT);
    forget();
    EXPECT_LT(line->before.size(), FEW);
    EXPECT_NE(line->before.find("\xFD\x25\x04"), std::string::npos); // a tap moves it all the same
    int refused = 0; // not the last one for certain: the line may take another meanwhile
    for (int i = 0; i < 100; ++i) {
        refused += tlm_aux_control(FIRST, GUARD, TLM_SWITCH_ON, 1) == TLM_QUEUE_FULL;
    }
    EXPECT_GT(refused, 0);
    EXPECT_EQ(tlm_aux_control(SECOND, OTHER_GUARD, TLM_SWITCH_ON, 1), TLM_SUCCESS);
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_STOP_ALL), TLM_SUCCESS); // for a stop there is always room
}

TEST_F(Telemetry, a_stop_of_two_messages_is_said_in_full) {
    speak(23);
    motion_control(FIRST, GUARD, TLM_FOCUS_NEAR | TLM_PAN_LEFT);
    motion_control(FIRST, GUARD, TLM_STOP_ALL);
    EXPECT_TRUE(line->hears_bytes("03 40 01 00 02 00")); // the lens
    EXPECT_TRUE(line->hears_bytes("02 40 00 00 00"));
}

TEST_F(Telemetry, a_port_forgets_what_it_repeated_for_another_protocol) {
    speak(12);
    speak(17);
    time_pass(1s);
    forget();
    EXPECT_EQ(line->before, "");
}

TEST_F(Telemetry, one_moves_a_camera_at_a_time) {
    speak(17, {FIRST, SECOND});
    const char* stop = "FF 01 00 00 00 00 01";
    const char* left = "FF 01 00 04 00 00 05";
    const char* right = "FF 01 00 02 00 00 03";
    set_speeds(FIRST, 15, 0, 0); // his own
    forget();
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_PAN_LEFT), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_next("FF 01 00 04 3F 00 44"));
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_PAN_LEFT), TLM_SUCCESS); // a busy machine may have taken long
    EXPECT_EQ(motion_control(FIRST, OTHER_GUARD, TLM_PAN_RIGHT), TLM_CAMERA_BUSY);
    time_pass(1s);
    EXPECT_EQ(motion_control(FIRST, OTHER_GUARD, TLM_PAN_RIGHT), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_bytes(stop));
    EXPECT_EQ(line->before.find(from_hex(right)), std::string::npos);
    EXPECT_TRUE(line->hears_next(right));
    EXPECT_EQ(motion_control(FIRST, KEYBOARD, TLM_PAN_LEFT), TLM_SUCCESS); // at once
    EXPECT_TRUE(line->hears_bytes(stop));
    EXPECT_TRUE(line->hears_next(left));
    EXPECT_EQ(motion_control(SECOND, KEYBOARD, TLM_PAN_LEFT), TLM_SUCCESS); // who leaves one stops it
    EXPECT_TRUE(line->hears_bytes(stop));
    EXPECT_TRUE(line->hears_next("FF 02 00 04 00 00 06"));
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_PAN_LEFT), TLM_SUCCESS); // and nobody has to wait for it
}

TEST_F(Telemetry, a_menu_closes_for_the_next_one) {
    speak(19);
    tlm_operate(FIRST, GUARD, tlm_op::menu_activate);
    EXPECT_TRUE(line->hears_bytes("A0 FE 01 03 17 01"));
    EXPECT_EQ(motion_control(FIRST, KEYBOARD, TLM_PAN_LEFT), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_bytes("A0 FE 01 03 17 00"));
}

TEST_F(Telemetry, a_port_is_not_taken_from_a_camera_that_moves) {
    speak(17);
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    EXPECT_TRUE(line->hears_next("FF 01 00 08 00 00 09"));
    tlm_set_port(PORT, 0);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 00 00 00 01"));
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_TILT_UP), TLM_NO_PORT);
    EXPECT_EQ(tlm_get_camera_state(FIRST).motion, 0u);
}

TEST_F(Telemetry, a_patrol_ends_with_the_way_to_its_camera) {
    const std::function<void()> ends[] = {[] { tlm_set_port(PORT, 0); },
                                          [] { tlm_change_protocol(FIRST, TLM_BY_SETTINGS, 0); }};
    set_sysvar("activity_mode", "1");
    for (const auto& end : ends) {
        speak(17);
        EXPECT_EQ(tlm_patrol(FIRST, GUARD, TLM_SWITCH_ON, 4), TLM_SUCCESS);
        forget();
        end();
        EXPECT_TRUE(line->hears_bytes("FF 01 00 21 00 00 22"));
        EXPECT_EQ(tlm_get_camera_state(FIRST).patrol, 0);
        time_pass(2s);
        EXPECT_TRUE(becomes_true([] { return !tlm_is_vmd_inhibited(FIRST); }));
    }
    set_sysvar("activity_mode", "0");
}

TEST_F(Telemetry, a_port_is_closed_when_all_its_cameras_have_heard_their_stop) {
    speak(20, {FIRST, SECOND});
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    motion_control(SECOND, OTHER_GUARD, TLM_TILT_UP);
    tlm_set_port(PORT, 0);
    tlm_close_port(PORT);
    EXPECT_TRUE(line->hears_bytes("F4 01 FD 25 00 00"));
    EXPECT_TRUE(line->hears_bytes("F4 02 FD 25 00 00"));
    ASSERT_TRUE(tlm_open_port(PORT));
}

TEST_F(Telemetry, a_port_is_opened_for_cameras_when_it_gets_a_protocol) {
    tlm_close_port(PORT);
    ser_set_store_port(PORT, nullptr, SERIAL_GENERAL);
    EXPECT_EQ(tlm_set_port(PORT, 17), TLM_NO_PORT);
    ser_set_store_port(PORT, nullptr, SERIAL_TELEMETRY);
    speak(17);
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_TILT_UP), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_next("FF 01 00 08 00 00 09"));
}

TEST_F(Telemetry, motion_rests_as_long_as_was_chosen) {
    struct {
        const char* mode;
        bool moving, settled;
    } rows[] = {{"0", true, true}, {"1", true, false}, {"2", false, false}};
    speak(17);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mode);
        set_sysvar("activity_mode", row.mode);
        motion_control(FIRST, GUARD, TLM_TILT_UP);
        EXPECT_EQ(tlm_is_vmd_inhibited(FIRST), row.moving);
        motion_control(FIRST, GUARD, TLM_STOP_TILT);
        EXPECT_EQ(tlm_is_vmd_inhibited(FIRST), row.moving);
        time_pass(2s);
        EXPECT_TRUE(becomes_true([&] { return tlm_is_vmd_inhibited(FIRST) == row.settled; }));
    }
    set_sysvar("activity_mode", "0");
}

TEST_F(Telemetry, motion_rests_until_the_last_axis_stands_still) {
    speak(17, {FIRST, SECOND});
    set_sysvar("activity_mode", "1");
    motion_control(FIRST, GUARD, TLM_PAN_LEFT | TLM_TILT_UP);
    motion_control(FIRST, GUARD, TLM_STOP_TILT);
    motion_control(SECOND, OTHER_GUARD, TLM_TILT_UP);
    motion_control(SECOND, OTHER_GUARD, TLM_STOP_TILT);
    time_pass(2s);
    EXPECT_TRUE(becomes_true([] { return !tlm_is_vmd_inhibited(SECOND); })); // looked at after the first one
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST));
    motion_control(SECOND, GUARD, TLM_TILT_UP); // leaves the first one standing still
    time_pass(2s);
    EXPECT_TRUE(becomes_true([] { return !tlm_is_vmd_inhibited(FIRST); }));
    set_sysvar("activity_mode", "0");
}

TEST_F(Telemetry, a_lens_without_a_common_stop_stops_too) {
    speak(32);
    motion_control(FIRST, GUARD, TLM_ZOOM_IN);
    EXPECT_EQ(motion_control(FIRST, KEYBOARD, 0), TLM_SUCCESS);
    EXPECT_TRUE(line->hears_bytes("81 01 04 15 03 FF 81 01 04 07 00 FF"));
}

TEST_F(Telemetry, numbers_that_a_protocol_cannot_say_are_refused) {
    for (const int protocol : {7, 10, 16, 17, 19, 20, 21, 22, 25, 26}) {
        speak(protocol);
        EXPECT_EQ(tlm_preset(FIRST, GUARD, 261, TLM_STORE), TLM_BAD_PARAMETER) << protocol;
    }
    EXPECT_EQ(tlm_assign_port(65, 17), TLM_BAD_PARAMETER);
    EXPECT_EQ(tlm_assign_port(PORT, 39), TLM_BAD_PARAMETER);
    EXPECT_EQ(motion_control(camera_number(33), GUARD, TLM_PAN_LEFT), TLM_BAD_PARAMETER);
    EXPECT_EQ(motion_control(FIRST, 7, TLM_PAN_LEFT), TLM_BAD_PARAMETER);
    EXPECT_EQ(motion_control(SECOND, GUARD, TLM_PAN_LEFT), TLM_OFF);
    tlm_set_port(PORT, 0);
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_PAN_LEFT), TLM_NO_PORT);
}

TEST_F(Telemetry, a_camera_that_was_left_goes_home_where_motion_counts_again) {
    speak(17);
    set_sysvar("telm_park_timeout[0]", "5");
    set_sysvar("telm_park_preset[0]", "2");
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    motion_control(FIRST, GUARD, TLM_STOP_TILT);
    time_pass(299s);
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST));
    EXPECT_EQ(tlm_get_camera_state(FIRST).preset, -1);
    time_pass(2s);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 02 0A"));
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST)); // on its way
    time_pass(10s);
    EXPECT_TRUE(becomes_true([] { return !tlm_is_vmd_inhibited(FIRST); }));
    time_pass(600s);
    EXPECT_EQ(tlm_get_camera_state(FIRST).preset, 2); // it stays there
}

TEST_F(Telemetry, a_camera_goes_home_though_nobody_has_moved_it_since_the_start) {
    speak(17);
    set_sysvar("telm_park_preset[0]", "2");
    set_sysvar("telm_park_timeout[0]", "5");
    time_pass(301s);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 02 0A"));
}

TEST_F(Telemetry, a_camera_goes_home_after_new_minutes_and_tries_again) {
    speak(17);
    set_sysvar("telm_park_timeout[0]", "0");
    set_sysvar("telm_park_preset[0]", "2");
    tlm_preset(FIRST, GUARD, 3, TLM_GO_TO);
    time_pass(600s);
    tlm_close_port(PORT);
    set_sysvar("telm_park_timeout[0]", "5"); // it has been away for longer
    time_pass(30s);
    EXPECT_EQ(tlm_get_camera_state(FIRST).preset, 3);
    ASSERT_TRUE(tlm_open_port(PORT));
    time_pass(60s);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 02 0A"));
}

TEST_F(Telemetry, a_camera_is_at_home_only_if_it_could_hear_it) {
    speak(17);
    set_sysvar("telm_park_timeout[0]", "5");
    set_sysvar("telm_park_preset[0]", "2");
    tlm_preset(FIRST, GUARD, 3, TLM_GO_TO);
    delete line; // somebody has pulled the cable
    ASSERT_TRUE(becomes_true([] { return !serial_attached(PORT - 1); }));
    time_pass(301s);
    time_pass(30s);
    EXPECT_EQ(tlm_preset(FIRST, GUARD, 2, TLM_GO_TO), TLM_COMMS_FAILURE);
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST));
    EXPECT_EQ(tlm_get_camera_state(FIRST).preset, 3);
    line = new Line;
    time_pass(360s);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 02 0A"));
}

TEST_F(Telemetry, motion_rests_on_patrol_and_until_the_camera_is_home) {
    speak(17, {FIRST, SECOND});
    set_sysvar("telm_park_preset[0]", "2");
    set_sysvar("telm_park_preset[1]", "2");
    const auto goes_home = [](camera_number camera, int guard) {
        EXPECT_EQ(tlm_preset(camera, guard, 2, TLM_GO_TO), TLM_SUCCESS);
        time_pass(11s);
        return becomes_true([=] { return !tlm_is_vmd_inhibited(camera); });
    };
    EXPECT_TRUE(goes_home(FIRST, GUARD));
    EXPECT_EQ(tlm_patrol(FIRST, GUARD, TLM_SWITCH_ON, 4), TLM_SUCCESS);
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST));
    EXPECT_EQ(tlm_get_camera_state(FIRST).patrol, 4);
    std::string published;
    find_sysvar_value("tlm_flags[0]", published);
    EXPECT_EQ(published, "16");
    motion_control(FIRST, GUARD, TLM_PAN_LEFT);
    EXPECT_EQ(tlm_get_camera_state(FIRST).patrol, 0);
    EXPECT_TRUE(goes_home(FIRST, GUARD));
    tlm_preset(FIRST, GUARD, 3, TLM_GO_TO);
    EXPECT_TRUE(goes_home(SECOND, OTHER_GUARD)); // the first one would be looked at before it
    EXPECT_TRUE(tlm_is_vmd_inhibited(FIRST));
}

TEST_F(Telemetry, an_output_is_switched_toggled_and_pulsed) {
    speak(17);
    const char* on = "FF 01 00 09 00 05 0F";
    const char* off = "FF 01 00 0B 00 05 11";
    struct {
        int action;
        std::vector<const char*> heard;
    } rows[] = {{TLM_TOGGLE, {on}}, {TLM_TOGGLE, {off}}, {TLM_PULSE, {on, off}}, {TLM_TOGGLE, {on}}};
    for (const auto& row : rows) {
        EXPECT_EQ(tlm_aux_control(FIRST, GUARD, row.action, 5), TLM_SUCCESS);
        for (const char* packet : row.heard) {
            EXPECT_TRUE(line->hears_next(packet));
        }
    }
}

TEST_F(Telemetry, programs_move_the_cameras_that_they_chose) {
    speak(17, {FIRST, SECOND});
    named_pipes_init();
    telemetry_pipe_start();
    const int pipe = sys::open("/tool/spipe/tlm", sys::open_write);
    const auto say = [pipe](const std::string& host, std::initializer_list<const char*> commands) {
        for (const std::string command : commands) {
            const std::string text = command + "," + host + ",5000\r\n";
            EXPECT_EQ(sys::write(pipe, text.data(), text.size()), ssize_t(text.size()));
        }
    };
    say("167772161", {"42,1", "112,15", "109,256"}); // * p m
    EXPECT_TRUE(line->hears_next("FF 01 00 04 3F 00 44"));
    say("167772162", {"109,512", "42", "42,2", "109,512"}); // another client, who begins with nonsense
    EXPECT_TRUE(line->hears_bytes("FF 02 00 02 00 00 04"));
    EXPECT_EQ(tlm_get_camera_state(FIRST).motion, uint32_t(TLM_PAN_LEFT));
    say("167772161", {"103,5"}); // g
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 05 0D"));
    sys::close(pipe);
}

TEST_F(Telemetry, an_alarm_sends_a_camera_to_its_position) {
    speak(17, {FIRST, SECOND});
    const auto goes_there = [](camera_number camera, int preset) {
        return becomes_true([=] {
            motion_control(FIRST, GUARD, 0); // he doesn't let go
            return tlm_get_camera_state(camera).preset == preset;
        });
    };
    const auto he_holds_on = [](std::chrono::milliseconds time) { // a pause of a second would let go
        for (; time > 0ms; time -= 100ms) {
            motion_control(FIRST, GUARD, 0);
            time_pass(100ms);
        }
    };
    alarm_go_to_preset(alarm_kind::zone, FIRST, 3);
    EXPECT_TRUE(line->hears_next("FF 01 00 07 00 03 0B"));
    time_pass(2s);
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    alarm_go_to_preset(alarm_kind::motion, FIRST, 4); // disturbs him
    EXPECT_TRUE(goes_there(FIRST, 4));
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 04 0C"));
    time_pass(2s);
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    alarm_go_to_preset(alarm_kind::zone, FIRST, 5); // waits until he has let go
    he_holds_on(3s);
    EXPECT_EQ(tlm_get_camera_state(FIRST).motion, uint32_t(TLM_TILT_UP));
    time_pass(2s);
    EXPECT_TRUE(line->hears_bytes("FF 01 00 07 00 05 0D"));
    time_pass(2s);
    motion_control(FIRST, GUARD, TLM_TILT_UP);
    alarm_go_to_preset(alarm_kind::zone, FIRST, 6); // a minute later nobody needs that any more
    he_holds_on(63s);
    alarm_go_to_preset(alarm_kind::zone, SECOND, 1);
    EXPECT_TRUE(goes_there(SECOND, 1)); // looked at after the first one
    time_pass(2s);
    alarm_go_to_preset(alarm_kind::zone, SECOND, 2);
    EXPECT_TRUE(line->hears_bytes("FF 02 00 07 00 02 0B"));
    EXPECT_EQ(line->before.find(from_hex("FF 01 00 07 00 06 0E")), std::string::npos);
}

TEST_F(Telemetry, only_what_ends_a_movement_is_said_where_a_camera_was) {
    options.cameras[1] = "rtsp://127.0.0.1/film";
    std::atomic<bool> is_left = false;
    std::string said;
    const auto ask = [&](const char* what, int matter, bool ends_movement) {
        const auto work = [&, what] {
            is_left.wait(false);
            said += what;
            return true;
        };
        EXPECT_EQ(ipcam_queue_work(FIRST, work, matter, ends_movement), 0);
    };
    ask("stop zoom, ", 1, true); // which takes so long that the others wait
    ask("turn, ", 2, false);
    ask("stop turning", 2, true);
    ipcam_leave(FIRST);
    is_left = true;
    is_left.notify_all();
    ipcam_wait_until_sent(PATIENCE);
    EXPECT_EQ(said, "stop zoom, stop turning");
}

TEST_F(Telemetry, nothing_moves_when_the_unit_has_stopped) {
    speak(17, {FIRST, SECOND});
    motion_control(FIRST, GUARD, TLM_PAN_LEFT);
    motion_control(SECOND, OTHER_GUARD, TLM_PAN_LEFT);
    stop_hooks_run();
    tlm_close_port(PORT); // all has left
    EXPECT_TRUE(line->hears_bytes("FF 01 00 00 00 00 01"));
    EXPECT_TRUE(line->hears_bytes("FF 02 00 00 00 00 02"));
    EXPECT_EQ(motion_control(FIRST, GUARD, TLM_PAN_LEFT), TLM_OFF);
}
