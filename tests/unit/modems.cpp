#include "net/line/modems.h"

#include "../data_folder.h"
#include "../patience.h"
#include "board/chips/clock.h"
#include "board/chips/serial.h"
#include "board/kernel.h"
#include "drivers/uart.h"
#include "os/timerfn.h"

#include <fcntl.h>
#include <poll.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

// At the other end of COM2 sits a modem that echoes, answers ATI with its type, and OK to all else.
class Modems : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        kernel::make_time_movable();
        make_data_folder();
        std::string problem;
        ASSERT_TRUE(serial_lines_open(problem)) << problem;
        timerfn_init();
        cw_uart_init();
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    Modems() : port(cw_uart_open("com2")) {
        line = open((options.data + "/serial/com2").c_str(), O_RDWR | O_NOCTTY);
        EXPECT_TRUE(becomes_true([] { return is_attached(); }));
        modem = std::thread([this] { serve(); });
    }
    ~Modems() override {
        leaving = true;
        modem.join();
        close(line);
        EXPECT_TRUE(
            becomes_true([] { return !is_attached(); })); // else it might drop what the next one hears
        cw_uart_close(port);
    }

    static bool is_attached() { return serial_signals(1) & SERIAL_DCD; }

    void serve() {
        std::string command;
        pollfd waiting = {line, POLLIN, 0};
        while (!leaving) {
            char byte;
            if (poll(&waiting, 1, 10) <= 0 || read(line, &byte, 1) != 1) {
                continue;
            }
            heard += byte;
            command += byte;
            if (byte != '\r') {
                continue;
            }
            const std::string answer = command.ends_with("ATI\r") ? "\r\n" + type + "\r\n" : "";
            const std::string text = command + (command.size() > 2 ? answer + "\r\nOK\r\n" : "");
            ASSERT_EQ(write(line, text.data(), text.size()), ssize_t(text.size()));
            command.clear();
        }
    }

    int port;
    int line;
    std::string type = "5601X";
    std::string heard;
    std::atomic<bool> leaving = false;
    std::thread modem;
};

TEST_F(Modems, AreRecognisedAndSetUpAsTheirKindWants) {
    ASSERT_EQ(modem_wake(port), 0);
    std::string found;
    ASSERT_EQ(modem_detect(port, found), 0);
    EXPECT_EQ(found, "5601X");
    const auto start = kernel::clock::now();
    std::thread time([] { // the pause before the settings are saved
        std::this_thread::sleep_for(500ms);
        time_pass(5s);
    });
    EXPECT_EQ(modem_init(port, found), 0);
    time.join();
    EXPECT_GE(kernel::clock::now() - start, 5s);
    EXPECT_EQ(heard, "\r\nAT\rATI\rATZ4\rAT&C1&H1E0&D2Y0S0=1L0\rAT&W0\r");
    EXPECT_TRUE(serial_signals(1) & SERIAL_DTR);
}

TEST_F(Modems, OfAnUnknownKindAreHayes) {
    EXPECT_EQ(modem_find("ACME"), nullptr);
    EXPECT_EQ(modem_init(port, "ACME"), 0);
    EXPECT_EQ(heard, "ATS0=1&C1&D2\r");
    heard.clear();
    EXPECT_EQ(modem_init(port, "LANROVER"), 0); // nothing is known to be wanted
    EXPECT_EQ(heard, "");
    EXPECT_EQ(modem_find("")->name, "Auto detect");
}

} // namespace
