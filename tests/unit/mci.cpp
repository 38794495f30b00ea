#include "commands/mci.h"

#include "../data_folder.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/thread.h"
#include "reports/arc.h"
#include "sysvars/recordvars.h"
#include "unit/records.h"
#include "unit/serial.h"
#include "websrv/mcicgi.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* MAIN_HELP = "\r\nHELP          show this help screen\r\nHELP\\CAL ";
constexpr const char* SET_HELP = "\033[2JSET\\BOARD_REV\\<rev>  ";
constexpr const char* ENQUIRE_HELP = "\033[2JENQUIRE\\ACCOUNT      ";

sv_text<20> hidden("geheim");
std::atomic<uint32_t> shown = 7;

class messages : public DataFolder {
  protected:
    static void SetUpTestSuite() {
        config.ethernet_ports = 2;
        mci_init();
        ser_set_sysvars();
        record_vars_init();
        arc_init();
        create_sysvars<SV_SYSTEM>({{"m_hidden", hidden, SV_NO_ECHO}, {"m_shown", shown}});
    }
    messages() {
        open_memories();
        records_load();
        ser_set_init();
    }

    static mci_reply ask(const std::string& message) { // replies go to a task's own stream
        mci_reply reply;
        joined_thread task;
        task.start("operator", [&] { reply = mci_ask(message); });
        task.join();
        return reply;
    }

    struct exchange {
        const char* message;
        const char* reply; // its first line, without "\033P\" and the line's end
        int result = 0;
    };

    // A refusal is followed by the help screen, a reply by nothing.
    static void check(std::initializer_list<exchange> exchanges) {
        for (const exchange& row : exchanges) {
            const mci_reply reply = ask(row.message);
            const std::string line = "\033P\\" + std::string(row.reply) + "\r\n";
            const bool helps =
                row.result != 0 || (reply.text.find("\033P\\NOK") == 0 && reply.text.size() > line.size());
            EXPECT_EQ(reply.result, row.result) << row.message;
            EXPECT_EQ(reply.text.substr(0, line.size()), line) << row.message;
            EXPECT_EQ(reply.text.size() > line.size(), helps) << row.message << " gave " << reply.text;
        }
    }
};

TEST_F(messages, are_taken_apart) {
    const mci_message message("M\\a\\\\0123456789012345678901234\\");
    EXPECT_EQ(mci_get_field(message, 0), "M");
    EXPECT_EQ(mci_get_field(message, 2), "");
    EXPECT_EQ(mci_get_field(message, 3), "01234567890123456789");
    EXPECT_EQ(mci_get_field(message, 3, 5), "0123");
    EXPECT_EQ(mci_get_field(message, 4), "");
    EXPECT_EQ(mci_get_field(message, 5), std::nullopt);
}

TEST_F(messages, reach_their_command) {
    struct {
        const char* message;
        int result;
        std::string begins;
    } const cases[] = {
        {"X\\STATUS", 2, "\033P\\NOK\\NOT LOCAL COMMAND\r\n"},
        {"", 2, "\033P\\NOK\\NOT LOCAL COMMAND\r\n"},
        {"M", 2, "\033P\\NOK\\UNKNOWN COMMAND\r\n"},
        {"M\\", -1, MAIN_HELP},
        {"M\\NOSUCH", -1, MAIN_HELP},
        {"M\\FSTORE", -1, MAIN_HELP},
        {"M\\MAILTEST", -2, MAIN_HELP},
        {"M\\HELP", 0, std::string("\033[2J") + MAIN_HELP},
        {"M\\HELP\\XYZ", 1, MAIN_HELP},
        {"M\\HELP\\PPP", 0, "\033[2JTEST PPP setup\r\nARC_IP\\<port>"},
        {"M\\SET", 3, std::string("\033P\\NOK\\UNKNOWN COMMAND\r\n") + MAIN_HELP},
        {"M\\SET\\NOSUCH", 1, SET_HELP},
        {"M\\SET\\HELP%5cX", 0, SET_HELP},
        {"M\\ENQUIRE", 3, std::string("\033P\\NOK\\UNKNOWN COMMAND\r\n") + MAIN_HELP},
        {"M\\ENQUIRE\\COAX_TLM", 0, ENQUIRE_HELP},
        {"m\\status", 0, "TEST status: current data (user modified)\r\n"},
        {"Mxyz\\Status", 0, "TEST status: "},
    };
    config.product_name = "TEST";
    for (const auto& row : cases) {
        const mci_reply reply = ask(row.message);
        EXPECT_EQ(reply.result, row.result) << row.message;
        EXPECT_EQ(reply.text.substr(0, row.begins.size()), row.begins) << row.message;
    }
}

