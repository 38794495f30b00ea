#include "net/netmgr.h"

#include "base/ip4.h"
#include "base/text.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "board/ownnetwork.h"
#include "board/resolver.h"
#include "board/sockets.h"
#include "hub/config.h"
#include "net/ethernetport.h"
#include "net/line/dialup.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "unit/records.h"

#include <algorithm>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr auto HOST_CYCLE = 5s;
constexpr uint32_t MULTICAST = 0xE0000000;
constexpr uint32_t MULTICAST_MASK = 0xF0000000;
constexpr uint32_t LINK_LOCAL = 0xA9FE;

std::mutex& lock = *new std::mutex;
std::vector<std::unique_ptr<ethernet_port>>& ports = *new std::vector<std::unique_ptr<ethernet_port>>;
std::vector<uint32_t>& fixed_name_servers = *new std::vector<uint32_t>;

bool shows_host() {
    return options.own_network.empty();
}

// Ports live for ever once they are in the list.
ethernet_port* find_port(const std::string& name) {
    std::lock_guard guard(lock);
    const auto found = std::ranges::find(ports, name, &ethernet_port::name);
    return found == ports.end() ? nullptr : found->get();
}

// The interface of the host's default route, else the first with an address, else loopback.
std::string host_port(const std::vector<host_interface>& all) {
    const auto usable = [](const host_interface& one) { return one.up && !one.addresses.empty(); };
    for (const host_route& route : host_routes()) {
        const auto found = std::ranges::find(all, route.interface, &host_interface::name);
        if (route.destination == 0 && route.gateway != 0 && found != all.end() && usable(*found)) {
            return found->name;
        }
    }
    const auto found =
        std::ranges::find_if(all, [&](const host_interface& one) { return usable(one) && !one.loopback; });
    return found == all.end() ? "lo" : found->name;
}

std::string enabled_port() {
    const uint32_t enabled = boot_data_in_force().ether_mask;
    for (int port = 0; port < config.ethernet_ports && port < 2; ++port) {
        const std::string name = "eth" + std::to_string(port);
        if (enabled >> port & 1 && net_device_ready(name) == 1) {
            return name;
        }
    }
    return enabled & 3 ? "eth0" : "lo0";
}

std::string interface_of(const std::string& name) {
    if (equal_without_case(name, "ethernet")) {
        return enabled_port();
    }
    if (name.starts_with("PPP_Link") && name.size() == 9) {
        return "ppp" + std::string(1, char(name[8] - 1));
    }
    return name == "Ether1" ? "eth0" : name == "Loopback" ? "lo0" : name;
}

uint32_t host_gateway(const std::string& interface) {
    for (const host_route& route : host_routes()) {
        if (route.destination == 0 && route.mask == 0 && route.interface == interface) {
            return route.gateway;
        }
    }
    return 0;
}

// One that others can reach, rather than one that the interface has chosen itself.
const host_interface::address* best_address(const host_interface& interface) {
    const auto routable = std::ranges::find_if(
        interface.addresses, [](const auto& address) { return address.own >> 16 != LINK_LOCAL; });
    return routable != interface.addresses.end() ? &*routable
           : interface.addresses.empty()         ? nullptr
                                                 : &interface.addresses[0];
}

void choose_default_route(const std::string& interface) {
    static std::mutex choosing;
    std::lock_guard guard(choosing);
    const auto replace = [&](const std::string& through, uint32_t gateway) {
        const bool done = route_add(0, 0, gateway, through);
        log_printf(LOG_DEBUG, "NETMGR: %s default route via %s/%s%s\n", done ? "Changed" : "Failed to add",
                   through.c_str(), ip4_text(gateway).c_str(), done ? "" : (": " + if_problem()).c_str());
    };
    uint32_t peer;
    if (const std::string line = net_ppp_connected(); !line.empty()) {
        if (if_peer(line, peer)) {
            replace(line, peer);
        } else {
            log_printf(LOG_DEBUG, "NETMGR: Failed to get PPP endpoint address\n");
        }
        return;
    }
    for (const char* name : {"eth0", "eth1"}) {
        const ethernet_port* port = find_port(name);
        if (const uint32_t gateway = port ? port->gateway() : 0) {
            replace(name, gateway);
            return;
        }
    }
    log_printf(LOG_DEBUG, "NETMGR: Warning: no available default gateway found after a change of %s\n",
               interface.c_str());
    route_del(0, 0);
    route_add(MULTICAST, MULTICAST_MASK, 0, "eth0");
}

void choose_name_servers() {
    const ethernet_port* port = find_port("eth0");
    const net_lease lease = (port ? port->lease() : std::nullopt).value_or(net_lease());
    std::lock_guard guard(lock);
    host_resolver_use(lease.name_servers.empty() ? fixed_name_servers : lease.name_servers, lease.domain);
}

