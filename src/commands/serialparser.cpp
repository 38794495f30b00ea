#include "commands/serialparser.h"

#include "base/files.h"
#include "commands/console.h"
#include "drivers/uart.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <chrono>
#include <string>

namespace {

constexpr auto LEAST_PAUSE = std::chrono::milliseconds(100); // between two "+" that count
constexpr int LONGEST_WAIT_TICKS = 3000;                     // for a line that takes no output

ssize_t read_line(void* cookie, char* buffer, size_t size) {
    return sys::read(int(intptr_t(cookie)), buffer, size);
}

// The port takes what fits; a long listing waits for the line.
ssize_t write_line(void* cookie, const char* data, size_t size) {
    size_t done = 0;
    for (int waited = 0; done < size && waited < LONGEST_WAIT_TICKS;) {
        const ssize_t written = sys::write(int(intptr_t(cookie)), data + done, size - done);
        if (written < 0) {
            return 0;
        }
        done += size_t(written);
        waited = written > 0 ? 0 : waited + 1;
        if (written == 0) {
            OS_THREAD_SLEEP(1);
        }
    }
    return ssize_t(done);
}

FILE* line_stream(int file, const char* mode) {
    const cookie_io_functions_t calls = {read_line, write_line, nullptr, nullptr};
    FILE* stream = fopencookie(reinterpret_cast<void*>(intptr_t(file)), mode, calls);
    if (stream && *mode == 'r') {
        std::setvbuf(stream, nullptr, _IONBF, 0);
    }
    return stream;
}

void set_waiting(int file, bool waits) {
    uint32_t no_blocking = waits ? 0 : 1;
    sys::ioctl(file, UART_NO_BLOCKING, &no_blocking);
}

void run_session(tn_service service, std::string_view user = "") {
    tn_session session;
    session.service = service;
    user.copy(session.user, sizeof session.user - 1);
    switch (boot_data_in_force().access & 3) {
    case ACCESS_PASSWORD:
        session.state = TN_USER_NAME;
        break;
    case ACCESS_OFF:
        console_printf("\nCOMPRS: serial command parser disabled\n");
        return;
    default:
        session.state = TN_LOGGED_IN;
    }
    process_telnet_requests(session);
    console_printf("\nCOMPRS: exit serial command parser\n");
}

// Waits for the third "+" that counts: one typed at once behind another does not.
void wait_for_switch(FILE* input) {
    auto last_plus = std::chrono::steady_clock::time_point();
    for (int count = 0; count < 3;) {
        const int character = std::fgetc(input);
        if (character == EOF) {
            std::clearerr(input);
            OS_THREAD_SLEEP(10);
        } else if (character != '+') {
            count = 0;
        } else {
            const auto now = std::chrono::steady_clock::now();
            count += count == 0 || now - last_plus > LEAST_PAUSE;
            last_plus = now;
        }
    }
}

void parser_task(int port) {
    const std::string path = "/tool/com" + std::to_string(port);
    log_printf(LOG_DEBUG, "COMPRS: Command Parser starting on %s\n", path.c_str());
    const int file = sys::open(path.c_str(), sys::open_read | sys::open_write);
    if (file < 0) {
        log_printf(LOG_ERROR, "COMPRS: Error opening %s\n", path.c_str());
        return;
    }
    ser_set_apply_port(port);
    OS_THREAD_STDIN_SET(line_stream(file, "r"));
    OS_THREAD_STDOUT_SET(line_stream(file, "w"));
    for (;;) {
        set_waiting(file, true);
        wait_for_switch(OS_THREAD_STDIN_GET());
        set_waiting(file, false);
        logger_enable_output(false);
        run_session(tn_service::serial);
        std::fflush(OS_THREAD_STDOUT_GET());
        logger_enable_output(true);
    }
}

void reader_task() {
    FILE* input = sys::fopen("/tool/spipe/cmdinpipe", "r");
    FILE* output = sys::fopen("/tool/nil", "w");
    if (!input || !output) {
        log_printf(LOG_ERROR, "COMPRS: Error opening cmdinpipe\n");
        return;
    }
    std::setvbuf(input, nullptr, _IONBF, 0);
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
    run_session(tn_service::internal, "The unit"); // its log would tell of a stranger at each start
    std::fclose(input);
    std::fclose(output);
}

} // namespace

void serial_parser_start(int port) {
    zqthread_create("READER", reader_task);
    if (port > 0) {
        zqthread_create("Command parser", [port] { parser_task(port); });
    }
}
