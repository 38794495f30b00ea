/*
 * Two console commands that tie a session to a serial port until a key ends them. The session's
 * own task waits for keys while a companion thread writes to the same console: received bytes for
 * SERIAL, the modem lines for MDM_LIGHTS. The companion lives in an inner block, so that its
 * thread is gone before the port is closed.
 */
#include "platform/serialconsole.h"

#include "platform/command.h"
#include "platform/config.h"
#include "platform/errors.h"
#include "platform/log.h"
#include "platform/os.h"
#include "platform/serial.h"
#include "platform/uart.h"

#include <atomic>
#include <bit>
#include <cstring>
#include <string>

namespace {

constexpr int CTRL_D = 4;

// A port's number behind "COM", or 0 after an answer that tells why not.
int named_port(tn_session& session, const char* usage) {
    const char* name = tn_cmd_arguments(session);
    if (!*name) {
        console_printf("%s", usage);
        return 0;
    }
    // "COM3" gives 3. A name without the prefix gives -1, for which each caller prints its own
    // answer.
    return strncasecmp(name, "COM", 3) == 0 ? atoi(name + 3) : -1;
}

// What runs beside the session's own task, which waits for a key.
class companion {
  public:
    companion(int opened_port, void (companion::*work)()) : port(opened_port), run(work) {
        // Taken here, in the session's task, because the new thread has to write to this session's
        // console. The thread comes last, as it uses the other fields at once.
        output = OS_THREAD_STDOUT_GET();
        OS_THREAD_CREATE(&thread, "serial console", start, uintptr_t(this), 0, 16384, 10);
    }
    ~companion() {
        // The order matters: the flag goes up first, so that the loop ends once the cancelled read
        // returns. The wait then keeps the object alive until the thread has let go of it. The
        // port must still be open here.
        ended = true;
        cw_uart_ioctl(port, UART_CANCEL_READ, nullptr);
        OS_THREAD_DELETE_WAIT(&thread);
    }

    void copy_received() {
        while (!ended) {
            char buffer[512];
            // A count of 0 or less, as after a cancelled read, writes nothing and leads back to
            // the look at the flag.
            const int count = cw_uart_read(port, buffer, sizeof buffer);
            if (count > 0) {
                fwrite(buffer, 1, size_t(count), output);
                fflush(output);
            }
        }
    }

    void show_lines() {
        constexpr uint32_t commands[] = {UART_LINE1, UART_LINE2, UART_LINE3, UART_LINE4};
        while (!ended) {
            char signs[4];
            for (size_t i = 0; i < std::size(commands); ++i) {
                uint32_t level = 0;
                cw_uart_ioctl(port, commands[i], &level);
                signs[i] = level ? '+' : '-';
            }
            fprintf(output, "CTS%c DSR%c DCD%c RI%c\r\n", signs[0], signs[1], signs[2], signs[3]);
            fflush(output);
            OS_THREAD_SLEEP(1);
        }
    }

  private:
    // The thread's entry takes plain integers, so the object's address travels as one. After its
    // work the thread stays until the destructor deletes it.
    static void start(uintptr_t self, uintptr_t) {
        companion& own = *reinterpret_cast<companion*>(self);
        (own.*own.run)();
        OS_THREAD_AWAIT_DELETION();
    }

    int port;
    void (companion::*run)();
    FILE* output;
    std::atomic<bool> ended = false;
    OS_THREAD thread;
};

void join_port(int port, bool writing) {
    // Handles count from 0 and names from 1: handle 2 is shown as /tool/com3.
    const std::string device = "/tool/com" + std::to_string(port + 1);
    console_printf(">>>>>Serial Port Connection to %s\r\n>>>>>Ctrl-D to exit\r\n\n", device.c_str());
    uint32_t waits = 0;
    cw_uart_ioctl(port, UART_NO_BLOCKING, &waits);
    {
        companion receiver(port, &companion::copy_received);
        FILE* input = OS_THREAD_STDIN_GET();
        // An int, so that EOF stays distinct from each byte value. With a port that may only be
        // read, keys are swallowed until Ctrl-D or the end of input.
        for (int key; (key = fgetc(input)) != EOF && key != CTRL_D;) {
            if (writing) {
                cw_uart_putc(port, key);
            }
            // A line feed goes out first and the carriage return after it.
            if (writing && key == '\n') {
                cw_uart_putc(port, '\r');
            }
        }
    }
    console_printf("\r\n\n");
    log_printf(LOG_DEBUG, "SER_SET: exit serial IO function\n");
}

void serial_command(tn_session& session) {
    const int number = named_port(session, "Please specify a serial port (eg com1)\r\n");
    serial_data settings;
    int usage = 0;
    if (number <= 0) {
        if (number < 0) {
            console_printf("Please specify the port by COM name eg COM1\r\n");
        }
        return;
    }
    if (ser_set_get_port(number, &settings, &usage) != 0) {
        console_printf("Illegal port specified %s/%d\r\n", tn_cmd_arguments(session), number);
        return;
    }
    const bool both_ways = usage == SERIAL_PPP || usage == SERIAL_GENERAL;
    // For a text-in-image port the message is just a notice, and the command goes on with reading
    // alone. The other refused types end below.
    if (!both_ways) {
        const char* refusal = usage == SERIAL_TEXT_IN_IMAGE
                                  ? "Serial READ only allowed on %s type serial port\r\n"
                                  : "Serial IO not allowed on %s type serial port\r\n";
        console_printf(refusal, ser_mode_name(usage));
    }
    if (!both_ways && usage != SERIAL_TEXT_IN_IMAGE) {
        return;
    }
    const int port = cw_uart_open(("COM" + std::to_string(number)).c_str());
    join_port(port, both_ways);
    cw_uart_close(port);
}

void lights_command(tn_session& session) {
    const int number = named_port(session, "Usage: mdm_lights COMn\r\n");
    if (number == 0) {
        return;
    }
    // The ports come as a bit mask, and the number of set bits is the highest COM number accepted:
    // 0x0F allows COM1 to COM4. The -1 of a name without "COM" fails the same range check.
    const int available = std::popcount(ser_set_ports());
    if (number < 1 || number > available) {
        console_printf("Invalid port number - 1 - %d available\r\n", available);
        return;
    }
    const std::string device = "COM" + std::to_string(number);
    const int port = cw_uart_open(device.c_str());
    if (port < 0) {
        console_printf("Failed to open %s\r\n", device.c_str());
        return;
    }
    {
        companion lights(port, &companion::show_lines);
        // One key, whichever it is, or the end of input closes the display.
        fgetc(OS_THREAD_STDIN_GET());
    }
    cw_uart_close(port);
    console_printf("Exit mdm_lights test\r\n");
}

} // namespace

void serial_commands_init() {
    tn_cmd_add("SERIAL", serial_command, "");
    tn_cmd_add("MDM_LIGHTS", lights_command, "Display staus of modem control lines\r\n");
}
