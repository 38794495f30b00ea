#include "bus/buscommands.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "bus/busdevices.h"
#include "bus/busstation.h"
#include "commands/mci.h"
#include "commands/session.h"
#include "fs/fileapi.h"
#include "hub/command.h"
#include "logs/logwriter.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

namespace {

// The units and their states

std::string io_words(const cbus_device& device) {
    const int digits = device.is_wide() ? 4 : 2;
    std::string text;
    if (device.has_inputs()) {
        text += strprintf(" [I/P = 0x%0*X,", digits, device.inputs);
    }
    if (device.has_outputs()) {
        text += strprintf(" [O/P = 0x%0*X]", digits, device.outputs);
    }
    return text;
}

// What a device says of itself may hold anything.
std::string identity_of(const std::vector<uint8_t>& status) {
    const std::string text(status.begin() + 1, status.begin() + 32);
    std::string shown = text.substr(0, text.find('\0'));
    std::ranges::replace_if(
        shown, [](char c) { return c < ' ' || c > '~'; }, '.');
    return shown;
}

void print_status(const cbus_device& device, int layout) {
    std::vector<uint8_t> status = device.status;
    status.resize(36);
    const auto print_version = [&](size_t at) { console_printf("version %x\r\n", status[at]); };
    switch (layout) {
    case bus_device_type::recorder:
        print_version(33);
        console_printf("%s\r\nMode = %d\r\n", identity_of(status).c_str(), status[0]);
        break;
    case bus_device_type::io_unit:
        print_version(9);
        console_printf("%s\r\nStatus Data: [%02X,%02X,%02X,%02X,%02X,%02X,%02X]\r\n",
                       io_words(device).c_str(), status[0], status[1], status[2], status[3], status[4],
                       status[5], status[6]);
        break;
    case bus_device_type::interface:
        print_version(1);
        break;
    case bus_device_type::keyboard:
        print_version(9);
        console_printf("priorities [%d][%d][%d][%d][%d][%d][%d][%d]\r\n", status[0], status[1], status[2],
                       status[3], status[4], status[5], status[6], status[7]);
        break;
    default:
        console_printf("Unknown status type\r\n");
    }
}

void units_command(tn_session&) {
    const std::vector<cbus_device> devices = cbus_devices();
    if (devices.empty()) {
        console_printf("485BUS: No Cbus units online\r\n");
        return;
    }
    console_printf("485BUS: Number of units online %d\r\n", int(devices.size()));
    for (const cbus_device& device : devices) {
        console_printf("%-3d is ", device.address);
        if (const bus_device_type* type = bus_type(device.type)) {
            console_printf("%-15s\r\n", type->name);
            print_status(device, type->layout);
        } else {
            console_printf("UNKNOWN TYPE : %d\r\n", device.type);
        }
    }
}

void status_command(tn_session&) {
    const std::vector<cbus_device> devices = cbus_devices();
    if (devices.empty()) {
        console_printf("485BUS: No Cbus units detected\r\n");
        return;
    }
    console_printf("485BUS: Number of units detected %d\r\n", int(devices.size()));
    for (const cbus_device& device : devices) {
        if (const std::string words = io_words(device); !words.empty()) {
            console_printf("%-3d%s\r\n", device.address, words.c_str());
        }
    }
}

// The messages that go over the bus: for the console until a key is pressed, or for a file

constexpr size_t MOST_UNSHOWN = 1000;
constexpr int POLL_MS = 50;
std::mutex lock;
std::deque<std::string> unshown;
std::atomic<bool> in_use = false;

line_queue& logged = *new line_queue;
std::string log_file; // empty: none
std::atomic<bool> cut_off = false;
constexpr int64_t LARGEST_LOG = 1 << 30;

std::string line_of(const bus_message& message, bool sent) {
    std::string line = strprintf("%s %3d > %3d  %02X %-18s", sent ? "sent    " : "received", message.source,
                                 message.destination, message.opcode, bus_command_name(message.command()));
    for (const uint8_t byte : message.data) {
        line += ' ' + hex_byte(byte);
    }
    return line;
}

void collect(const bus_message& message, bool sent) {
    std::lock_guard guard(lock);
    if (unshown.size() < MOST_UNSHOWN) {
        unshown.push_back(line_of(message, sent));
    }
}

void show_messages(console_session& session) {
    int typed;
    do {
        std::unique_lock guard(lock);
        const std::deque<std::string> lines = std::exchange(unshown, {});
        guard.unlock();
        for (const std::string& line : lines) {
            console_printf("%s\r\n", line.c_str());
        }
        typed = session.next(POLL_MS);
    } while (typed < 0 && typed != console_session::AT_END);
}

void log_message(const bus_message& message, bool sent) {
    if (!cut_off) {
        logged.put(line_of(message, sent) + "\r\n");
    }
}

// A device has no size, and a drive that isn't there now will tell later.
bool has_room(const std::string& file) {
    sys::file_status status;
    const int64_t free = fs_get_free_space(file.c_str());
    return free < 0 || (free >= fs_get_total_size(file.c_str()) / 8 &&
                        (sys::stat(file.c_str(), &status) != 0 || status.size < LARGEST_LOG));
}

bool write_log(std::string& text) {
    std::unique_lock guard(lock);
    const std::string file = log_file;
    guard.unlock();
    if (file.empty() || cut_off) {
        return true;
    }
    if (!has_room(file)) {
        cut_off = true;
        errlog_printf("The log of the bus was cut off: there is no more room for %s", file.c_str());
        return true;
    }
    return log_append(file.c_str(), text);
}

void monitor_command(tn_session&) {
    console_session* session = console_session::current();
    if (!session) {
        return;
    }
    if (in_use.exchange(true)) {
        console_printf("485 MONITOR or PROTOCOL ANALYSER is currently in use, cannot connect\r\n\n");
        return;
    }
    bus_watch(collect);
    show_messages(*session);
    bus_watch({});
    in_use = false;
}

int check_module(const mci_message& message) {
    const auto text = mci_get_field(message, 2);
    if (!text) {
        return mci_missing(1);
    }
    const auto address = leading_number(*text);
    if (!address) {
        return mci_invalid(1);
    }
    if (!cbus_attach(*address)) {
        return mci_answer("CBUS_CHECK", "NONE");
    }
    const cbus_device device = cbus_get_device(*address);
    const bus_device_type* type = bus_type(device.type);
    return mci_answer("CBUS_CHECK", strprintf("%s\\%d", type ? type->name : "UNKNOWN", device.online));
}

} // namespace

