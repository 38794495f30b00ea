#include "net/hostrd.h"

#include "base/ip4.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/line/connectionprofiles.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace {

constexpr size_t LONGEST_NAME = 32;
constexpr uint32_t LOOPBACK = 0x7F000001;

struct host_entry {
    std::string name;
    std::atomic<uint32_t> address; // that of "HOME" may change

    host_entry(std::string_view host, uint32_t ip) : name(utf8_cut(host, LONGEST_NAME)), address(ip) {}
    host_entry(const host_entry& other) : name(other.name), address(other.address.load()) {}
};

std::vector<host_entry>& hosts = *new std::vector<host_entry>;
bool home_is_set = false; // else it is where the first port is

void read_hosts() {
    const uint32_t own = load_be<uint32_t>(boot_data_in_force().eth0_ip);
    home_is_set = own >> 24;
    hosts.emplace_back("HOME", home_is_set ? own : LOOPBACK);
    hosts.emplace_back("localhost", LOOPBACK);
    for (const std::vector<std::string>& words : hostrd_read_table("/appdrive/etc/hosts")) {
        const auto address = words.size() >= 2 ? ip4_address(words[1]) : std::nullopt;
        if (address) {
            hosts.emplace_back(words[0], *address);
        }
    }
}

void publish() {
    static sv_text_list host_names(LONGEST_NAME + 1, hosts.size());
    for (size_t i = 0; i < hosts.size(); ++i) {
        host_names.set(hosts[i].name, int(i));
    }
    create_sysvars<SV_SYSTEM>({{"hosts", host_names, SV_READ_ONLY | SV_NO_STORE}});
}

host_entry* find_host(const std::string& name) {
    const auto found = std::ranges::find_if(
        hosts, [&](const host_entry& host) { return equal_without_case(host.name, name); });
    return found == hosts.end() ? nullptr : &*found;
}

void update_home(const std::string& interface) {
    uint32_t address;
    if (home_is_set || !equal_without_case(interface, "eth0") || !net_link_addr_get(interface, address)) {
        return;
    }
    if (find_host("HOME")->address.exchange(address) != address) {
        log_printf(LOG_DEBUG, "HOSTRD: Updated host HOME in fixed table %s\n", ip4_text(address).c_str());
    }
}

void hosts_command(tn_session&) {
    console_printf("Host table\r\n");
    for (const host_entry& host : hosts) {
        console_printf("%-32s\t%s\r\n", host.name.c_str(), ip4_text(host.address).c_str());
    }
    console_printf("\r\n");
}

} // namespace

void hostrd_init() {
    read_hosts();
    publish();
    socket_set_host_table(
        [](const char* name, uint32_t& address) { return hostrd_host_lookup(name, address); });
    net_connect_handler_add(update_home);
    tn_cmd_add_exact("HOSTS", hosts_command, "Show the host table");
}

bool hostrd_host_lookup(const std::string& name, uint32_t& address) {
    const host_entry* host = find_host(name);
    if (!host) {
        return false;
    }
    address = host->address;
    return true;
}
