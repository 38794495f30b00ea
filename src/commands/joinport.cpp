// SERIAL joins the session to one of the unit's serial ports.

#include "commands/builtin.h"
#include "commands/session.h"
#include "platform/cmdline.h"
#include "platform/os.h"
#include "platform/serial.h"
#include "platform/text.h"
#include "platform/uart.h"

namespace {

constexpr int CONTROL_D = 4;
constexpr int POLL_MS = 50;

// Until the operator types Ctrl-D or has left.
void join(console_session& session, int uart, bool may_write) {
    FILE* output = OS_THREAD_STDOUT_GET();
    for (;;) {
        const int typed = session.next(POLL_MS);
        if (typed == console_session::AT_END || typed == CONTROL_D) {
            return;
        }
        if (typed >= 0 && may_write) {
            cw_uart_putc(uart, typed);
        }
        for (int received; (received = cw_uart_getc(uart)) >= 0;) {
            std::fputc(received, output);
        }
        std::fflush(output);
    }
}

void serial_command(tn_session& record) {
    const std::vector<std::string> words = cmd_words(record.line);
    console_session* session = console_session::current();
    if (words.size() < 2 || !session) {
        console_printf("Please specify a serial port (eg com1)\r\n");
        return;
    }
    if (words[1].size() != 4 || str_nicmp(words[1], "COM", 3) != 0) {
        console_printf("Please specify the port by COM name eg COM1\r\n");
        return;
    }
    const int port = words[1][3] - '0';
    int usage = SERIAL_DISABLED;
    serial_data settings;
    if (port < 1 || port > SERIAL_PORTS || ser_set_get_port(port, &settings, &usage) != 0) {
        console_printf("Illegal port specified %s/%d\r\n", words[1].c_str(), port);
        return;
    }
    const bool may_write = usage == SERIAL_PPP || usage == SERIAL_GENERAL;
    if (!may_write && usage != SERIAL_TEXT_IN_IMAGE) {
        console_printf("Serial IO not allowed on %s type serial port\r\n", ser_mode_name(usage));
        return;
    }
    if (!may_write) {
        console_printf("Serial READ only allowed on %s type serial port\r\n", ser_mode_name(usage));
    }
    const int uart = cw_uart_open(words[1].c_str());
    if (uart >= 0) {
        console_printf("Connected to %s, Ctrl-D ends\r\n", words[1].c_str());
        join(*session, uart, may_write);
        cw_uart_close(uart);
    }
}

} // namespace

void port_commands_init() {
    tn_cmd_add("SERIAL", serial_command, "COM<n> Talk to a device on a serial port");
}
