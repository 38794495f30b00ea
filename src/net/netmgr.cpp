#include "net/netmgr.h"

#include "base/text.h"
#include "board/interfaces.h"
#include "board/sockets.h"
#include "unit/records.h"

#include <algorithm>

namespace {

// The interface of the host's default route, else the first with an address, else loopback.
const host_interface* own_interface(const std::vector<host_interface>& all) {
    const auto usable = [](const host_interface& one) { return one.up && !one.addresses.empty(); };
    for (const host_route& route : host_routes()) {
        const auto found = std::ranges::find(all, route.interface, &host_interface::name);
        if (route.destination == 0 && route.gateway != 0 && found != all.end() && usable(*found)) {
            return &*found;
        }
    }
    for (const bool loopback : {false, true}) {
        const auto found = std::ranges::find_if(
            all, [&](const host_interface& one) { return usable(one) && one.loopback == loopback; });
        if (found != all.end()) {
            return &*found;
        }
    }
    return nullptr;
}

} // namespace

int net_device_ready(const std::string& name) {
    const bool known = equal_without_case(name, "ethernet") || name == "Ether1" || name == "eth0" ||
                       name == "Loopback" || name == "lo0";
    return known ? 1 : name.starts_with("PPP_Link") || name.starts_with("ppp") ? 0 : -1;
}

bool net_link_addr_get(const std::string& name, uint32_t& address) {
    const std::vector<host_interface> all = host_interfaces();
    const host_interface* own = net_device_ready(name) == 1 ? own_interface(all) : nullptr;
    if (!own) {
        return false;
    }
    address = own->addresses[0].own;
    return true;
}

std::string net_system_name_get() {
    return boot_data_in_force().site_id;
}

std::string net_host_name_get() {
    return host_name();
}

// The host's interfaces are there before the unit starts and stay.
void net_connect_handler_add(net_handler) {}
void net_disconnect_handler_add(net_handler) {}
