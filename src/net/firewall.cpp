#include "net/firewall.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "board/ownnetwork.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <ctime>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

namespace {

constexpr size_t ENTRIES = 64;
constexpr uint32_t LOOPBACK = 0x7F000001;
constexpr uint32_t ALL = 0xFFFFFFFF;
constexpr const char* FILE_PATH = "/SAFE_UPD/appdrive/etc/firewall.dat";

using port_table = sv_array<uint16_t, ENTRIES>;

// Who may come. The first entry without an address ends the list.
struct {
    sv_text<20, ENTRIES> open_ip;
    sv_text<20, ENTRIES> subnet;
    sv_array<uint32_t, ENTRIES> network;
    sv_array<uint32_t, ENTRIES> mask;
} sources;

// Where to: ranges, of which the first that is 0 to 0 ends the list, and the ports that services have opened.
struct protocol {
    const char* name;
    const char* opening;
    const char* closing;
    port_table least;
    port_table most;
    std::mutex lock;
    std::vector<uint16_t> opened;
};
protocol tcp = {"TCP", "opening TCP port %d\r\n", "closing TCP port %d\r\n", {}, {}, {}, {}};
protocol udp = {"UDP", "opening UDP port %d\r\n", "closing UDP port %d\r\n", {}, {}, {}, {}};

std::atomic<int32_t> answers_pings = 1;
std::atomic<uint16_t> service_quota = 8; // of a switch port, which this unit has not
std::atomic<int32_t> save_request = 0;

struct log_entry {
    int32_t time;
    std::string text;
};
std::mutex log_lock;
std::deque<log_entry> log_entries;

void add_to_log(std::string text) {
    std::lock_guard guard(log_lock);
    log_entries.push_back({time_current_secs(), std::move(text)});
    if (log_entries.size() > ENTRIES) {
        log_entries.pop_front();
    }
}

// Sources

bool permits_source(uint32_t source) {
    if (sources.network[0] == 0 || source == 0 || source == LOOPBACK) {
        return true;
    }
    for (size_t i = 0; i < ENTRIES && sources.network[i] != 0; ++i) {
        if ((source & sources.mask[i]) == (sources.network[i] & sources.mask[i])) {
            return true;
        }
    }
    return false;
}

// "10.0.0.0" or "10.0.0.0/8"
void open_ip_changed(int index) {
    const auto at = size_t(index);
    const std::string text = sources.open_ip.get(index);
    const size_t slash = text.find('/');
    const auto address = ip4_address(text.substr(0, slash));
    const auto prefix = slash == std::string::npos ? std::nullopt : whole_number(text.substr(slash + 1));
    if (!address || (slash != std::string::npos && (!prefix || *prefix < 0 || *prefix > 32))) {
        return;
    }
    if (prefix) {
        sources.mask[at] = *prefix == 0 ? 0 : ALL << (32 - *prefix);
        sources.subnet.set(ip4_text(sources.mask[at]), index);
        sysvar_changed("firewall_subnet");
    }
    sources.network[at] = *address & sources.mask[at];
    sources.open_ip.set(ip4_text(sources.network[at]), index);
}

void subnet_changed(int index) {
    if (const auto mask = ip4_address(sources.subnet.get(index))) {
        sources.mask[size_t(index)] = *mask;
    }
}

bool is_open_ip(const std::string& text) {
    const size_t slash = text.find('/');
    const auto prefix = slash == std::string::npos ? 0 : whole_number(text.substr(slash + 1)).value_or(-1);
    return ip4_address(text.substr(0, slash)) && prefix >= 0 && prefix <= 32;
}

// Ports

bool ends_at(const protocol& of, size_t entry) {
    return entry == ENTRIES || (of.least[entry] == 0 && of.most[entry] == 0);
}

bool in_ranges(const protocol& of, uint16_t port) {
    bool has_ranges = false;
    for (size_t i = 0; !ends_at(of, i); ++i) {
        if (port >= of.least[i] && port <= of.most[i]) {
            return true;
        }
        has_ranges |= of.least[i] <= of.most[i]; // else its end is still to be set
    }
    return !has_ranges;
}

bool is_opened(protocol& of, uint16_t port) {
    std::lock_guard guard(of.lock);
    return std::ranges::find(of.opened, port) != of.opened.end();
}

int open_port(protocol& of, uint16_t port) {
    if (in_ranges(of, port)) {
        return -1;
    }
    std::unique_lock guard(of.lock);
    if (std::ranges::find(of.opened, port) != of.opened.end()) {
        return -1;
    }
    if (of.opened.size() == ENTRIES) {
        return -2;
    }
    of.opened.push_back(port);
    const int place = int(of.opened.size()) - 1;
    guard.unlock();
    add_to_log(strprintf(of.opening, port));
    return place;
}

void close_port(protocol& of, uint16_t port) {
    std::unique_lock guard(of.lock);
    const auto found = std::ranges::find(of.opened, port);
    if (found == of.opened.end()) {
        return;
    }
    of.opened.erase(found);
    guard.unlock();
    add_to_log(strprintf(of.closing, port));
}

// The settings' file

struct list_row {
    const char* key;
    sv_text_store* texts;
    port_table* ports;
    void (*changed)(int index);
};
const list_row lists[] = {
    {"open_ip", &sources.open_ip, nullptr, nullptr}, {"subnet", &sources.subnet, nullptr, subnet_changed},
    {"tcp_min", nullptr, &tcp.least, nullptr},       {"tcp_max", nullptr, &tcp.most, nullptr},
    {"udp_min", nullptr, &udp.least, nullptr},       {"udp_max", nullptr, &udp.most, nullptr},
};

std::string settings_text() {
    std::string text;
    for (const list_row& list : lists) {
        text += list.key;
        for (size_t i = 0; i < ENTRIES; ++i) {
            text += i == 0 ? '=' : ',';
            text += list.texts ? list.texts->get(int(i)) : std::to_string((*list.ports)[i]);
        }
        text += '\n';
    }
    return text +
           strprintf("port_service_quota=%u\nping_response=%d\n", service_quota.load(), answers_pings.load());
}

void firewall_save() {
    if (save_request == 0) {
        return;
    }
    log_printf(LOG_DEBUG, "FIREWALL: Saving current settings\n");
    if (!write_whole_file(FILE_PATH, settings_text())) {
        log_printf(LOG_ERROR, "FIREWALL: Failed to open config file for write\n");
        return; // the request stands, so that whoever made it sees that nothing is kept
    }
    save_request = 0;
    sysvar_changed("firewall_save_settings");
}

void read_list(const list_row& list, std::string_view values) {
    const std::vector<std::string_view> elements = str_split(values, ",");
    for (size_t i = 0; i < std::min(elements.size(), ENTRIES); ++i) {
        if (list.texts) {
            list.texts->set(elements[i], int(i));
        } else {
            (*list.ports)[i] = leading_number<uint16_t>(elements[i]).value_or(0);
        }
        if (list.changed) {
            list.changed(int(i));
        }
    }
}

void read_line(std::string_view line) {
    const size_t equals = line.find('=');
    if (equals == std::string_view::npos) {
        log_printf(LOG_DEBUG, "FIREWALL: No line title found (%s)\n", std::string(line).c_str());
        return;
    }
    const std::string_view key = line.substr(0, equals);
    const std::string_view value = line.substr(equals + 1);
    const auto list = std::ranges::find(lists, key, &list_row::key);
    if (list != std::end(lists)) {
        read_list(*list, value);
    } else if (key == "port_service_quota") {
        service_quota = leading_number<uint16_t>(value).value_or(service_quota);
    } else if (key == "ping_response") {
        answers_pings = leading_number(value).value_or(answers_pings);
    }
}

bool read_settings() {
    std::string text;
    if (!read_whole_file(FILE_PATH, text)) {
        log_printf(LOG_DEBUG, "FIREWALL: Failed to find config file\n");
        return false;
    }
    log_printf(LOG_DEBUG, "FIREWALL: Loading current settings\n");
    for (const std::string_view line : str_split(text, "\r\n")) {
        if (!line.empty()) {
            read_line(line);
        }
    }
    for (int i = 0; i < int(ENTRIES); ++i) { // the masks are known now
        open_ip_changed(i);
    }
    return true;
}

void factory_default() {
    sys::unlink(FILE_PATH);
}

// Reports

void report_sources() {
    if (sources.network[0] == 0) {
        console_printf("Connections allowed from all IP addresses\r\n\n");
        return;
    }
    console_printf("Permitted IP addresses\r\n======================\r\n");
    for (size_t i = 0; i < ENTRIES && sources.network[i] != 0; ++i) {
        console_printf("%s / %s\r\n", sources.open_ip.get(int(i)).c_str(),
                       sources.subnet.get(int(i)).c_str());
    }
    console_printf("Permitted IP addresses (System)\r\n=======================\r\n");
    for (const uint32_t address : {0u, LOOPBACK}) {
        console_printf("%s / 255.255.255.255\r\n", ip4_text(address).c_str());
    }
    console_printf("\n");
}

void report_ports(protocol& of) {
    if (ends_at(of, 0)) {
        console_printf("Connections allowed to all %s ports\r\n\n", of.name);
        return;
    }
    console_printf("Open %s ports (User)\r\n=====================\r\n", of.name);
    for (size_t i = 0; !ends_at(of, i); ++i) {
        console_printf("%d - %d\r\n", of.least[i].load(), of.most[i].load());
    }
    std::unique_lock guard(of.lock);
    const std::vector<uint16_t> opened = of.opened;
    guard.unlock();
    if (!opened.empty()) {
        console_printf("Open %s ports (System)\r\n=======================\r\n", of.name);
    }
    for (const uint16_t port : opened) {
        console_printf("%d - %d\r\n", port, port);
    }
    console_printf("\n");
}

void firewall_report(tn_session&) {
    console_printf("Ping response %sABLED\r\n\n", answers_pings ? "EN" : "DIS");
    report_sources();
    report_ports(tcp);
    report_ports(udp);
}

void firewall_log_report(tn_session&) {
    std::unique_lock guard(log_lock);
    const std::deque<log_entry> entries = log_entries;
    guard.unlock();
    console_printf("Firewall log\r\n");
    for (const log_entry& entry : entries) {
        const time_t seconds = entry.time;
        tm date;
        char text[33] = "";
        std::strftime(text, sizeof text, "%c", gmtime_r(&seconds, &date));
        console_printf("%s UTC: %s", text, entry.text.c_str());
    }
}

void create_variables() {
    const auto texts = SV_NO_STORE | SV_INDEXED;
    create_sysvars<SV_SYSTEM>({
        {"firewall_open_ip", sources.open_ip, "0.0.0.0", texts, sv_test{is_open_ip}, open_ip_changed},
        {"firewall_subnet", sources.subnet, "255.255.255.255", texts,
         sv_test{[](const std::string& text) { return ip4_address(text).has_value(); }}, subnet_changed},
        {"firewall_tcp_min", tcp.least, texts},
        {"firewall_tcp_max", tcp.most, texts},
        {"firewall_udp_min", udp.least, texts},
        {"firewall_udp_max", udp.most, texts},
        {"firewall_ping_response", answers_pings, 1, SV_NO_STORE,
         [] { own_network_answer_pings(answers_pings); }},
        {"firewall_port_service_quota", service_quota, 8, SV_NO_STORE},
        {"firewall_save_settings", save_request, SV_NO_STORE | SV_MAY_WAIT, firewall_save},
        {"firewall_stats_port_quota", sv_get([] { return 0u; }), SV_NO_STORE},
        {"firewall_stats_services_tcp", sv_get([] { return 0u; }), SV_NO_STORE},
        {"firewall_stats_services_udp", sv_get([] { return 0u; }), SV_NO_STORE},
    });
}

} // namespace

