#include "drivers/uart.h"

#include "../data_folder.h"
#include "base/errors.h"
#include "base/files.h"
#include "board/chips/serial.h"
#include "os/timerfn.h"

#include <chrono>
#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <thread>

namespace {

// The lines are one set for each process.
class SerialPorts : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        make_data_folder();
        plug_port();
        options.serial[9] = options.data + "/port";
        std::string problem;
        ASSERT_TRUE(serial_lines_open(problem)) << problem;
        timerfn_init();
        cw_uart_init();
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    // A port of the host is another pseudo-terminal, whose master is the device at the end of the wire.
    static void plug_port() {
        wire = posix_openpt(O_RDWR | O_NOCTTY);
        ASSERT_TRUE(wire >= 0 && grantpt(wire) == 0 && unlockpt(wire) == 0);
        unlink((options.data + "/port").c_str());
        ASSERT_EQ(symlink(ptsname(wire), (options.data + "/port").c_str()), 0);
    }
    static inline int wire;

    static int attach(const char* link) {
        const int terminal = open((options.data + "/serial/" + link).c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
        EXPECT_GE(terminal, 0);
        const int number = link[3] - '1';
        while (!serial_attached(number)) {
            std::this_thread::yield();
        }
        return terminal;
    }

    static std::string read_terminal(int terminal, size_t wanted) {
        std::string text;
        pollfd waiting = {terminal, POLLIN, 0};
        while (text.size() < wanted && poll(&waiting, 1, 60000) > 0) {
            char buffer[4096];
            const ssize_t count = read(terminal, buffer, sizeof buffer);
            text.append(buffer, size_t(std::max<ssize_t>(count, 0)));
        }
        return text;
    }
};

TEST_F(SerialPorts, OpenByName) {
    EXPECT_EQ(cw_uart_open("/com2"), 1);
    EXPECT_EQ(cw_uart_open("Com2"), 1);
    EXPECT_EQ(cw_uart_close(1), 0);
    EXPECT_EQ(cw_uart_rx_count(1), 0);
    EXPECT_EQ(cw_uart_close(1), 0);
    EXPECT_EQ(cw_uart_close(1), -1);
    EXPECT_EQ(sys::error(), sys::ebadf);
    EXPECT_EQ(cw_uart_open("lpt1"), -1);
    EXPECT_EQ(sys::error(), sys::enodev);
}

TEST_F(SerialPorts, TalkToATerminal) {
    const int port = cw_uart_open("com1");
    const int terminal = attach("com1");
    uint8_t on = 1;
    cw_uart_ioctl(port, UART_CR_LF, &on);
    EXPECT_EQ(cw_uart_dev_write(port, "a\n\xFF", 3), 3);
    EXPECT_EQ(read_terminal(terminal, 4), "a\r\n\xFF");

    ASSERT_EQ(write(terminal, "\x03\r", 2), 2);
    EXPECT_EQ(cw_uart_getc_timeout(port, 1000), 3);
    EXPECT_EQ(cw_uart_getc_timeout(port, 1000), '\r');
    EXPECT_EQ(cw_uart_getc_timeout(port, 1), -2);
    close(terminal);
    cw_uart_close(port);
}

TEST_F(SerialPorts, ABlockingReadWaitsForAllOfItOrTheEnd) {
    const int file = sys::open("/tool/com2", sys::open_read | sys::open_write);
    const int terminal = attach("com2");
    uint32_t no_blocking = 0;
    sys::ioctl(file, UART_NO_BLOCKING, &no_blocking);
    std::thread typist([terminal] {
        for (const char letter : std::string("letters")) {
            EXPECT_EQ(write(terminal, &letter, 1), 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    });
    char text[8] = "";
    EXPECT_EQ(sys::read(file, text, 6), 6);
    EXPECT_STREQ(text, "letter");
    typist.join();

    while (cw_uart_rx_count(1) == 0) {
        std::this_thread::yield();
    }
    std::thread reader([file] {
        char rest[8];
        EXPECT_EQ(sys::read(file, rest, sizeof rest), 1); // what had come before the end
    });
    while (cw_uart_rx_count(1) > 0) {
        std::this_thread::yield();
    }
    sys::close(file);
    reader.join();
    close(terminal);
}

TEST_F(SerialPorts, LoseNothingWhileBothEndsRead) {
    const int port = cw_uart_open("com3");
    const int terminal = attach("com3");
    std::string sent(300000, ' ');
    for (size_t i = 0; i < sent.size(); ++i) {
        sent[i] = char('a' + i % 23);
    }
    std::thread writer([&] {
        for (size_t done = 0; done < sent.size();) {
            done += size_t(cw_uart_write(port, sent.size() - done, sent.data() + done));
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    EXPECT_TRUE(read_terminal(terminal, sent.size()) == sent);
    writer.join();

    std::thread typist([&] {
        fcntl(terminal, F_SETFL, 0);
        EXPECT_EQ(write(terminal, sent.data(), sent.size()), ssize_t(sent.size()));
    });
    std::string received;
    while (received.size() < sent.size()) {
        const int byte = cw_uart_getc_timeout(port, 60'000);
        ASSERT_GE(byte, 0) << "after " << received.size();
        received += char(byte);
    }
    EXPECT_TRUE(received == sent);
    typist.join();
    close(terminal);
    cw_uart_close(port);
}

TEST_F(SerialPorts, NobodyReadingDelaysNobody) {
    const int port = cw_uart_open("com4");
    const std::string line(1000, 'x');
    const auto write_much = [&] {
        const auto began = std::chrono::steady_clock::now();
        for (int i = 0; i < 1000; ++i) {
            cw_uart_dev_write(port, line.data(), line.size());
        }
        return std::chrono::steady_clock::now() - began;
    };
    EXPECT_LT(write_much(), std::chrono::seconds(10));
    const int sleeper = attach("com4");
    EXPECT_LT(write_much(), std::chrono::seconds(10));
    close(sleeper);
    while (serial_attached(3)) {
        std::this_thread::yield();
    }

    const int terminal = attach("com4"); // what was sent before is not shown to the next one
    cw_uart_ioctl(port, UART_DRAIN, nullptr);
    cw_uart_dev_write(port, "new", 3);
    EXPECT_EQ(read_terminal(terminal, 3), "new");
    close(terminal);
    cw_uart_close(port);
}

TEST_F(SerialPorts, SettingsReachTheOtherEnd) {
    const int port = cw_uart_open("com6");
    const int terminal = attach("com6");
    const serial_data settings = {9600, 8, 2, "none", "sware"};
    EXPECT_EQ(cw_uart_set_line(port, &settings), 0);
    termios format;
    tcgetattr(terminal, &format);
    EXPECT_EQ(cfgetospeed(&format), speed_t(B9600));
    EXPECT_TRUE(format.c_cflag & CSTOPB);
    EXPECT_TRUE(format.c_iflag & IXON);
    const serial_data impossible = {12345, 8, 1, "none", "none"};
    EXPECT_EQ(cw_uart_set_line(port, &impossible), -1);

    uint32_t off = 0, level = 0;
    cw_uart_ioctl(port, UART_SET_DTR, &off);
    EXPECT_EQ(serial_signals(port), SERIAL_RTS | SERIAL_CTS | SERIAL_DSR | SERIAL_DCD);
    EXPECT_EQ(cw_uart_ioctl(port, UART_LINE2, &level), 0);
    EXPECT_EQ(level, 1u);
    cw_uart_set_driver_mode(port, 1);
    cw_uart_set_txen_mode(port, 0);
    EXPECT_EQ(serial_get(port).driver, serial_driver::rs485);
    EXPECT_EQ(serial_get(port).sender, serial_sender::automatic);
    close(terminal);
    cw_uart_close(port);
}

TEST_F(SerialPorts, CanBeThoseOfTheHostAndUnplugged) {
    const int port = cw_uart_open("com9");
    for (int round = 0; round < 2; ++round) {
        while (!serial_attached(port)) {
            std::this_thread::yield();
        }
        cw_uart_write(port, 5, "to it");
        EXPECT_EQ(read_terminal(wire, 5), "to it");
        EXPECT_EQ(write(wire, "f", 1), 1);
        EXPECT_EQ(cw_uart_getc_timeout(port, 1000), 'f');
        close(wire);
        while (serial_attached(port)) {
            std::this_thread::yield();
        }
        plug_port();
    }
    cw_uart_close(port);
}

// A pseudo-terminal has no ninth bit: both ends write the marks.
TEST_F(SerialPorts, CarryMarksAsTheyAre) {
    const int port = cw_uart_open("com9");
    const serial_data settings = {9600, 8, 1, "marked", "none"};
    EXPECT_EQ(cw_uart_set_line(port, &settings), 0);
    while (!serial_attached(port)) {
        std::this_thread::yield();
    }
    const std::string marked("\xFF\0\x86\xFF\xFF", 5);
    cw_uart_write(port, marked.size(), marked.data());
    EXPECT_EQ(read_terminal(wire, marked.size()), marked);
    EXPECT_EQ(write(wire, marked.data(), marked.size()), ssize_t(marked.size()));
    for (const char byte : marked) {
        EXPECT_EQ(cw_uart_getc_timeout(port, 1000), uint8_t(byte));
    }
    cw_uart_close(port);
}

TEST_F(SerialPorts, RepeatABlock) {
    const int port = cw_uart_open("com5");
    const int terminal = attach("com5");
    uint32_t request[] = {8, 3, 20}; // length, count, ms
    cw_uart_ioctl(port, UART_REPEAT, request);
    EXPECT_EQ(cw_uart_dev_write(port, "sixsix", 6), -1);
    cw_uart_ioctl(port, UART_REPEAT, request);
    EXPECT_EQ(cw_uart_dev_write(port, "12345678", 8), 8);
    EXPECT_EQ(read_terminal(terminal, 24), "123456781234567812345678");
    cw_uart_write_repeat(port, 1, "x", 0xFFFFFFFF, 5);
    EXPECT_EQ(read_terminal(terminal, 10).substr(0, 10), "xxxxxxxxxx"); // and goes on
    cw_uart_write_repeat(port, 1, "y", 1, 5);
    std::string rest;
    while (rest.find('y') == rest.npos) {
        rest = read_terminal(terminal, 1);
        ASSERT_FALSE(rest.empty());
    }
    EXPECT_EQ(rest.find('y'), rest.size() - 1);
    close(terminal);
    cw_uart_close(port);
}

} // namespace
