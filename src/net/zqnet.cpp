#include "net/zqnet.h"

#include "base/ip4.h"
#include "base/text.h"
#include "base/utf8.h"
#include "board/hostfile.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "drivers/phy.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/autoipd.h"
#include "net/ethernetport.h"
#include "net/hostrd.h"
#include "net/line/connectionprofiles.h"
#include "net/line/dialup.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

constexpr int PORTS = 2;
constexpr int LINES = std::extent_v<decltype(boot_data::dial)>; // PPP_Link1 is on COM1, and so on
constexpr size_t LONGEST_HOST_NAME = 40;
constexpr uint32_t LINK_LOCAL = 0xA9FE0000;
constexpr uint32_t BYTES_OF_A_LINE_BASE = 15; // both ends of all lines have addresses within 16
constexpr int LINE_BAUD = 115200;
constexpr size_t LONGEST_MODEM = 9; // of the codes that modems are known by

// What the network told each port
struct dhcp_result {
    std::atomic<uint32_t> ip;
    std::atomic<uint32_t> gateway;
    std::atomic<uint32_t> subnet;
    sv_text<80> dns;
};
std::array<dhcp_result, PORTS> dhcp;

sv_text<32> autoip_device; // empty: eth0; "disabled", or an interface
std::atomic<uint16_t> autoip_last;
std::atomic<uint32_t> autoip_conflicts_ignore;
std::array<std::atomic<uint32_t>, PORTS> mtu;

// The host's network stack looks after these itself.
std::atomic<uint32_t> arp_cache_size, ether_rtto, tcp_reass_limit, tcp_resume_timeout;

struct stored_port {
    ip4_bytes boot_data::*ip;
    ip4_bytes boot_data::*gateway;
    ip4_bytes boot_data::*subnet;
    uint8_t (cal_data::*mac)[6];
};
constexpr stored_port stored[PORTS] = {
    {&boot_data::eth0_ip, &boot_data::eth0_gateway, &boot_data::eth0_subnet, &cal_data::eth0_mac},
    {&boot_data::eth1_ip, &boot_data::eth1_gateway, &boot_data::eth1_subnet, &cal_data::eth1_mac},
};

std::string port_name(int port) {
    return "eth" + std::to_string(port);
}

int port_number(const std::string& interface) {
    return interface == "eth0" ? 0 : interface == "eth1" ? 1 : -1;
}

net_addresses stored_addresses(const stored_port& port) {
    const boot_data boot = boot_data_in_force();
    const auto read = [&](ip4_bytes boot_data::*field) { return load_be<uint32_t>(boot.*field); };
    return {read(port.ip), read(port.subnet), read(port.gateway)};
}

bool wants_link_local(int port) {
    const std::string device = autoip_device.get();
    return device.empty() ? port == 0 : device == port_name(port);
}

// Three bits of the boot record: 10, 100 or 1000 Mbit/s, and the highest for full duplex.
std::optional<uint16_t> line_mode_of(int port) {
    constexpr uint16_t speeds[] = {0, 0, PHY_100, PHY_1000};
    const uint32_t mode = boot_data_in_force().ether_mask >> (8 + 3 * port) & 7;
    return mode ? std::optional(uint16_t(speeds[mode & 3] | (mode & 4 ? PHY_FULL_DUPLEX : 0))) : std::nullopt;
}

port_plan plan_of(int port) {
    port_plan plan;
    plan.name = port_name(port);
    const std::string suffix = port == 0 ? "" : "-G";
    plan.host_name = utf8_cut(net_system_name_get(), LONGEST_HOST_NAME - suffix.size());
    plan.host_name += suffix;
    plan.mac = std::to_array(cal_data_in_force().*stored[port].mac);
    if (plan.mac[0] == 0xFF) {
        plan.mac = {}; // never set
    }
    plan.line_mode = line_mode_of(port);
    plan.fixed = zqnet_usable_addresses(stored_addresses(stored[port]));
    plan.link_local = wants_link_local(port);
    plan.last_link_local = autoip_last;
    return plan;
}