TEST_F(messages, change_settings) {
    check({
        {"M\\ENQUIRE\\ARC_PORT", "ARC_PORT\\26"},
        {"M\\ARC_PORT\\26", "OK"},
        {"M\\SAVE", "NOK\\NOTHING TO SAVE, ALREADY SAVED"},
        {"M\\ACCOUNT\\ABC\\7", "OK"},
        {"M\\ENQUIRE\\ACCOUNT", "ACCOUNT\\ABC\\007"},
        {"M\\ACCOUNT\\AB\\7", "NOK\\INVALID ARGUMENT\\1", 1},
        {"M\\ACCOUNT\\ABC\\1000", "NOK\\INVALID ARGUMENT\\2", 3},
        {"M\\ACCOUNT\\ABC", "NOK\\MISSING ARGUMENT\\2", 1},
        {"M\\SAVE", "OK\\QUEUED"},
        {"M\\SYSTEM\\North Gate_2 and more than that", "OK"},
        {"M\\ENQUIRE\\SYSTEM", "SYSTEM\\North-Gate-2-and-mor"},
        {"M\\ENQUIRE\\SYS_VAR\\site_id", "SYS_VAR\\site_id\\North-Gate-2-and-mor"},
        {"M\\TEMPDRIVE\\hdd1", "OK"},
        {"M\\ENQUIRE\\tempdrive", "tempdrive\\hdd1"},
        {"M\\TEMPDRIVE\\1dd", "NOK\\INVALID ARGUMENT\\2\\NOT A LETTER", 2},
        {"M\\APPDRIVE\\hdd9", "NOK\\INVALID ARGUMENT\\2", 2}, // it holds the accounts
        {"M\\ENQUIRE\\APPDRIVE", "APPDRIVE\\mdd0"},
        {"M\\ETH0_IP\\192.168.1.20", "OK"},
        {"M\\ENQUIRE\\ETHER_IP\\0", "ETHER_IP\\eth0\\192.168.1.20"},
        {"M\\ETHER_IP\\10\\1\\2\\3", "OK"},
        {"M\\ENQUIRE\\ETHER_IP\\ETH0", "ETHER_IP\\eth0\\10.1.2.3"},
        {"M\\ETH0_IP\\192\\168\\1", "NOK\\MISSING ARGUMENT\\1", 1},
        {"M\\ETH0_IP\\10.1.2", "NOK\\MISSING ARGUMENT", 4},
        {"M\\ETH0_IP\\10.x.1.2.3", "NOK\\MISSING ARGUMENT", 4},
        {"M\\ETH0_IP\\10\\300\\1\\1", "NOK\\INVALID ARGUMENT\\2", 2},
        {"M\\ENQUIRE\\ETHER_IP\\eth1", "NOK\\INVALID ARGUMENT\\2\\NOT A NUMBER"},
        {"M\\ENQUIRE\\ETHER_IP\\2", "NOK\\INVALID ARGUMENT\\2\\OUT OF RANGE"},
        {"M\\ETH1_MAC\\0\\1a\\0x2\\3\\4\\ff", "OK"},
        {"M\\ENQUIRE\\MAC_ID\\1", "MAC_ID\\eth1\\00\\1A\\02\\03\\04\\FF"},
        {"M\\ETH1_MAC\\0\\1", "NOK\\MISSING ARGUMENT\\3", 1},
        {"M\\ETHER_PORT\\1\\100\\half", "OK"},
        {"M\\ETHER_MASK\\0x3", "OK"},
        {"M\\ENQUIRE\\ETHER_PORT\\1", "ETHER_PORT\\1\\100BaseT\\Half-duplex"},
        {"M\\ETHER_PORT\\1\\0", "OK"},
        {"M\\ENQUIRE\\ETHER_PORT\\1", "ETHER_PORT\\1\\Autonegotiation"},
        {"M\\ENQUIRE\\ETHER_MASK", "ETHER_MASK\\eth0\\eth1"},
        {"M\\PHONE\\3\\0123 456", "OK"},
        {"M\\ENQUIRE\\PHONE\\3", "PHONE\\3\\0123 456"},
        {"M\\ARC_IP\\2\\10\\1\\2\\3", "OK"},
        {"M\\ENQUIRE\\ARC_IP\\2", "ARC_IP\\2\\10.1.2.3"},
        {"M\\MODEM\\com2\\5601X", "OK\\SELECTED 5601"},
        {"M\\MODEM\\com2\\ACME", "OK\\SELECTED HAYES"},
        {"M\\MODEM\\4\\ACME", "NOK\\INVALID ARGUMENT\\1\\PORT NOT ENABLED", 3},
        {"M\\SERIAL_MODE\\COM3\\text", "OK\\SELECTED text/8 OPERATION FOR PORT 3"},
        {"M\\ENQUIRE\\SERIAL_MODE\\3", "SERIAL_MODE\\3\\Text In Image"},
        {"M\\SERIAL_MODE\\3\\NOSUCH", "NOK\\INVALID MODE\\NOSUCH", 1},
        {"M\\ENQUIRE\\SYS_VAR\\port_type[2]", "SYS_VAR\\port_type[2]\\8"},
        {"M\\SECURITY\\ENG\\maybe", "NOK\\INVALID ARGUMENT\\2", 1},
        {"M\\SECURITY\\ENG\\open", "OK"},
        {"M\\SET\\RAW_ALARM\\ON", "OK\\RAW_ALARM\\ON"},
        {"M\\SET\\BS8418\\on", "OK\\BS8418\\DEFAULT"},
        {"M\\TIMEZONE\\later", "OK"}, // its file may come before the next start
        {"M\\ENQUIRE\\TIMEZONE", "TIMEZONE\\later"},
        {"M\\SET\\FSTORE\\xyz", "OK\\FSTORE\\NONE"},
        {"M\\SET\\fstore\\c5fm", "OK\\FSTORE\\C5FM"},
        {"M\\ENQUIRE\\FSTORE", "FSTORE\\NONE"}, // until it is in force
        {"M\\SET\\STANDARD\\ntsc", "OK"},
        {"M\\ENQUIRE\\STANDARD", "STANDARD\\NTSC"},
        {"M\\ENQUIRE\\SYS_VAR\\m_shown", "SYS_VAR\\m_shown\\7"},
        {"M\\ENQUIRE\\SYS_VAR\\m_hidden", "SYS_VAR\\m_hidden\\Non-Echo variable"},
        {"M\\ENQUIRE\\SYS_VAR\\nosuch", "NOK\\UNKNOWN VARIABLE"},
    });
    constexpr const char* WARNING = "WARNING:--Some values modifed and not saved--";
    EXPECT_NE(ask("M\\STATUS").text.find(WARNING), std::string::npos);
    mci_save_now();
    EXPECT_EQ(ask("M\\STATUS").text.find(WARNING), std::string::npos);
    EXPECT_EQ(boot_data_in_force().access, ACCESS_OPEN << 2 | ACCESS_PASSWORD);
    check({
        {"M\\ENQUIRE\\RAW_ALARM", "RAW_ALARM\\BS4737"}, // one of the two
        {"M\\ENQUIRE\\FSTORE", "FSTORE\\C5FM"},
        {"M\\ENQUIRE\\MODE", "MODE\\DVR_MODE"},
        {"M\\ENQUIRE\\CAL_COUNTER", "CAL_COUNTER\\1"},
        {"M\\VIDSAVE", "NOK\\NOTHING TO SAVE"},
        {"M\\SNUM\\12345", "OK"},
        {"M\\VIDSAVE", "OK"},
        {"M\\ENQUIRE\\SNUM", "SNUM\\12345"},
        {"M\\FACTORY", "OK"},
        {"M\\ENQUIRE\\SYS_VAR\\site_id", "SYS_VAR\\site_id\\"},
    });
}

