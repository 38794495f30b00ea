#include "board/chips/serial.h"

#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/options.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <termios.h>
#include <unistd.h>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;
constexpr auto PATIENCE = std::chrono::seconds(1); // with a reader that has stopped reading
constexpr int WATCHLESS_WAIT_MS = 100;

struct serial_line {
    int master = -1;
    std::string device;
    std::atomic<bool> attached = false;
    std::vector<uint8_t> sending;
    std::vector<uint8_t> receiving;
    steady::time_point sent;  // when the other end last took something
    steady::time_point taken; // when the firmware last took something
    bool ignored = false;     // the other end is open, but nobody reads
};

std::array<serial_line, SERIAL_LINES> lines;
int wake_event = -1;
int open_watch = -1; // tells that somebody opened one of the terminals
serial_user user;

bool open_line(serial_line& line, const std::string& link) {
    line.master = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (line.master < 0 || grantpt(line.master) != 0 || unlockpt(line.master) != 0) {
        return false;
    }
    line.device = ptsname(line.master);
    const int terminal = open(line.device.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
    termios settings;
    if (terminal < 0 || tcgetattr(terminal, &settings) != 0) {
        return false;
    }
    cfmakeraw(&settings);
    cfsetspeed(&settings, B115200);
    tcsetattr(terminal, TCSANOW, &settings);
    close(terminal); // from here on the master tells whether anybody is there
    unlink(link.c_str());
    return symlink(line.device.c_str(), link.c_str()) == 0;
}

// What the last reader left must not greet the next one.
void drop_unread(const serial_line& line) {
    const int terminal = open(line.device.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    tcflush(line.master, TCOFLUSH); // on its way
    if (terminal >= 0) {
        tcflush(terminal, TCIFLUSH); // and arrived
        close(terminal);
    }
}

void update_attached(serial_line& line) {
    pollfd state = {line.master, 0, 0};
    poll(&state, 1, 0);
    const bool attached = !(state.revents & POLLHUP);
    if (line.attached && !attached) {
        line.sending.clear();
        drop_unread(line);
    }
    line.attached = attached;
}

void receive(serial_line& line, int number) {
    for (;;) {
        if (line.receiving.empty()) {
            uint8_t buffer[4096];
            const ssize_t count = read(line.master, buffer, sizeof buffer);
            if (count <= 0) {
                return;
            }
            line.receiving.assign(buffer, buffer + count);
            line.taken = steady::now();
        }
        const size_t taken = user.received(number, line.receiving);
        line.receiving.erase(line.receiving.begin(), line.receiving.begin() + ptrdiff_t(taken));
        if (taken) {
            line.taken = steady::now();
        } else if (steady::now() - line.taken >= PATIENCE) {
            line.receiving.clear();
        }
        if (!line.receiving.empty()) {
            return;
        }
    }
}

void send(serial_line& line, int number) {
    for (;;) {
        if (line.sending.empty()) {
            std::array<uint8_t, 4096> buffer;
            const size_t count = user.take(number, buffer);
            if (count == 0) {
                return;
            }
            if (!line.attached || line.ignored) {
                continue;
            }
            line.sending.assign(buffer.begin(), buffer.begin() + ptrdiff_t(count));
            line.sent = steady::now();
        }
        const ssize_t count = write(line.master, line.sending.data(), line.sending.size());
        if (count > 0) {
            line.sending.erase(line.sending.begin(), line.sending.begin() + count);
            line.sent = steady::now();
        } else if (steady::now() - line.sent >= PATIENCE) {
            line.ignored = true;
            line.sending.clear();
        } else {
            return;
        }
    }
}

int wait_time() {
    int wait = open_watch < 0 ? WATCHLESS_WAIT_MS : -1;
    for (const serial_line& line : lines) {
        if (!line.sending.empty() || !line.receiving.empty()) {
            wait = WATCHLESS_WAIT_MS;
        }
    }
    return wait;
}

void serve_lines() {
    std::array<pollfd, SERIAL_LINES + 2> waits;
    for (;;) {
        for (int number = 0; number < SERIAL_LINES; ++number) {
            serial_line& line = lines[size_t(number)];
            update_attached(line);
            receive(line, number);
            send(line, number);
            short events = line.receiving.empty() ? POLLIN : 0;
            if (!line.sending.empty() || line.ignored) {
                events |= POLLOUT;
            }
            waits[size_t(number)] = {line.attached ? line.master : -1, events, 0};
        }
        waits[SERIAL_LINES] = {wake_event, POLLIN, 0};
        waits[SERIAL_LINES + 1] = {open_watch, POLLIN, 0};
        poll(waits.data(), waits.size(), wait_time());

        for (size_t number = 0; number < SERIAL_LINES; ++number) {
            lines[number].ignored = lines[number].ignored && !(waits[number].revents & POLLOUT);
        }
        uint8_t events[4096];
        while (read(open_watch, events, sizeof events) > 0) {
        }
        [[maybe_unused]] const ssize_t count = read(wake_event, events, sizeof(uint64_t));
    }
}

} // namespace

bool serial_lines_open(std::string& problem) {
    if (lines[0].master >= 0) {
        return true;
    }
    const std::string folder = options.data + "/serial";
    bool made = host_make_folder(folder);
    for (int number = 0; number < SERIAL_LINES; ++number) {
        made = made && open_line(lines[size_t(number)], folder + "/com" + std::to_string(number + 1));
    }
    if (!made) {
        problem = "The serial lines can't be made in " + folder + ": " + strerror(errno) + ".";
    }
    return made;
}

void serial_lines_start(const serial_user& driver) {
    user = driver;
    wake_event = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    open_watch = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    for (const serial_line& line : lines) {
        if (inotify_add_watch(open_watch, line.device.c_str(), IN_OPEN) < 0) {
            close(open_watch);
            open_watch = -1;
            break;
        }
    }
    kernel::thread_start("serial lines", serve_lines);
}

void serial_wake() {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t count = write(wake_event, &one, sizeof one);
}

bool serial_attached(int line) {
    return lines[size_t(line)].attached;
}