void start_ports() {
    const boot_data boot = boot_data_in_force();
    std::vector<port_plan> plans;
    for (int port = 0; port < std::min(config.ethernet_ports, PORTS); ++port) {
        if (boot.ether_mask >> port & 1) {
            plans.push_back(plan_of(port));
        }
    }
    std::vector<uint32_t> name_servers;
    for (const auto& server : {boot.dns_primary, boot.dns_secondary}) {
        if (const uint32_t address = load_be<uint32_t>(server)) {
            name_servers.push_back(address);
        }
    }
    net_ports_start(std::move(plans), std::move(name_servers));
}

void start_lines() {
    const boot_data boot = boot_data_in_force();
    const uint32_t base = load_be<uint32_t>(boot.ppp_ip);
    for (int line = 0; line < LINES; ++line) {
        if (!(ser_set_ppp_ports() >> line & 1)) {
            continue;
        }
        const std::string name = "ppp" + std::to_string(line);
        const std::string device = "/tool/com" + std::to_string(line + 1);
        const uint32_t local = (base & ~BYTES_OF_A_LINE_BASE) + 1 + uint32_t(line);
        const uint32_t remote = (base | BYTES_OF_A_LINE_BASE) - uint32_t(line) - 1;
        log_printf(LOG_DEBUG, "ZQNET: configure %s for PPP operation (link%d)\n", device.c_str(), line);
        if (net_ppp_add(name, device, LINE_BAUD,
                        field_text(boot.dial[line].modem).substr(0, LONGEST_MODEM)) != 0 ||
            net_ppp_addrs_set(name, local, remote) != 0 || net_ppp_start(name, net_host_name_get) != 0) {
            log_printf(LOG_DEBUG, "ZQNET: Error starting PPP connection manager on %s\n", name.c_str());
        }
    }
}

std::string full_name(const net_lease& lease) {
    constexpr size_t LONGEST = 78; // both together
    if (lease.host_name.size() + lease.domain.size() > LONGEST) {
        return "domain.name.was.too.long";
    }
    return lease.host_name + (lease.domain.empty() ? "" : "." + lease.domain);
}

void tell_user(const std::string& interface) {
    static std::atomic<uint32_t> told;
    net_addresses own;
    if (!options.own_network.empty() && interface == "eth0" && net_eth_addrs_get(interface, own) &&
        told.exchange(own.address) != own.address) {
        host_say("The unit is at http://" + ip4_text(own.address) + "/ in the network of " +
                 options.own_network + ".");
    }
}

void record_port(const std::string& interface) {
    const int port = port_number(interface);
    net_addresses addresses;
    if (port < 0 || !net_eth_addrs_get(interface, addresses)) {
        return;
    }
    net_lease lease;
    if (!net_eth_domain_info_get(interface, lease)) {
        return;
    }
    dhcp[port].ip = addresses.address;
    dhcp[port].gateway = addresses.gateway;
    dhcp[port].subnet = addresses.mask;
    dhcp[port].dns.set(full_name(lease));
    const std::string prefix = port == 0 ? "dhcp_" : "dhcp_eth1_";
    for (const char* name : {"ip", "gateway", "subnet", "ip_str", "gateway_str", "subnet_str", "dns"}) {
        sysvar_changed((prefix + name).c_str());
    }
    log_printf(LOG_DEBUG, "ZQNET: %s DHCP configuration: %s/%s, gateway %s, name \"%s\"\n", interface.c_str(),
               ip4_text(addresses.address).c_str(), ip4_text(addresses.mask).c_str(),
               ip4_text(addresses.gateway).c_str(), full_name(lease).c_str());
}

// The next start begins with the same one.
void record_link_local(const std::string&) {
    const uint16_t address = autoipd_address();
    if (address != 0 && autoip_last.exchange(address) != address) {
        sysvar_changed("autoip_last_addr");
        sysvar_changed("autoip_full_addr");
    }
}