TEST_F(messages, name_the_receiving_centre_unless_somebody_chose_another) {
    check({{"M\\ARC_HOST\\10.0.0.8", "OK"},
           {"M\\ARC_HOST\\10.0.0.9", "OK"},
           {"M\\ENQUIRE\\SYS_VAR\\alarm_host0", "SYS_VAR\\alarm_host0\\10.0.0.9"}});
    set_sysvar("alarm_host0", "10.0.0.1");
    check({{"M\\ARC_HOST\\10.0.0.7", "OK"},
           {"M\\ENQUIRE\\SYS_VAR\\alarm_host0", "SYS_VAR\\alarm_host0\\10.0.0.1"}});
}

TEST_F(messages, test_hardware_that_is_not_there) {
    check({
        {"M\\VIDSEL\\3\\2", "FAIL\\3\\1\\0"},
        {"M\\CARDTYPE\\0", "NOK\\SLOT ERROR\\0", 4},
        {"M\\CARDTYPE\\1", "NOK\\INVALID ARGUMENT\\1", 2},
        {"M\\SET\\CARDTYPE\\0", "NOK\\MISSING ARGUMENT\\2", 1},
        {"M\\ENQUIRE\\ENCODERREG\\1\\10", "NOK\\STATUS 1 (errno = No such device)"},
        {"M\\encoderreg\\1\\10\\FF", "NOK\\MISSING ARGUMENT"},
        {"M\\SERIAL_CHECK\\1\\1", "NOK\\INVALID ARGUMENT\\2\\OUT OF RANGE", 3},
        {"M\\SEND_KEY\\0x1B\\65535", "OK"},
        {"M\\FORMAT\\c", "NOK\\Format not currently supported"},
        {"M\\SHUTDOWN\\OFF", "NOK\\INVALID ARGUMENT\\1", 3},
        {"M\\SET_TIME\\\\2\\30", "NOK\\INVALID ARGUMENT\\3", 2},
        {"M\\SET_TIME\\\\x", "NOK\\INVALID ARGUMENT\\2", 2},
    });
    EXPECT_EQ(ask("M\\SEND_KEY\\0x1B\\65536").text.substr(0, 42),
              "Error - key=65536\r\n\033P\\NOK\\BAD ARGUMENT\\3\r\n");
}

