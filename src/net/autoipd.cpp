#include "net/autoipd.h"

#include "base/bytes.h"
#include "base/ip4.h"
#include "base/random.h"
#include "board/ethernet.h"
#include "board/interfaces.h"
#include "logs/seclog.h"
#include "net/interfaces.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <memory>
#include <random>
#include <utility>

namespace {

using namespace std::chrono_literals;
using steady = std::chrono::steady_clock; // the other hosts' time, too
using seconds = std::chrono::duration<double>;

constexpr uint32_t NETWORK = 0xA9FE0000;
constexpr uint32_t MASK = 0xFFFF0000;
constexpr int MANY_CONFLICTS = 9;
constexpr int PROBES = 3;
constexpr auto DEFENCE_INTERVAL = 10s;

std::atomic<uint16_t> latest = 0;
std::atomic<bool> keep_always = false;

// The first and the last 256 addresses are reserved.
bool may_be_taken(uint16_t host) {
    return host >> 8 != 0 && host >> 8 != 255;
}

struct arp_fields {
    uint16_t operation;
    ethernet_address sender_mac;
    uint32_t sender;
    uint32_t target;
};

constexpr size_t ARP_SIZE = 42;
constexpr uint8_t ARP_START[] = {0x08, 0x06, 0, 1, 0x08, 0, 6, 4}; // behind the two hardware addresses

using arp_frame = std::array<uint8_t, ARP_SIZE>;

arp_frame arp_request(const ethernet_address& mac, uint32_t sender, uint32_t target) {
    arp_frame frame = {};
    std::fill_n(frame.begin(), 6, uint8_t(0xFF));
    std::ranges::copy(mac, &frame[6]);
    std::ranges::copy(ARP_START, &frame[12]);
    frame[21] = 1;
    std::ranges::copy(mac, &frame[22]);
    store_be(&frame[28], sender);
    store_be(&frame[38], target);
    return frame;
}

bool read_arp(std::span<const uint8_t> frame, arp_fields& arp) {
    if (frame.size() < ARP_SIZE || memcmp(&frame[12], ARP_START, sizeof ARP_START) != 0) {
        return false;
    }
    arp.operation = load_be<uint16_t>(&frame[20]);
    std::copy_n(&frame[22], 6, arp.sender_mac.begin());
    arp.sender = load_be<uint32_t>(&frame[28]);
    arp.target = load_be<uint32_t>(&frame[38]);
    return arp.operation == 1 || arp.operation == 2;
}

class address_keeper {
  public:
    address_keeper(std::string name, uint16_t preferred) : interface(std::move(name)), host(preferred) {}

    void run() {
        while (!port.open(interface) || !if_mac(interface, mac)) {
            os_sleep_for(10s);
        }
        chooser.seed(load_be<uint32_t>(&mac[2]) ^ lfsr_rand32()); // units that start together differ
        if (host == 0) {
            choose();
        }
        for (;;) {
            wait_for_cable();
            if (!probe()) {
                ++conflicts;
                choose();
                continue;
            }
            conflicts = 0;
            claim();
            if (defend() == outcome::lost) {
                choose();
            }
        }
    }

  private:
    enum class heard { nothing, claim, probe };
    enum class outcome { lost, other_cable };

    uint32_t address() const { return NETWORK | host; }
    std::string text() const { return ip4_text(address()); }

    void choose() {
        do {
            host = uint16_t(chooser());
        } while (!may_be_taken(host));
    }

    seconds between(double least, double most) {
        return seconds(std::uniform_real_distribution(least, most)(chooser));
    }

    if_media cable() const {
        if_media media = {};
        if_media_get(interface, media);
        return media;
    }

    void wait_for_cable() const {
        while (!cable().active) {
            os_sleep_for(1s);
        }
    }