uint32_t link_local_address() {
    const uint16_t taken = autoipd_address();
    return LINK_LOCAL | (taken ? taken : autoip_last.load());
}

void create_link_local_settings() {
    create_sysvars<SV_NETWORK>({
        {"autoip_device_override", autoip_device},
        {"autoip_last_addr", autoip_last, 0},
        {"autoip_full_addr", sv_ip_number(link_local_address, {}), SV_NO_STORE},
        {"autoip_conflicts_ignore", autoip_conflicts_ignore, 0,
         [] { autoipd_keep_always(autoip_conflicts_ignore != 0); }},
    });
    if (safe_mode() == SAFE_MODE_OFF) { // the ports start before the other settings are read
        for (const char* name : {"autoip_device_override", "autoip_last_addr", "autoip_conflicts_ignore"}) {
            read_sysvar_from_disk(name);
        }
    }
}

// Each address is there as a number and as a text.
void create_address(const std::string& name, const std::function<uint32_t()>& get,
                    const std::function<void(uint32_t)>& set) {
    create_sysvar(SV_NETWORK, {name, sv_ip_number(get, set), SV_NO_STORE});
    create_sysvar(SV_NETWORK, {name + "_str", sv_ip_text(get, set), SV_NO_STORE});
}

void create_stored_address(const std::string& name, ip4_bytes boot_data::*field) {
    create_address(
        name, [=] { return load_be<uint32_t>(boot_data_pending().*field); },
        [=](uint32_t address) { boot_address_set(field, address); });
}

void create_told_address(const std::string& name, const std::atomic<uint32_t>& address) {
    create_address(name, [&] { return address.load(); }, {});
}

void create_port_settings(int port) {
    const std::string told = port == 0 ? "dhcp_" : "dhcp_eth1_";
    create_told_address(told + "ip", dhcp[port].ip);
    create_told_address(told + "gateway", dhcp[port].gateway);
    create_told_address(told + "subnet", dhcp[port].subnet);
    create_stored_address(port == 0 ? "ether_ip" : "eth1_ip", stored[port].ip);
    create_stored_address(port == 0 ? "gateway0" : "gateway_eth1", stored[port].gateway);
    create_stored_address(port == 0 ? "subnet0" : "subnet_eth1", stored[port].subnet);
    const auto mac = [port](int index) { return uint32_t((cal_data_in_force().*stored[port].mac)[index]); };
    const auto set_mtu = [port] {
        constexpr uint32_t MOST = 1500, LEAST = 68, FOR_TOO_LITTLE = 1436;
        mtu[port] = mtu[port] < LEAST ? FOR_TOO_LITTLE : std::min(mtu[port].load(), MOST);
        if (!options.own_network.empty() && !if_mtu_set(port_name(port), int(mtu[port]))) {
            log_printf(LOG_ERROR, "NETMGR: Error setting MTU of eth%d: %s\n", port, if_problem().c_str());
        }
    };
    create_sysvars<SV_NETWORK>({
        {told + "dns", dhcp[port].dns, SV_READ_ONLY | SV_NO_STORE},
        {port == 0 ? "mac_address" : "mac_address_eth1", sv_get_array(6, mac), SV_NO_STORE},
        {port == 0 ? "ether_mtu" : "ether1_mtu", mtu[port], 1500, set_mtu},
    });
}

void create_settings() {
    for (int port = 0; port < std::min(config.ethernet_ports, PORTS); ++port) {
        create_port_settings(port);
    }
    create_stored_address("dns_primary", &boot_data::dns_primary);
    create_stored_address("dns_secondary", &boot_data::dns_secondary);
    create_address("vlan1_ip", [] { return 0u; }, {}); // no product has a VLAN
    create_address("vlan1_subnet", [] { return 0u; }, {});
    create_sysvars<SV_NETWORK>({
        {"own_network", sv_get([] { return uint32_t(!options.own_network.empty()); }), SV_NO_STORE},
        {"closed_ip_capable", sv_get([] { return 0u; }), SV_NO_STORE},
        {"arp_cache_size", arp_cache_size, 256},
        {"ether_rtto", ether_rtto, 250}, // milliseconds
        {"tcp_reass_limit", tcp_reass_limit, 0},
        {"tcp_resume_timeout", tcp_resume_timeout, 0},
    });
}

