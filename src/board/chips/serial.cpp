#include "board/chips/serial.h"

#include "base/number.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/options.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <linux/serial.h>
#include <mutex>
#include <optional>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;
constexpr auto PATIENCE = std::chrono::seconds(1); // with a reader that has stopped reading
constexpr int WATCHLESS_WAIT_MS = 100;
constexpr int UNPLUGGED_WAIT_MS = 1000;
constexpr uint32_t SIGNALS_IN = SERIAL_CTS | SERIAL_DSR | SERIAL_DCD | SERIAL_RI;

struct serial_line {
    int file = -1;      // the pseudo-terminal's master, or the host's port while it is plugged
    std::string device; // the other end, or the host's port
    bool of_host = false;
    std::atomic<bool> attached = false;
    std::vector<uint8_t> sending;
    std::vector<uint8_t> receiving;
    steady::time_point sent;             // when the other end last took something
    steady::time_point taken;            // when the firmware last took something
    bool ignored = false;                // the other end is open, but nobody reads
    std::atomic<bool> ninth_bit = false; // sent and received as the parity; else marks travel as they are

    std::mutex lock; // what follows, and a change of the host's port
    serial_settings settings;
    uint32_t driven = SERIAL_DTR | SERIAL_RTS;
    std::optional<uint32_t> held; // signals in, set on board.sock
};

std::array<serial_line, SERIAL_LINES>& lines = *new std::array<serial_line, SERIAL_LINES>;
int wake_event = -1;
int open_watch = -1; // tells that somebody opened one of the terminals
serial_user user;

// Only a port with a wire has parity.
bool use_parity_as_mark(int file, termios format) {
    format.c_cflag |= PARENB | CMSPAR;
    if (tcsetattr(file, TCSANOW, &format) != 0 || tcgetattr(file, &format) != 0 ||
        !(format.c_cflag & PARENB)) {
        return false;
    }
    format.c_iflag |= INPCK | PARMRK;
    return tcsetattr(file, TCSANOW, &format) == 0;
}

bool apply_format(serial_line& line) {
    termios format;
    if (tcgetattr(line.file, &format) != 0) {
        return false;
    }
    const serial_settings& wanted = line.settings;
    cfmakeraw(&format);
    format.c_iflag &= ~tcflag_t(INPCK);
    format.c_cflag &= ~tcflag_t(CSIZE | CSTOPB | PARENB | PARODD | CMSPAR | CRTSCTS);
    format.c_cflag |= CLOCAL | CREAD | (wanted.data_bits == 7 ? CS7 : CS8);
    format.c_cflag |= wanted.stop_bits == 2 ? CSTOPB : 0;
    format.c_cflag |= wanted.parity == 'O' ? PARENB | PARODD : wanted.parity == 'E' ? PARENB : 0;
    format.c_cflag |= wanted.hardware_handshake ? CRTSCTS : 0;
    format.c_iflag |= wanted.software_handshake ? IXON | IXOFF : 0;
    if (cfsetspeed(&format, wanted.baud) != 0 || tcsetattr(line.file, TCSANOW, &format) != 0) {
        return false;
    }
    line.ninth_bit = wanted.parity == 'M' && line.of_host && use_parity_as_mark(line.file, format);
    return true;
}

// An adapter that doesn't know RS485 turns its line driver by itself.
void apply_signals(const serial_line& line) {
    serial_rs485 bus = {};
    if (line.settings.driver == serial_driver::rs485 && line.settings.sender == serial_sender::automatic) {
        bus.flags = SER_RS485_ENABLED | SER_RS485_RTS_ON_SEND;
    }
    ioctl(line.file, TIOCSRS485, &bus);
    for (const auto& [signal, pin] : {std::pair(SERIAL_DTR, TIOCM_DTR), std::pair(SERIAL_RTS, TIOCM_RTS)}) {
        ioctl(line.file, line.driven & signal ? TIOCMBIS : TIOCMBIC, &pin);
    }
    ioctl(line.file, line.driven & SERIAL_BREAK ? TIOCSBRK : TIOCCBRK);
}

