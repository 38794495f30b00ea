#include "net/ethernetport.h"

#include "base/ip4.h"
#include "base/text.h"
#include "board/chips/phy.h"
#include "drivers/phy.h"
#include "net/autoipd.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"

#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr auto CYCLE = 5s;
constexpr uint32_t USUAL_MASK = 0xFFFFFF00; // where the server tells none that can be right

uint32_t first_address(std::string_view list) {
    return ip4_address(str_take_word(list)).value_or(0);
}

std::string text_of(const net_addresses& addresses) {
    return ip4_text(addresses.address) + "/" + ip4_text(addresses.mask) +
           (addresses.gateway ? ", gateway " + ip4_text(addresses.gateway) : "");
}

if_media cable_of(const std::string& port) {
    if_media cable = {};
    if_media_get(port, cable);
    return cable;
}

net_lease lease_of(const dhcp_news& news) {
    net_lease lease = {news.option("hostname"), news.option("domain"), {}};
    const std::string servers = news.option("dns");
    for (std::string_view rest = servers; const uint32_t server = first_address(str_take_word(rest));) {
        lease.name_servers.push_back(server);
    }
    return lease;
}

} // namespace

bool ethernet_port::start() {
    return zqthread_create("NETMGR_" + plan.name, [this] { run(); });
}

uint32_t ethernet_port::gateway() const {
    std::lock_guard guard(lock);
    return current.gateway;
}

std::optional<net_lease> ethernet_port::lease() const {
    std::lock_guard guard(lock);
    return told;
}

bool ethernet_port::bring_up() {
    if (plan.mac != ethernet_address{} && !if_mac_set(plan.name, plan.mac)) {
        log_printf(LOG_DEBUG, "NETMGR: No MAC address set for %s: %s\n", plan.name.c_str(),
                   if_problem().c_str());
    }
    up = if_up_set(plan.name, true);
    return up;
}

void ethernet_port::set_line_mode() const {
    phy_record phy;
    phy.board_read = [this](int address, int reg) { return phy_chip_read(plan.name, address, reg); };
    phy.board_write = [this](int address, int reg, uint16_t value) {
        phy_chip_write(plan.name, address, reg, value);
    };
    if (initphy(phy) == 1) {
        phy_restart(phy, *plan.line_mode);
    }
}

void ethernet_port::run() {
    if (!bring_up()) {
        log_printf(LOG_ERROR, "NETMGR: Failed to set IF %s up: %s\n", plan.name.c_str(),
                   if_problem().c_str());
        while (!bring_up()) {
            os_sleep_for(CYCLE);
        }
    }
    if (plan.line_mode) {
        set_line_mode();
    }
    if (plan.link_local) {
        autoipd_start(plan.name, plan.last_link_local);
    }
    if (plan.fixed.address) {
        keep_fixed();
    } else {
        follow_server();
    }
}

void ethernet_port::keep_fixed() {
    while (!set_address(plan.fixed)) {
        os_sleep_for(CYCLE);
    }
    {
        std::lock_guard guard(lock);
        current = plan.fixed;
    }
    while (!cable_of(plan.name).active) {
        os_sleep_for(1s);
    }
    log_printf(LOG_DEBUG, "NETMGR: %s has %s\n", plan.name.c_str(), text_of(plan.fixed).c_str());
    net_went_up(plan.name);
}

void ethernet_port::follow_server() {
    dhcp_client client;
    std::string known_problem;
    for (if_media cable = {};;) {
        const uint32_t changes = cable.changes;
        cable = cable_of(plan.name);
        if (!client.runs()) {
            std::string problem;
            if (!cable.active || !client.start(plan.name, plan.host_name, problem)) {
                if (problem != known_problem) {
                    log_printf(LOG_ERROR, "NETMGR: DHCP failed for interface %s: %s\n", plan.name.c_str(),
                               problem.c_str());
                }
                known_problem = problem;
                os_sleep_for(1s);
                continue;
            }
        } else if (cable.active && cable.changes != changes) {
            client.ask_again(); // it may lead into another network now
        }
        if (const auto news = client.next(int(std::chrono::milliseconds(CYCLE).count()))) {
            take(*news);
        } else if (!client.runs()) {
            log_printf(LOG_ERROR, "NETMGR: The DHCP client of %s has ended\n", plan.name.c_str());
            os_sleep_for(CYCLE);
        }
    }
}

void ethernet_port::take(const dhcp_news& news) {
    if (news.event == "deconfig") {
        lose();
        return;
    }
    const uint32_t address = first_address(news.option("ip"));
    if ((news.event != "bound" && news.event != "renew") || address == 0) {
        log_printf(LOG_DEBUG, "NETMGR: No address from DHCP for %s (%s)\n", plan.name.c_str(),
                   news.event.c_str());
        return;
    }
    const uint32_t mask = first_address(news.option("subnet"));
    const net_addresses got = {address, mask != 0 && ip4_is_mask(mask) ? mask : USUAL_MASK,
                               first_address(news.option("router"))};
    if (set_address(got)) {
        std::unique_lock guard(lock);
        const bool known = got == std::exchange(current, got) && told == lease_of(news);
        told = lease_of(news);
        guard.unlock();
        log_printf(LOG_DEBUG, "NETMGR: DHCP %s for interface %s: %s\n", known ? "renewed" : "succeeded",
                   plan.name.c_str(), text_of(got).c_str());
        if (!known) {
            net_went_up(plan.name);
        }
    }
}

// In place of the present one, which is gone even when this fails.
bool ethernet_port::set_address(const net_addresses& wanted) {
    if (current.address == wanted.address && current.mask == wanted.mask) {
        return true;
    }
    if (current.address) {
        if_addr_del(plan.name, current.address);
        std::lock_guard guard(lock);
        current = {};
    }
    const bool done = if_addr_add(plan.name, wanted.address, wanted.mask, wanted.address | ~wanted.mask);
    const std::string problem = done ? "" : if_problem();
    if (problem != std::exchange(address_problem, problem) && !done) {
        log_printf(LOG_ERROR, "NETMGR: Error setting address %s on iface %s: %s\n",
                   ip4_text(wanted.address).c_str(), plan.name.c_str(), problem.c_str());
    }
    return done;
}

void ethernet_port::lose() {
    net_addresses before;
    {
        std::lock_guard guard(lock);
        before = std::exchange(current, {});
        told.reset();
    }
    if (before.address) {
        log_printf(LOG_DEBUG, "NETMGR: Deleting previous DHCP IP address (%s) and gateway route\n",
                   ip4_text(before.address).c_str());
        if_addr_del(plan.name, before.address);
        net_went_down(plan.name);
    }
}