// Without a mask it is that of the address's class.
uint32_t usual_mask(uint32_t address) {
    return address >> 31 == 0 ? 0xFF000000 : address >> 30 == 2 ? 0xFFFF0000 : 0xFFFFFF00;
}

std::string mail_lines(int port) {
    const std::string name = "Eth" + std::to_string(port) + " ";
    const auto line = [&](const char* what, const std::string& value) {
        return name + what + ": " + value + "<br>\r\n";
    };
    const net_addresses own = stored_addresses(stored[port]);
    if (own.address != 0 && own.address == dhcp[port].ip) { // else it could not be had
        return line("IP address", ip4_text(own.address)) + line("gateway address", ip4_text(own.gateway)) +
               line("subnet mask", ip4_text(own.mask));
    }
    if (dhcp[port].ip == 0) {
        return name + "DHCP configuration selected<br>\r\n" + name + "DHCP negotiation in progress<br>\r\n";
    }
    const std::string dns = dhcp[port].dns.get();
    return line("IP address", ip4_text(dhcp[port].ip)) + (dns.empty() ? "" : line("DNS system name", dns)) +
           line("Gateway address", ip4_text(dhcp[port].gateway)) +
           line("Subnet mask", ip4_text(dhcp[port].subnet));
}

} // namespace

void zqnet_init() {
    net_manager_init();
    connection_profiles_init();
    hostrd_init();
    create_link_local_settings();
    create_settings();
    net_connect_handler_add(record_port);
    net_connect_handler_add(record_link_local);
    net_connect_handler_add(tell_user); // who reads it finds all of this
    start_ports();
    start_lines();
}

net_addresses zqnet_usable_addresses(net_addresses own) {
    if (own.address == 0) {
        return {};
    }
    if (!ip4_is_mask(own.mask)) {
        log_printf(LOG_ERROR, "ZQNET: Error - invalid subnet : %s/%s (Gateway: %s) using DHCP instead\n",
                   ip4_text(own.address).c_str(), ip4_text(own.mask).c_str(), ip4_text(own.gateway).c_str());
        return {};
    }
    own.mask = own.mask ? own.mask : usual_mask(own.address);
    if (own.gateway && (own.gateway ^ own.address) & own.mask) {
        log_printf(LOG_ERROR, "ZQNET: Error - invalid gateway : %s/%s (Gateway: %s) disable gateway\n",
                   ip4_text(own.address).c_str(), ip4_text(own.mask).c_str(), ip4_text(own.gateway).c_str());
        own.gateway = 0;
    }
    return own;
}

int zqnet_socket_interface(int socket) {
    ip_endpoint local;
    if (!socket_local(socket, local)) {
        return -1;
    }
    if (local.address >> 24 == 127) {
        return 0;
    }
    for (int port = 0; port < PORTS; ++port) {
        uint32_t own = 0;
        net_link_addr_get(port_name(port), own);
        if (local.address == own || local.address == dhcp[port].ip ||
            local.address == stored_addresses(stored[port]).address) {
            return port + 1;
        }
    }
    return -1;
}

std::string zqnet_addresses_html() {
    const boot_data boot = boot_data_in_force();
    std::string text;
    for (int port = 0; port < std::min(config.ethernet_ports, PORTS); ++port) {
        text += boot.ether_mask >> port & 1 ? mail_lines(port) : "";
    }
    return text + "PPP IP address : " + address_text(boot.ppp_ip) + "<br>\r\n";
}
