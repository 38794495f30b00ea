#include "net/hostrd.h"

#include "base/ip4.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace {

constexpr size_t LONGEST_NAME = 32;
constexpr size_t LONGEST_FIELD = 31;
constexpr size_t LONGEST_NUMBER = 19;
constexpr uint32_t LOOPBACK = 0x7F000001;

struct host_entry {
    std::string name;
    std::atomic<uint32_t> address; // that of "HOME" may change

    host_entry(std::string_view host, uint32_t ip) : name(utf8_cut(host, LONGEST_NAME)), address(ip) {}
    host_entry(const host_entry& other) : name(other.name), address(other.address.load()) {}
};

std::vector<host_entry>& hosts = *new std::vector<host_entry>;
std::vector<connection_profile>& profiles = *new std::vector<connection_profile>;
bool home_is_set = false; // else it is where the first port is
bool only_placeholder = false;
sv_text<32> placeholder_password;
std::atomic<int32_t> profile_count;

// Lines that are no comments, as their words
std::vector<std::vector<std::string>> read_lines(const std::string& path) {
    std::string text;
    std::vector<std::vector<std::string>> lines;
    if (!read_whole_file(path.c_str(), text) && !read_whole_file((path + ".INI").c_str(), text)) {
        return lines;
    }
    log_printf(LOG_DEBUG, "HOSTRD: found %s on disk\n", path.c_str());
    for (std::string_view line : str_split(text, "\r\n")) {
        if (line.starts_with('#')) {
            continue;
        }
        std::vector<std::string> words;
        for (std::string_view word : str_split(line, " \t")) {
            if (!word.empty()) {
                words.emplace_back(word);
            }
        }
        lines.push_back(std::move(words));
    }
    return lines;
}

void read_hosts() {
    const uint32_t own = load_be<uint32_t>(boot_data_in_force().eth0_ip);
    home_is_set = own >> 24;
    hosts.emplace_back("HOME", home_is_set ? own : LOOPBACK);
    hosts.emplace_back("localhost", LOOPBACK);
    for (const std::vector<std::string>& words : read_lines("/appdrive/etc/hosts")) {
        const auto address = words.size() >= 2 ? ip4_address(words[1]) : std::nullopt;
        if (address) {
            hosts.emplace_back(words[0], *address);
        }
    }
}

void read_profiles() {
    for (const std::vector<std::string>& words : read_lines("/appdrive/etc/profiles")) {
        if (words.size() < 6) {
            continue;
        }
        const auto address = ip4_address(words[4]);
        const auto subnet = ip4_address(words[5]);
        if (address && subnet) {
            const auto field = [&](size_t i, size_t longest) {
                return std::string(utf8_cut(words[i], longest));
            };
            profiles.push_back({field(0, LONGEST_FIELD), field(1, LONGEST_FIELD), field(2, LONGEST_FIELD),
                                field(3, LONGEST_NUMBER), *address, *subnet});
        }
    }
    only_placeholder = profiles.empty();
    profile_count = int32_t(profiles.size()) + 1;
    if (only_placeholder) {
        profiles.push_back({"username", "", "COM2", "", 0, 0}); // no line to dial, but somebody may dial in
    }
}

void publish() {
    static sv_text_list host_names(LONGEST_NAME + 1, hosts.size());
    for (size_t i = 0; i < hosts.size(); ++i) {
        host_names.set(hosts[i].name, int(i));
    }
    const size_t count = size_t(profile_count.load());
    static sv_text_list names(LONGEST_NAME, count);
    static sv_text_list descriptions(LONGEST_NAME, count);
    names.set("Ethernet", 0);
    descriptions.set("Ethernet", 0);
    for (size_t i = 1; i < count; ++i) {
        names.set(profiles[i - 1].station, int(i));
        descriptions.set(profiles[i - 1].port, int(i));
    }
    create_sysvars<SV_SYSTEM>({{"hosts", host_names, SV_READ_ONLY | SV_NO_STORE}});
    create_sysvars<SV_NETWORK>({
        {"profile_name", names, SV_READ_ONLY | SV_NO_STORE},
        {"profile_desc", descriptions, SV_READ_ONLY | SV_NO_STORE},
        {"connection_profiles", profile_count, SV_READ_ONLY | SV_NO_STORE},
        {"profile_password", placeholder_password, SV_NO_ECHO},
    });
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

// What the file or the setting says; nothing for an unknown user and for an empty password.
std::optional<std::string> password_of(const std::string& user) {
    const auto found = std::ranges::find(profiles, user, &connection_profile::station);
    if (found == profiles.end()) {
        return std::nullopt;
    }
    const std::string password = only_placeholder ? placeholder_password.get() : found->password;
    return password.empty() ? std::nullopt : std::optional(password);
}

void hosts_command(tn_session&) {
    console_printf("Host table\r\n");
    for (const host_entry& host : hosts) {
        console_printf("%-32s\t%s\r\n", host.name.c_str(), ip4_text(host.address).c_str());
    }
    console_printf("\r\n");
}

std::string padded(uint32_t address) {
    char text[16];
    snprintf(text, sizeof text, "%03u.%03u.%03u.%03u", address >> 24, address >> 16 & 255, address >> 8 & 255,
             address & 255);
    return text;
}

void connections_command(tn_session&) {
    console_printf("Profile table\r\n");
    int number = 0;
    for (const connection_profile& profile : profiles) {
        const std::string password = only_placeholder ? placeholder_password.get() : profile.password;
        console_printf("Connection %d\r\n\tStation=%s\r\n\tPort=%s\r\n\tDial #=%s\r\n\tPassword=%s\r\n",
                       ++number, profile.station.c_str(), profile.port.c_str(), profile.dial_number.c_str(),
                       std::string(password.size(), '*').c_str());
        console_printf("\tLAN Address=%s\r\n\tLAN Subnet=%s\r\n", padded(profile.lan_address).c_str(),
                       padded(profile.lan_subnet).c_str());
    }
    console_printf("\r\n");
}

} // namespace

void hostrd_init() {
    read_hosts();
    read_profiles();
    publish();
    socket_set_host_table(
        [](const char* name, uint32_t& address) { return hostrd_host_lookup(name, address); });
    net_connect_handler_add(update_home);
    tn_cmd_add_exact("HOSTS", hosts_command, "Show the host table");
    tn_cmd_add_exact("CONNECTIONS", connections_command, "Show the connection profiles");
}

const connection_profile* hostrd_find_profile(const std::string& name) {
    const auto found = std::ranges::find_if(profiles, [&](const connection_profile& profile) {
        return equal_without_case(profile.station, name);
    });
    return found == profiles.end() ? nullptr : &*found;
}

bool hostrd_host_lookup(const std::string& name, uint32_t& address) {
    const host_entry* host = find_host(name);
    if (!host) {
        return false;
    }
    address = host->address;
    return true;
}

bool hostrd_pap_check(const std::string& user, const std::string& password) {
    const std::optional<std::string> expected = password_of(user);
    if (!expected) {
        log_printf(LOG_DEBUG, "PAP: Username not found\n");
    } else if (*expected != password) {
        log_printf(LOG_DEBUG, "PAP: Wrong password for %s\n", user.c_str());
    }
    return expected && *expected == password;
}

std::optional<std::string> hostrd_chap_secret(const std::string& user) {
    return password_of(user);
}