    // Until somebody else uses the address or wants to, or the time has come.
    heard listen(seconds time) {
        const auto end = steady::now() + std::chrono::duration_cast<steady::duration>(time);
        for (;;) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady::now()).count();
            uint8_t frame[64];
            const ssize_t size = port.receive(frame, int(std::max<int64_t>(left, 0)));
            arp_fields arp;
            if (size >= 0 && read_arp({frame, size_t(size)}, arp) && arp.sender_mac != mac) {
                if (arp.sender == address()) {
                    return heard::claim;
                }
                if (arp.operation == 1 && arp.sender == 0 && arp.target == address()) {
                    return heard::probe;
                }
            }
            if (left <= 0) {
                return heard::nothing;
            }
        }
    }

    void wait(seconds time) { os_sleep_for(std::chrono::duration_cast<os_clock::duration>(time)); }

    bool is_free_for(seconds time) {
        if (listen(time) == heard::nothing) {
            return true;
        }
        log_printf(LOG_DEBUG, "AUTOIPD: Conflict found for address %s, %s\n", text().c_str(),
                   keep_always ? "ignoring" : "reselecting");
        return keep_always;
    }

    bool probe() {
        log_printf(LOG_DEBUG, "AUTOIPD: Beginning address %s probe procedure\n", text().c_str());
        if (conflicts > MANY_CONFLICTS) {
            wait(between(0, 60));
        }
        wait(between(0, 1));
        for (int count = 1; count <= PROBES; ++count) {
            port.send(arp_request(mac, 0, address()));
            if (!is_free_for(count < PROBES ? between(1, 2) : 2s)) {
                return false;
            }
        }
        return true;
    }

    void announce() { port.send(arp_request(mac, address(), address())); }

    void claim() {
        log_printf(LOG_DEBUG, "AUTOIPD: Successfully claimed address %s, announcing\n", text().c_str());
        announce();
        wait(2s);
        announce();
        if (!if_addr_add(interface, address(), MASK, address() | ~MASK)) {
            log_printf(LOG_ERROR, "AUTOIPD: Error setting IP address: %s\n", if_problem().c_str());
        }
        latest = host;
        net_went_up(interface);
    }

    // Returns without the address.
    outcome defend() {
        steady::time_point defended = steady::now() - DEFENCE_INTERVAL - 1s;
        bool told = false;
        const uint32_t changes = cable().changes;
        while (cable().changes == changes || keep_always) {
            if (listen(1s) != heard::claim) {
                continue;
            }
            if (steady::now() - defended > DEFENCE_INTERVAL) {
                log_printf(LOG_DEBUG, "AUTOIPD: Conflict detected for address %s, sending defensive ARP\n",
                           text().c_str());
                announce();
                defended = steady::now();
                told = false;
            } else if (keep_always) {
                if (std::exchange(told, true)) {
                    continue;
                }
                seclog_zone_event(SECURITY_TO_DATABASE | SECURITY_TO_LOG, 0, "AutoIP address conflict",
                                  "AUTOIPD: Address conflict seen, refused to move in lockdown mode\n");
            } else {
                log_printf(LOG_DEBUG, "AUTOIPD: Conflict detected for address %s, relinquishing address\n",
                           text().c_str());
                give_up();
                return outcome::lost;
            }
        }
        log_printf(LOG_DEBUG, "AUTOIPD: Reprobing same address due to link status change\n");
        give_up();
        return outcome::other_cable;
    }

    void give_up() {
        if (!if_addr_del(interface, address())) {
            log_printf(LOG_DEBUG, "AUTOIPD: Error deleting IP address: %s\n", if_problem().c_str());
        }
    }

    const std::string interface;
    uint16_t host; // the last two numbers of the address
    arp_port port;
    ethernet_address mac = {};
    std::minstd_rand chooser;
    int conflicts = 0;
};

} // namespace

bool autoipd_start(const std::string& interface, uint16_t preferred) {
    if (preferred != 0 && !may_be_taken(preferred)) {
        log_printf(LOG_DEBUG, "AUTOIPD: Start address requested out of range, ignoring (%d.%d)\n",
                   preferred >> 8, preferred & 255);
        preferred = 0;
    }
    return zqthread_create("autoip:" + interface,
                           [=] { std::make_unique<address_keeper>(interface, preferred)->run(); });
}

uint16_t autoipd_address() {
    return latest;
}

void autoipd_keep_always(bool always) {
    keep_always = always;
}
