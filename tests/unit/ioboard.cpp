#include "bus/ioboard.h"

#include "alarms/alarmio.h"
#include "bus/ioboardlink.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "serial_peer.h"
#include "unit/relays.h"

#include <atomic>
#include <functional>
#include <termios.h>

namespace {

constexpr int PORT = 3;

std::string value(const char* name) {
    std::string text;
    find_sysvar_value(name, text);
    return text;
}

class IoBoard : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        config.relays = 6;
        start_serial_lines();
        ser_set_store_port(PORT, nullptr, SERIAL_ENHANCED_COMMUNICATOR);
        relays_init();
        io_board_init();
        alarm_io_init();
        io_board_start();
        ASSERT_TRUE(becomes_true([] { return serial_port_opened(PORT); }));
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    // The board's side of the line. Returns the unit's next line that begins like this, and answers all
    // others as a board does that has nothing to tell.
    std::string next(const std::string& begins) {
        std::string line;
        EXPECT_TRUE(becomes_true([&] {
            unread += board.read(10);
            const size_t end = unread.find('\n');
            if (end == unread.npos) {
                return false;
            }
            line = unread.substr(1, end - 1);
            unread.erase(0, end + 1);
            if (line.starts_with(begins)) {
                return true;
            }
            if (line.starts_with("M\\")) {
                answer(line);
            }
            return false;
        })) << begins;
        return line;
    }

    void answer(const std::string& line) {
        const std::string name = line.substr(2, line.find('\\', 2) - 2);
        const bool is_word = name.starts_with("READ_") || name.starts_with("AUX_");
        say(name == "ALARMS" ? "P\\ALARMS\\" + line.substr(9) + "\\0\\0"
            : is_word        ? "P\\" + name + "\\0"
                             : "P\\OK");
    }

    // The board begins anew: the unit asks for everything, and sends what the board should have.
    void connect() {
        say("M\\STARTUP");
        answer(next("M\\AUX_OUTPUTS"));
        say("M\\DELAYED_ACK");
        next("P\\");
        io_board_send("M\\SYN"); // behind all that
        answer(next("M\\SYN"));
    }

    void say(const std::string& text) { board.write("\033" + text + "\n"); }

    serial_peer board{PORT};
    std::string unread;
};

TEST_F(IoBoard, is_asked_for_everything_once_it_speaks) {
    termios format;
    say("p\\ok"); // in any letter case
    answer(next("M\\ALARMS\\0"));
    for (const char* line : {"M\\ALARMS\\1", "M\\ALARMS\\2", "M\\READ_RELAYS", "M\\READ_STU", "M\\AUX_INPUTS",
                             "M\\AUX_OUTPUTS"}) {
        EXPECT_EQ(next("M\\"), line);
        answer(line);
    }
    EXPECT_EQ(value("communicator"), "Connected");
    tcgetattr(board.descriptor(), &format);
    EXPECT_EQ(cfgetospeed(&format), speed_t(B38400));
}