bool bus_log_begin(const std::string& file) {
    bus_log_end();
    std::string nothing;
    if (!has_room(file) || !log_append(file.c_str(), nothing) || in_use.exchange(true)) {
        return false;
    }
    cut_off = false;
    std::unique_lock guard(lock);
    log_file = file;
    guard.unlock();
    static std::once_flag started;
    std::call_once(started, [] { log_writer_start("buslog", logged, write_log); });
    bus_watch(log_message);
    return true;
}

bool bus_log_end() {
    std::unique_lock guard(lock);
    if (log_file.empty()) {
        return true;
    }
    guard.unlock();
    bus_watch({});
    const bool is_written = logged.flush(LOG_STOP_MS) && !cut_off;
    guard.lock();
    log_file.clear();
    in_use = false;
    return is_written;
}

void bus_commands_init() {
    tn_cmd_add_exact("485 UNITS", units_command, "Show the units on the peripheral bus");
    tn_cmd_add_exact("485 STATUS", status_command, "Show the inputs and outputs on the peripheral bus");
    tn_cmd_add("485 MON", monitor_command, "Show what goes over the peripheral bus, until a key is pressed");
    tn_cmd_add("485 PA", monitor_command, "The same");
    mci_add(mci_table::main, {{"CBUS_CHECK", check_module}});
}
