#include "reports/ownaddresses.h"

#include "base/ip4.h"
#include "hub/config.h"
#include "net/netmgr.h"
#include "reports/mail.h"
#include "unit/records.h"

#include <algorithm>

namespace {

struct port_addresses {
    const ip4_bytes& own;
    const ip4_bytes& gateway;
    const ip4_bytes& subnet;
};

std::string port_lines(int port, const port_addresses& fixed) {
    const std::string name = "Eth" + std::to_string(port);
    const uint32_t wanted = load_be<uint32_t>(fixed.own);
    uint32_t address = wanted;
    if (!net_link_addr_get("eth" + std::to_string(port), address) && wanted == 0) {
        return name + " DHCP configuration selected<br>\r\n" + name + " DHCP negotiation in progress<br>\r\n";
    }
    std::string lines = mail_line(name + " IP address", ip4_text(address));
    if (address == wanted) {
        lines += mail_line(name + " gateway address", address_text(fixed.gateway)) +
                 mail_line(name + " subnet mask", address_text(fixed.subnet));
    }
    return lines;
}

} // namespace

std::string own_address_lines() {
    const boot_data site = boot_data_in_force();
    const port_addresses ports[] = {{site.eth0_ip, site.eth0_gateway, site.eth0_subnet},
                                    {site.eth1_ip, site.eth1_gateway, site.eth1_subnet}};
    std::string lines;
    for (int port = 0; port < std::min(config.ethernet_ports, int(std::size(ports))); ++port) {
        lines += site.ether_mask >> port & 1 ? port_lines(port, ports[port]) : "";
    }
    return lines + mail_line("PPP IP address ", address_text(site.ppp_ip));
}