TEST_F(IoBoard, tells_its_inputs) {
    connect();
    say("M\\ALARM\\9\\1");
    EXPECT_EQ(next("P\\"), "P\\OK");
    EXPECT_EQ(cbus_read_input(5, 1), 1);
    EXPECT_EQ(cbus_read_changed(5, 1), 1);
    EXPECT_EQ(cbus_read_changed(5, 1), 0);
    say("M\\ALARM\\9\\2"); // somebody cuts its wire
    EXPECT_EQ(next("P\\"), "P\\OK");
    EXPECT_EQ(cbus_read_input(5, 1), 0);
    EXPECT_EQ(cbus_read_input(1005, 1), 1);
    say("M\\TAMPER\\LID\\OPEN");
    EXPECT_EQ(next("P\\"), "P\\OK");
    EXPECT_EQ(cbus_read_input(11, 4), 1);
    say("M\\SET\\1");
    EXPECT_EQ(next("P\\"), "P\\OK");
    EXPECT_EQ(cbus_read_inputs(11), 0x30);
    EXPECT_EQ(cbus_read_input(6, 4), 1);

    struct {
        const char* line;
        const char* reply;
    } const refused[] = {
        {"M\\ALARM\\24\\1", "P\\NOK"},
        {"M\\ALARM\\x\\1", "P\\NOK\\INVALID ARGUMENT\\1"},
        {"M\\ALARM\\1", "P\\NOK\\MISSING ARGUMENT\\2"},
        {"M\\ALARM", "P\\NOK\\MISSING ARGUMENT\\1"},
        {"M\\SET\\G", "P\\NOK\\INVALID ARGUMENT\\2"},
        {"M\\NOSUCH", "P\\NOK\\Unknown command"},
        {"M", "P\\NOK\\UNKNOWN COMMAND"},
        {"X\\1", "P\\NOK\\NOT LOCAL COMMAND OR RESPONSE"},
        {"", "P\\NOK\\INVALID INPUT"},
        {"P\\READ_RELAYS\\12345", "P\\NOK\\INVALID ARGUMENT\\1"},
    };
    for (const auto& row : refused) {
        say(row.line);
        EXPECT_EQ(next("P\\"), row.reply) << row.line;
    }
    say(std::string(5000, 'X'));
    say("M\\ALARM\\9\\0");
    EXPECT_EQ(next("P\\"), "P\\OK");
}

TEST_F(IoBoard, only_what_it_confirms_counts_as_done) {
    connect();
    relay_contact_on(8); // behind the unit's own six
    EXPECT_EQ(next("M\\RELAYS"), "M\\RELAYS\\2");
    say("P\\OK");
    cbus_drive_output(3, 4, true);
    EXPECT_EQ(next("M\\RELAYS"), "M\\RELAYS\\12");
    say("P\\NOK");
    cbus_drive_output(10, 1, true);
    EXPECT_EQ(next("M\\AUX\\"), "M\\AUX\\STROBE\\1");
    EXPECT_EQ(comms_output_state(3, 1), 1);
    EXPECT_EQ(comms_output_state(3, 4), 0);
    say("P\\OK");

    say("M\\STARTUP"); // it has lost everything
    EXPECT_EQ(next("M\\RELAYS"), "M\\RELAYS\\12");
    say("P\\OK");
    EXPECT_EQ(next("M\\AUX\\"), "M\\AUX\\STROBE\\1");
    say("P\\OK");
    EXPECT_TRUE(becomes_true([] { return comms_output_state(3, 4) == 1; }));
    relay_contact_off(8);
    EXPECT_EQ(next("M\\RELAYS"), "M\\RELAYS\\10");
    say("P\\OK");
}

TEST_F(IoBoard, plays_one_message_after_the_other) {
    connect();
    set_sysvar("message", "3");
    EXPECT_EQ(next("M\\MESSAGE"), "M\\MESSAGE\\2\\0");
    say("P\\OK");
    EXPECT_TRUE(becomes_true([] { return value("message") == "3"; }));
    set_sysvar("message", "1"); // nothing while one plays
    say("M\\MESSAGE\\2\\COMPLETE");
    EXPECT_EQ(next("P\\"), "P\\OK");
    EXPECT_EQ(value("message"), "0");
    cbus_drive_output(7, 5, 9);
    EXPECT_EQ(next("M\\"), "M\\AUDIO\\1\\5\\9");
    say("P\\OK");
}

TEST_F(IoBoard, that_falls_silent_is_asked_until_it_is_back) {
    connect();
    cbus_drive_output(3, 7, true);
    next("M\\RELAYS");
    EXPECT_TRUE(becomes_true(
        [] { return time_pass(std::chrono::seconds(1)) && value("communicator") == "Disconnected"; }));
    cbus_drive_output(3, 8, true);
    EXPECT_EQ(next("M\\"), "M\\SYN");
    say("P\\OK");
    const std::string relays = next("M\\RELAYS"); // what was wanted meanwhile
    EXPECT_EQ(std::stoi(relays.substr(9), nullptr, 16) & 0x180, 0x180);
    say("P\\OK");
}

} // namespace