TEST_F(messages, change_the_password_and_keep_it_secret) {
    config.factory_password = "first";
    records_factory_default();
    check({
        {"M\\PASSWORD\\wrong\\a\\a", "NOK\\INCORRECT PASSWORD", 2},
        {"M\\PASSWORD\\first\\new\\other", "NOK\\NEW PASSWORD MISTYPED\\2", 4},
        {"M\\PASSWORD\\first\\new", "NOK\\MISSING ARGUMENT\\3", 3},
        {"M\\PASSWORD\\first\\elevenchars\\elevenchars", "NOK\\INVALID ARGUMENT\\2", 4},
        {"M\\PASSWORD\\first\\New$1\\New$1", "OK"},
        {"M\\PASSWORD\\New$1\\x\\x", "OK"},
    });
    struct {
        const char* message;
        const char* logged;
    } const cases[] = {
        {"M\\SYSTEM\\North", "M\\SYSTEM\\North"},
        {"M\\PassWord\\a\\b\\b", "M\\PASSWORD"},
        {"M\\PASSWORD%5ca%5cb%5cb", "M\\PASSWORD"},
        {"PASSWORD\\a\\b\\b", "?"},
        {"M\\PASSWORT\\a\\b\\b", "M\\?"},
        {"M\\SET\\PASSWORD\\a", "M\\SET"},
        {"M\\SAVE$M\\PASSWORD\\a\\b$c\\b$c$M\\TIME$", "M\\SAVE$M\\PASSWORD$M\\TIME"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(mci_commands_for_log(row.message), row.logged);
    }
}

TEST_F(messages, may_be_endless) {
    const std::string many(1 << 20, '\\');
    EXPECT_EQ(ask("M\\SEND_KEY" + many).result, 1);
    EXPECT_EQ(ask("M\\SYSTEM\\" + std::string(1 << 20, 'x') + many).result, 0);
    EXPECT_EQ(field_text(boot_data_pending().site_id), std::string(20, 'x'));
    std::string encoded;
    for (int i = 0; i < 100000; ++i) {
        encoded += "%5c";
    }
    EXPECT_EQ(ask("M\\SET\\" + encoded).result, 1);
}

TEST_F(messages, are_served_by_the_modules_that_own_them) {
    EXPECT_EQ(ask("M\\REL_DRIVE\\1\\1").result, -2);
    mci_add(mci_table::main, {{"REL_DRIVE", [](const mci_message&) { return mci_ok(); }}});
    check({{"M\\REL_DRIVE\\1\\1", "OK"}});
    EXPECT_EXIT(mci_add(mci_table::main, {{"REL_DRIVE", [](const mci_message&) { return mci_ok(); }}}),
                testing::ExitedWithCode(2), "Two modules serve the message REL_DRIVE");
}

} // namespace
