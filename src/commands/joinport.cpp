// SERIAL joins the session to one of the unit's serial ports, MDM_LIGHTS shows the lines at its other end.

#include "base/text.h"
#include "commands/builtin.h"
#include "commands/session.h"
#include "drivers/uart.h"
#include "hub/cmdline.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/serial.h"

#include <bit>

namespace {

constexpr int CONTROL_D = 4;
constexpr int POLL_MS = 50;

// Until the operator types Ctrl-D or has left.
void join(console_session& session, int uart, bool may_write) {
    FILE* output = OS_THREAD_STDOUT_GET();
    int last = 0;
    for (;;) {
        const int typed = session.next(POLL_MS);
        if (typed == console_session::AT_END || typed == CONTROL_D) {
            return;
        }
        if (typed >= 0 && may_write) {
            if (typed == '\n' && last != '\r') {
                cw_uart_putc(uart, '\r');
            }
            cw_uart_putc(uart, typed);
            last = typed;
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
        ser_set_apply_port(port);
        console_printf(">>>>>Serial Port Connection to %s\r\n>>>>>Ctrl-D to exit\r\n\n", words[1].c_str());
        join(*session, uart, may_write);
        cw_uart_close(uart);
        console_printf("\r\n\n");
        log_printf(LOG_DEBUG, "SER_SET: exit serial IO function\n");
    }
}

// The other end's lines, until a key is pressed.
void show_lines(console_session& session, int uart) {
    constexpr uart_command lines[] = {UART_LINE1, UART_LINE2, UART_LINE3, UART_LINE4};
    int typed;
    do {
        char signs[std::size(lines)];
        for (size_t i = 0; i < std::size(lines); ++i) {
            uint32_t level = 0;
            cw_uart_ioctl(uart, lines[i], &level);
            signs[i] = level ? '+' : '-';
        }
        console_printf("CTS%c DSR%c DCD%c RI%c\r\n", signs[0], signs[1], signs[2], signs[3]);
        typed = session.next(OS_MS_PER_TICK());
    } while (typed < 0 && typed != console_session::AT_END);
}

void lights_command(tn_session& record) {
    const std::vector<std::string> words = cmd_words(record.line);
    console_session* session = console_session::current();
    if (words.size() < 2 || !session) {
        console_printf("Usage: mdm_lights COMn\r\n");
        return;
    }
    const int available = std::popcount(ser_set_ports());
    const int port = str_nicmp(words[1], "COM", 3) == 0 ? std::atoi(words[1].c_str() + 3) : 0;
    if (port < 1 || port > available) {
        console_printf("Invalid port number - 1 - %d available\r\n", available);
        return;
    }
    const int uart = cw_uart_open(words[1].c_str());
    if (uart < 0) {
        console_printf("Failed to open %s\r\n", words[1].c_str());
        return;
    }
    show_lines(*session, uart);
    cw_uart_close(uart);
    console_printf("Exit mdm_lights test\r\n");
}

} // namespace

void port_commands_init() {
    tn_cmd_add("MDM_LIGHTS", lights_command, "Display staus of modem control lines\r\n");
    tn_cmd_add("SERIAL", serial_command, "COM<n> Talk to a device on a serial port");
}