bool open_host_port(serial_line& line) {
    std::lock_guard guard(line.lock);
    line.file = open(line.device.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (line.file < 0 || !isatty(line.file)) {
        errno = line.file < 0 ? errno : ENOTTY;
        close(std::exchange(line.file, -1));
        return false;
    }
    apply_format(line);
    apply_signals(line);
    return true;
}

void close_host_port(serial_line& line) {
    std::lock_guard guard(line.lock);
    close(std::exchange(line.file, -1));
}

bool open_terminal(serial_line& line, const std::string& link) {
    line.file = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (line.file < 0 || grantpt(line.file) != 0 || unlockpt(line.file) != 0) {
        return false;
    }
    line.device = ptsname(line.file);
    const int terminal = open(line.device.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
    if (terminal < 0 || !apply_format(line)) {
        return false;
    }
    close(terminal); // from here on the master tells whether anybody is there
    return symlink(line.device.c_str(), link.c_str()) == 0;
}

// What the last reader left must not greet the next one.
void drop_unread(const serial_line& line) {
    const int terminal = open(line.device.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    tcflush(line.file, TCOFLUSH); // on its way
    if (terminal >= 0) {
        tcflush(terminal, TCIFLUSH); // and arrived
        close(terminal);
    }
}

bool is_attached(serial_line& line) {
    if (line.file < 0) {
        return open_host_port(line);
    }
    pollfd state = {line.file, 0, 0};
    poll(&state, 1, 0);
    return !(state.revents & (POLLHUP | POLLERR | POLLNVAL));
}

void update_attached(serial_line& line) {
    const bool attached = is_attached(line);
    if (line.attached && !attached) {
        line.sending.clear();
        if (line.of_host) {
            close_host_port(line);
        } else {
            drop_unread(line);
        }
    }
    line.attached = attached;
}

void receive(serial_line& line, int number) {
    for (;;) {
        if (line.receiving.empty()) {
            uint8_t buffer[4096];
            const ssize_t count = read(line.file, buffer, sizeof buffer);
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

// Sends a marked byte, or all plain ones up to the next; returns how many of the bytes to send that were. The
// parity may change only when what was sent before has left.
ssize_t write_with_ninth_bit(serial_line& line) {
    constexpr uint8_t ESCAPE = 0xFF;
    const std::vector<uint8_t>& bytes = line.sending;
    const auto is_mark = [&](size_t at) {
        return at + 2 < bytes.size() && bytes[at] == ESCAPE && bytes[at + 1] == 0;
    };
    const bool marked = is_mark(0);
    std::vector<uint8_t> words;
    size_t done = marked ? 3 : 0;
    if (marked) {
        words.push_back(bytes[2]);
    }
    for (; !marked && done < bytes.size() && !is_mark(done); done += bytes[done] == ESCAPE ? 2 : 1) {
        words.push_back(bytes[done]);
    }
    termios format;
    tcgetattr(line.file, &format);
    format.c_cflag = marked ? format.c_cflag | PARODD : format.c_cflag & ~tcflag_t(PARODD);
    tcsetattr(line.file, TCSADRAIN, &format);
    const ssize_t count = write(line.file, words.data(), words.size());
    return count == ssize_t(words.size()) ? ssize_t(std::min(done, bytes.size())) : -1;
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
        const ssize_t count = line.ninth_bit ? write_with_ninth_bit(line)
                                             : write(line.file, line.sending.data(), line.sending.size());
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
        if (line.file < 0 && wait < 0) {
            wait = UNPLUGGED_WAIT_MS;
        }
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
            waits[size_t(number)] = {line.attached ? line.file : -1, events, 0};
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

// "9600 8N1 RS485, DTR RTS CTS DSR DCD"
std::string line_text(int number) {
    constexpr const char* drivers[] = {"RS232", "RS485", "RS422"};
    constexpr const char* names[] = {"DTR", "RTS", "BREAK", "CTS", "DSR", "DCD", "RI"};
    const serial_settings settings = serial_get(number);
    std::string text = std::to_string(settings.baud) + " " + std::to_string(settings.data_bits) +
                       settings.parity + std::to_string(settings.stop_bits) + " " +
                       drivers[int(settings.driver)] + ",";
    const uint32_t signals = serial_signals(number);
    for (size_t i = 0; i < std::size(names); ++i) {
        text += signals >> i & 1 ? std::string(" ") + names[i] : "";
    }
    return text;
}

std::string serial_control(const std::vector<std::string>& words) {
    const int number = words.size() > 1 ? whole_number(words[1]).value_or(0) - 1 : -1;
    if (number < 0 || number >= SERIAL_LINES || words.size() % 2 != 0) {
        return "";
    }
    constexpr std::pair<const char*, uint32_t> names[] = {
        {"cts", SERIAL_CTS}, {"dsr", SERIAL_DSR}, {"dcd", SERIAL_DCD}, {"ri", SERIAL_RI}};
    uint32_t signals = serial_signals(number) & SIGNALS_IN;
    for (size_t i = 2; i < words.size(); i += 2) {
        const auto named = std::ranges::find(names, words[i], &std::pair<const char*, uint32_t>::first);
        if (named == std::end(names)) {
            return "";
        }
        signals = words[i + 1] == "0" ? signals & ~named->second : signals | named->second;
    }
    if (words.size() > 2) {
        serial_line& line = lines[size_t(number)];
        std::lock_guard guard(line.lock);
        line.held = signals;
    }
    return line_text(number);
}

} // namespace

bool serial_lines_open(std::string& problem) {
    if (lines[0].file >= 0) {
        return true;
    }
    const std::string folder = options.data + "/serial";
    bool made = host_make_folder(folder);
    for (int number = 0; number < SERIAL_LINES; ++number) {
        serial_line& line = lines[size_t(number)];
        const std::string link = folder + "/com" + std::to_string(number + 1);
        unlink(link.c_str());
        if (const auto given = options.serial.find(number + 1); given != options.serial.end()) {
            line.of_host = true;
            line.device = given->second;
            if (!open_host_port(line)) {
                problem = "COM" + std::to_string(number + 1) + ": " + line.device +
                          " is no serial port that can be used: " + strerror(errno) + ".";
                return false;
            }
            close_host_port(line); // the firmware's process opens it
        } else {
            made = made && open_terminal(line, link);
        }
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
        if (!line.of_host && inotify_add_watch(open_watch, line.device.c_str(), IN_OPEN) < 0) {
            close(open_watch);
            open_watch = -1;
            break;
        }
    }
    control_add("serial N [cts|dsr|dcd|ri 0|1]...", serial_control);
    kernel::thread_start("serial lines", serve_lines);
}

void serial_wake() {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t count = write(wake_event, &one, sizeof one);
}

bool serial_attached(int line) {
    return lines[size_t(line)].attached;
}

serial_settings serial_get(int number) {
    serial_line& line = lines[size_t(number)];
    std::lock_guard guard(line.lock);
    return line.settings;
}

bool serial_set(int number, const serial_settings& settings) {
    serial_line& line = lines[size_t(number)];
    std::lock_guard guard(line.lock);
    line.settings = settings;
    if (line.file < 0) {
        return true; // unplugged: they are used when it comes back
    }
    if (line.of_host) {
        apply_signals(line);
    }
    return apply_format(line);
}

uint32_t serial_signals(int number) {
    serial_line& line = lines[size_t(number)];
    std::lock_guard guard(line.lock);
    int pins = 0;
    if (line.held) {
        return line.driven | *line.held;
    }
    if (!line.of_host) { // whoever opens the other end is ready, and nothing there rings
        return line.driven | (line.attached ? SERIAL_CTS | SERIAL_DSR | SERIAL_DCD : 0);
    }
    ioctl(line.file, TIOCMGET, &pins);
    return line.driven | (pins & TIOCM_CTS ? SERIAL_CTS : 0) | (pins & TIOCM_DSR ? SERIAL_DSR : 0) |
           (pins & TIOCM_CAR ? SERIAL_DCD : 0) | (pins & TIOCM_RNG ? SERIAL_RI : 0);
}

void serial_drive(int number, serial_signal signal, bool on) {
    serial_line& line = lines[size_t(number)];
    std::lock_guard guard(line.lock);
    line.driven = on ? line.driven | signal : line.driven & ~signal;
    if (line.of_host) {
        apply_signals(line);
    }
}