int firewall_open_port(uint16_t port) {
    return open_port(tcp, port);
}

int firewall_open_udp_port(uint16_t port) {
    return open_port(udp, port);
}

void firewall_close_port(uint16_t port) {
    close_port(tcp, port);
}

void firewall_close_udp_port(uint16_t port) {
    close_port(udp, port);
}

bool firewall_permits(uint32_t source, uint16_t port, bool is_udp) {
    if (!permits_source(source)) {
        add_to_log("rejecting IP address " + ip4_text(source) + "\r\n");
        return false;
    }
    protocol& of = is_udp ? udp : tcp;
    if (source == LOOPBACK || port == 0 || in_ranges(of, port) || is_opened(of, port)) {
        return true;
    }
    add_to_log(strprintf("block %s to port %d from %s\r\n", of.name, port, ip4_text(source).c_str()));
    return false;
}

bool firewall_udp_port_is_open(uint16_t port) {
    return in_ranges(udp, port) || is_opened(udp, port);
}

void firewall_init() {
    create_variables();
    for (size_t i = 0; i < ENTRIES; ++i) {
        sources.mask[i] = ALL;
    }
    if (!read_settings()) {
        log_printf(LOG_DEBUG, "FIREWALL: New savefile does not exist, creating\n");
        for (const char* name :
             {"firewall_open_ip", "firewall_ping_response", "firewall_subnet", "firewall_tcp_max",
              "firewall_tcp_min", "firewall_udp_max", "firewall_udp_min", "firewall_port_service_quota"}) {
            read_sysvar_from_disk(name);
        }
        write_whole_file(FILE_PATH, settings_text());
    }
    own_network_answer_pings(answers_pings);
    factory_reset.listen(factory_default);
    tn_cmd_add_exact("FIREWALL", firewall_report, "Who may reach the unit, and on which ports");
    tn_cmd_add_exact("FIREWALL LOG", firewall_log_report, "Who was refused lately");
    socket_set_firewall([](ip_endpoint peer, uint16_t port, bool is_udp) {
        return firewall_permits(peer.address, port, is_udp);
    });
}