void follow_change(const std::string& interface) {
    if (!shows_host()) {
        choose_default_route(interface);
        choose_name_servers();
    }
}

[[noreturn]] void watch_host() {
    for (net_addresses known;; os_sleep_for(HOST_CYCLE)) {
        net_addresses now;
        net_eth_addrs_get("eth0", now);
        if (now == known) {
            continue;
        }
        if (std::exchange(known, now).address) {
            net_went_down("eth0");
        }
        if (known.address) {
            net_went_up("eth0");
        }
    }
}

} // namespace

int net_device_ready(const std::string& name) {
    const std::string interface = interface_of(name);
    if (interface == "lo0") {
        return 1;
    }
    if (interface.starts_with("ppp")) {
        return net_ppp_ready(interface);
    }
    if (shows_host()) {
        return interface == "eth0" ? 1 : -1;
    }
    const ethernet_port* port = find_port(interface);
    return port ? port->is_up() : -1;
}

bool net_eth_addrs_get(const std::string& name, net_addresses& addresses) {
    const std::vector<host_interface> all = host_interfaces();
    const std::string wanted = interface_of(name);
    const std::string interface = wanted == "lo0"                    ? "lo"
                                  : wanted == "eth0" && shows_host() ? host_port(all)
                                                                     : wanted;
    const auto found = std::ranges::find(all, interface, &host_interface::name);
    const host_interface::address* best = found == all.end() ? nullptr : best_address(*found);
    if (!best) {
        return false;
    }
    const ethernet_port* port = find_port(wanted);
    addresses = {best->own, best->mask, port ? port->gateway() : host_gateway(interface)};
    return true;
}

bool net_link_addr_get(const std::string& name, uint32_t& address) {
    net_addresses addresses;
    if (!net_eth_addrs_get(name, addresses)) {
        return false;
    }
    address = addresses.address;
    return true;
}

int net_eth_media_active(const std::string& name) {
    const std::string interface = interface_of(name);
    if (interface == "lo0" || (interface == "eth0" && shows_host())) {
        return 1;
    }
    if_media media;
    return if_media_get(interface, media) ? media.active : -1;
}

bool net_eth_domain_info_get(const std::string& name, net_lease& lease) {
    const std::string interface = interface_of(name);
    if (shows_host()) {
        const std::string host = host_name();
        const size_t dot = std::min(host.find('.'), host.size());
        lease = {host.substr(0, dot), host.substr(std::min(dot + 1, host.size())), {}};
        return interface == "eth0" && boot_data_in_force().eth0_ip[0] == 0;
    }
    const ethernet_port* port = find_port(interface);
    const std::optional<net_lease> told = port ? port->lease() : std::nullopt;
    lease = told.value_or(net_lease());
    return told.has_value();
}

std::string net_system_name_get() {
    constexpr size_t LONGEST = 40;
    const cal_data unit = cal_data_in_force();
    std::string name = field_text(boot_data_in_force().site_id);
    if (name.empty() && !equal_without_case(field_text(unit.user_name), "Not_Calibrated")) {
        name = field_text(unit.user_name);
    }
    if (name.empty()) {
        name = field_text(unit.pcb_serial);
    }
    if (name.empty()) {
        name = ethernet_text(std::to_array(unit.eth0_mac));
        std::ranges::replace(name, ':', '-');
    }
    std::ranges::replace(name, ' ', '_');
    return std::string(utf8_cut(name, LONGEST));
}

std::string net_host_name_get() {
    if (shows_host()) {
        return host_name();
    }
    net_lease lease;
    std::string name = config.product_name;
    std::ranges::replace(name, ' ', '_');
    if (net_eth_domain_info_get("eth0", lease)) {
        name = lease.host_name.empty() ? name : lease.host_name;
        name += lease.domain.empty() ? "" : "." + lease.domain;
    }
    return name;
}

void net_manager_init() {
    interface_up.listen([](const std::string& interface) {
        follow_change(interface);
        net_ppp_route_add(interface);
    });
    interface_down.listen(follow_change);
    line_changed.listen([](const std::string& line, bool connected) {
        if (connected) {
            net_went_up(line);
        } else {
            net_went_down(line);
        }
    });
}

void net_ports_start(std::vector<port_plan> plans, std::vector<uint32_t> name_servers) {
    if (shows_host()) {
        zqthread_create("NETMGR_eth0", watch_host);
        return;
    }
    own_network_power_on();
    std::lock_guard guard(lock);
    fixed_name_servers = std::move(name_servers);
    for (port_plan& plan : plans) {
        ports.push_back(std::make_unique<ethernet_port>(std::move(plan)));
        ports.back()->start();
    }
}
