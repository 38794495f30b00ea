#include "bus/busmaster.h"

#include "bus/buscommands.h"
#include "bus/busdevices.h"
#include "bus/buskeyboard.h"
#include "bus/busstation.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/thread.h"

#include <algorithm>
#include <chrono>
#include <string_view>

using namespace std::chrono_literals;

namespace {

constexpr uint8_t OWN_TYPE = 39;
constexpr uint8_t VERSION = 1;
constexpr std::string_view IDENTITY = "NOVQ CBUS 1.0 (001)";
constexpr int MASTERS_ADDRESS = 16; // the only one at which a recorder is the master

enum mode_flag : uint8_t { JOINING = 1, NO_FREE_ADDRESS = 2, NOT_MASTER = 4 };

std::atomic<int32_t> cbus_address;
std::atomic<int32_t> cbus_master;

// The bus's thread alone
uint8_t mode = NO_FREE_ADDRESS | NOT_MASTER;

bool tell_status(const bus_message& message) {
    constexpr size_t TYPE = 32;
    std::vector<uint8_t> status(36);
    status[0] = mode;
    std::ranges::copy(IDENTITY, status.begin() + 1);
    status[TYPE] = OWN_TYPE;
    status[TYPE + 1] = VERSION;
    bus_reply(message, BUS_STATUS_DATA, std::move(status));
    cbus_heard(message.source);
    return true;
}

// Joining

bool is_free(int address) {
    constexpr auto ANSWER_WAIT = 1400ms;
    const auto asked = os_clock::now();
    const auto has_answered = [&] { return bus_heard_since(address, asked); };
    bus_send(uint8_t(address), BUS_REQACK | BUS_REQUEST_STATUS);
    bus_serve(ANSWER_WAIT, has_answered);
    return !has_answered();
}

// The wanted one, another of its sixteen, or any.
uint8_t find_free_address(int wanted) {
    if (is_free(wanted)) {
        return uint8_t(wanted);
    }
    const int block = wanted & 0xF0;
    for (int address = std::max(block, 1); address < std::min(block + 16, int(BUS_NO_ADDRESS)); ++address) {
        if (address != wanted && is_free(address)) {
            return uint8_t(address);
        }
    }
    for (int address = 1; address < BUS_NO_ADDRESS; ++address) {
        if ((address & 0xF0) != block && is_free(address)) {
            return uint8_t(address);
        }
    }
    return BUS_NO_ADDRESS;
}

// Until nobody new answers
void find_devices() {
    for (size_t before = SIZE_MAX, known = 0; known != before;) {
        before = known;
        bus_send(BUS_EVERYBODY, BUS_REQUEST_STATUS);
        bus_serve(500ms);
        known = cbus_devices().size();
    }
}

bool has_other_master() {
    const std::vector<cbus_device> devices = cbus_devices();
    return std::ranges::any_of(devices, [](const cbus_device& device) {
        const bool may_be_master =
            device.type == 0x20 || device.type == 0x80 ||
            (device.type >= 33 && device.type <= 39 && device.address == MASTERS_ADDRESS);
        return may_be_master && device.address < bus_own_address();
    });
}

void join() {
    const int wanted = cbus_address;
    cbus_set_own_address(BUS_NO_ADDRESS);
    cbus_set_broadcast_ack(false);
    mode = JOINING;
    const uint8_t address = find_free_address(wanted);
    cbus_set_own_address(address);
    if (address == BUS_NO_ADDRESS) {
        mode = NO_FREE_ADDRESS | NOT_MASTER;
        log_printf(LOG_ERROR, "CBUS: all addresses of the bus are taken\n");
        return;
    }
    const bool is_candidate = cbus_master != 0 && wanted == MASTERS_ADDRESS;
    if (is_candidate) {
        find_devices();
    }
    const bool is_master = is_candidate && !has_other_master();
    mode = is_master ? 0 : NOT_MASTER;
    cbus_set_broadcast_ack(is_master);
    log_printf(LOG_DEBUG, "CBUS: address %d, %s\n", address, is_master ? "master" : "slave");
}

// Every second

// Addresses of I/O units, which may be plugged in at any time. Three rounds are quick.
class address_scan {
  public:
    bool step() { // whether it has sent something
        if (--delay > 0) {
            return false;
        }
        bus_send(uint8_t(address), BUS_REQUEST_STATUS);
        address = address == 98 ? 160 : address == 175 ? 96 : address + 1;
        rounds += address == 96;
        delay = rounds < 3 ? 2 : 20;
        return true;
    }

  private:
    int address = 96;
    int rounds = 0;
    int delay = 1; // seconds
};

class silence_check {
  public:
    bool is_under_way() const { return address != 0; }

    void begin() {
        address = bus_next_silent(address_before);
        address_before = address;
        failures = 0;
        if (address != 0) {
            ask();
        }
    }

    void go_on() {
        if (bus_heard_since(address, asked)) {
            address = 0;
        } else if (os_clock::now() - asked >= 3s) {
            no_answer();
        }
    }

  private:
    void ask() {
        asked = os_clock::now();
        bus_send(uint8_t(address), BUS_REQUEST_STATUS);
    }

    void no_answer() {
        constexpr int MOST_FAILURES = 10;
        if (cbus_get_device(address).online && ++failures < MOST_FAILURES) {
            log_printf(LOG_DEBUG, "CBUSG: is %d alive ?\n", address);
            ask();
            return;
        }
        bus_remove(address);
        address = 0;
    }

    int address = 0;
    int address_before = 0;
    int failures = 0;
    os_clock::time_point asked;
};

// Until the port serves something else
void look_after_devices() {
    address_scan scan;
    silence_check check;
    while (bus_port_is_free()) {
        bus_serve(1s);
        bus_refresh_links();
        if (check.is_under_way()) {
            check.go_on();
        } else if (!scan.step()) {
            check.begin();
        }
    }
}

void run() {
    for (;;) {
        if (bus_port_is_free() && bus_open()) {
            join();
            look_after_devices();
            bus_close();
        }
        os_sleep_for(1s);
    }
}

} // namespace

void cbus_init() {
    create_sysvars<SV_SYSTEM>({
        {"cbus_address", cbus_address, MASTERS_ADDRESS, sv_within(1, BUS_NO_ADDRESS - 1)},
        {"cbus_master", cbus_master, 1, sv_on_off},
    });
    bus_commands_init();
}

void cbus_start(uint32_t services) {
    cbus_register_handler(BUS_REQUEST_STATUS, tell_status);
    bus_devices_init(services & BUS_IO_UNITS);
    if (services & BUS_KEYBOARDS) {
        bus_keyboard_init();
    }
    bus_services_init(services);
    zqthread_create("CBUS", run, 4);
}
