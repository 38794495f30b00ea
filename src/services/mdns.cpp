#include "services/mdns.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/daemon.h"
#include "net/firewall.h"
#include "net/netmgr.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"

#include <avahi-common/alternative.h>
#include <avahi-common/domain.h>
#include <avahi-common/error.h>
#include <avahi-common/malloc.h>
#include <avahi-common/simple-watch.h>
#include <avahi-common/strlst.h>
#include <avahi-core/core.h>
#include <avahi-core/log.h>
#include <avahi-core/lookup.h>
#include <avahi-core/publish.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <poll.h>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr uint16_t OWN_PORT = 5353;
constexpr int FIREWALL_CYCLE_MS = 1000;
constexpr int LONGEST_NAME = 63; // of a service or host
constexpr auto BROWSE_TIME = 10s;
constexpr uint32_t LINK_LOCAL = 0xA9FE0000; // 169.254.0.0/16

// The library's calls and callbacks all come with this lock held; its thread waits without it.
std::mutex core_lock;
AvahiSimplePoll* loop = nullptr;
AvahiServer* server = nullptr; // while the firewall lets its port through
int servers_started = 0;
AvahiSEntryGroup* host = nullptr;
std::string network_name; // the label, such as "Front-gate"
sv_text<LONGEST_NAME + sizeof ".local"> known_as;

struct service {
    const char* title;
    const char* type;
    std::string name;
    AvahiSEntryGroup* group = nullptr;
};
service services[] = {{": Zarno Web Server", "_http._tcp", "", nullptr},
                      {": Zarno Video Server", "_zarno-video._tcp", "", nullptr}};

bool is_link_local(uint32_t address) {
    return (address & 0xFFFF0000) == LINK_LOCAL;
}

struct own_address {
    int interface;
    std::string name;
    uint32_t address;
};

// Where the web server is reached by others. Of an interface that has another address besides, the one that
// it gave itself isn't told.
std::vector<own_address> own_addresses() {
    const uint32_t bound = ip4_address(options.bind).value_or(0);
    std::vector<own_address> found;
    for (const host_interface& one : host_interfaces()) {
        const bool has_better = std::ranges::any_of(
            one.addresses, [](const auto& address) { return !is_link_local(address.own); });
        if (!one.up || one.loopback || !one.multicasts) {
            continue;
        }
        for (const host_interface::address& address : one.addresses) {
            if ((bound == 0 || bound == address.own) && !(has_better && is_link_local(address.own))) {
                found.push_back({one.index, one.name, address.own});
                break;
            }
        }
    }
    return found;
}

// What a host may be called in the network, such as "Front-gate"
std::string host_label(std::string_view system_name) {
    std::string label;
    for (const char c : system_name.substr(0, LONGEST_NAME)) {
        const bool fits = (lower_case(c) >= 'a' && lower_case(c) <= 'z') || is_digit(c);
        if (fits || !label.ends_with('-')) {
            label += fits ? c : '-';
        }
    }
    str_strip_set(label, "-");
    return label;
}

void tell(const char* what, int error) {
    log_printf(LOG_ERROR, "MDNS: %s (%s)\n", what, avahi_strerror(error));
}

void answers_to(const char* name) {
    known_as.set(name);
    sysvar_changed("mdns_name");
}

void publish_service(service& one);

void service_changed(AvahiServer*, AvahiSEntryGroup*, AvahiEntryGroupState state, void* data) {
    auto& one = *static_cast<service*>(data);
    if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) {
        log_printf(LOG_DEBUG, "MDNS: Callback: %s Name Registered\n", one.name.c_str());
    } else if (state == AVAHI_ENTRY_GROUP_COLLISION) {
        log_printf(LOG_DEBUG, "MDNS: Callback: %s Name Conflict\n", one.name.c_str());
        char* other = avahi_alternative_service_name(one.name.c_str());
        one.name = other;
        avahi_free(other);
        publish_service(one);
    }
}

void publish_service(service& one) {
    if (!one.group) {
        one.group = avahi_s_entry_group_new(server, service_changed, &one);
    }
    avahi_s_entry_group_reset(one.group);
    int error = avahi_server_add_service(server, one.group, AVAHI_IF_UNSPEC, AVAHI_PROTO_INET,
                                         AvahiPublishFlags(0), one.name.c_str(), one.type, nullptr, nullptr,
                                         uint16_t(daemon_pages_port() + options.port_offset), nullptr);
    if (!error) {
        error = avahi_s_entry_group_commit(one.group);
    }
    if (error) {
        tell("Error registering service", error);
    }
}

void rename_host() {
    char* other = avahi_alternative_host_name(avahi_server_get_host_name(server));
    log_printf(LOG_DEBUG, "MDNS: another host has this name; it becomes %s\n", other);
    avahi_server_set_host_name(server, other); // publishes all again
    avahi_free(other);
}

void host_changed(AvahiServer*, AvahiSEntryGroup*, AvahiEntryGroupState state, void*) {
    if (state == AVAHI_ENTRY_GROUP_COLLISION) {
        rename_host();
    }
}

void publish_all() {
    if (!host) {
        host = avahi_s_entry_group_new(server, host_changed, nullptr);
    }
    avahi_s_entry_group_reset(host);
    const std::vector<own_address> addresses = own_addresses();
    for (const own_address& one : addresses) {
        AvahiAddress address = {};
        address.proto = AVAHI_PROTO_INET;
        address.data.ipv4.address = __builtin_bswap32(one.address);
        const int error = avahi_server_add_address(server, host, one.interface, AVAHI_PROTO_INET,
                                                   AVAHI_PUBLISH_NO_REVERSE, nullptr, &address);
        if (error) {
            tell("Error registering address", error);
        }
    }
    if (addresses.empty()) {
        for (service& one : services) {
            if (one.group) {
                avahi_s_entry_group_reset(one.group);
            }
        }
        return;
    }
    avahi_s_entry_group_commit(host);
    answers_to(avahi_server_get_host_name_fqdn(server));
    std::ranges::for_each(services, publish_service);
}

void server_changed(AvahiServer* changed, AvahiServerState state, void*) {
    server = changed; // the first call comes before it is returned
    if (state == AVAHI_SERVER_RUNNING) {
        publish_all();
    } else if (state == AVAHI_SERVER_COLLISION) {
        rename_host();
    }
}

int wait_unlocked(pollfd* sockets, unsigned count, int timeout, void*) {
    core_lock.unlock();
    const int ready = poll(sockets, count, timeout);
    core_lock.lock();
    return ready;
}

void start_server() {
    static int known_error = 0;
    AvahiServerConfig config;
    avahi_server_config_init(&config);
    config.host_name = avahi_strdup(network_name.c_str());
    config.use_ipv6 = 0;
    config.deny_interfaces = avahi_string_list_new("lo", nullptr); // all would be found twice
    config.publish_addresses = 0; // with them it would fight for the host's name with the host's own service
    config.publish_hinfo = 0;
    config.publish_workstation = 0;
    config.publish_domain = 0;
    config.enable_wide_area = 0;
    int error = 0;
    ++servers_started;
    server = avahi_server_new(avahi_simple_poll_get(loop), &config, server_changed, nullptr, &error);
    avahi_server_config_free(&config);
    if (!server && error != known_error) {
        log_printf(LOG_ERROR, "MDNSD: Error starting mDNS (%d)\n", error);
    }
    known_error = server ? 0 : error;
}

// With all that was published and looked for
void stop_server() {
    avahi_server_free(server);
    answers_to("");
    server = nullptr;
    host = nullptr;
    for (service& one : services) {
        one.group = nullptr;
    }
}

// The library has a socket of its own, which the firewall doesn't see.
void run() {
    std::lock_guard guard(core_lock);
    do {
        const bool allowed = firewall_udp_port_is_open(OWN_PORT);
        if (allowed && !server) {
            start_server();
        } else if (!allowed && server) {
            stop_server();
        }
    } while (avahi_simple_poll_iterate(loop, FIREWALL_CYCLE_MS) == 0);
}

void interfaces_changed(const std::string&) {
    std::lock_guard guard(core_lock);
    if (server && avahi_server_get_state(server) == AVAHI_SERVER_RUNNING) {
        publish_all();
    }
}

// Others choose their names, and a terminal obeys control characters.
std::string harmless(std::string text) {
    std::ranges::replace_if(text, is_control, '?');
    return text;
}

void print_service(const mdns_service& service) {
    console_printf("%s name = '%s', type = '%s', domain = '%s'\r\n", service.added ? "Found" : "Lost ",
                   harmless(service.name).c_str(), service.type.c_str(), service.domain.c_str());
}

// What is found comes on another thread, which has no console.
void browse_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    std::mutex lock;
    std::condition_variable more;
    std::vector<mdns_service> found;
    const auto browse = mdns_browse_start(words.size() > 2 ? words[1] : "_http._tcp",
                                          words.size() > 2 ? words[2] : "local.", [&](const auto& service) {
                                              std::lock_guard guard(lock);
                                              found.push_back(service);
                                              more.notify_one();
                                          });
    if (!browse) {
        return;
    }
    console_printf("Waiting for query to complete\r\n");
    const auto end = os_clock::now() + BROWSE_TIME;
    std::unique_lock guard(lock);
    while (os_wait_until(more, guard, end, [&] { return !found.empty(); })) {
        const std::vector<mdns_service> batch = std::exchange(found, {});
        guard.unlock();
        std::ranges::for_each(batch, print_service);
        guard.lock();
    }
}

std::string describe_state() {
    std::lock_guard guard(core_lock);
    if (!server) {
        return "### mDNS not initialized\r\n";
    }
    std::string text = strprintf("\r\n-- mDNS globals --\r\nhostLabel %s\r\n-- mDNS interfaces --\r\n",
                                 avahi_server_get_host_name_fqdn(server));
    for (const own_address& one : own_addresses()) {
        text += strprintf("    interface %2d %8s %s\r\n", one.interface, one.name.c_str(),
                          ip4_text(one.address).c_str());
    }
    text += "-- mDNS resource records --\r\n";
    avahi_server_dump(
        server,
        [](const char* line, void* to) { static_cast<std::string*>(to)->append(line).append("\r\n"); },
        &text);
    return text;
}

void info_command(tn_session&) {
    console_printf("%s", describe_state().c_str());
}

} // namespace

struct mdns_browse {
    std::function<void(const mdns_service&)> found;
    AvahiSServiceBrowser* browser = nullptr;
    int of_server = 0; // and gone with it

    ~mdns_browse() {
        std::lock_guard guard(core_lock);
        if (browser && server && of_server == servers_started) {
            avahi_s_service_browser_free(browser);
        }
    }

    static void answer(AvahiSServiceBrowser*, AvahiIfIndex, AvahiProtocol, AvahiBrowserEvent event,
                       const char* name, const char* type, const char* domain, AvahiLookupResultFlags,
                       void* data) {
        if (event == AVAHI_BROWSER_NEW || event == AVAHI_BROWSER_REMOVE) {
            static_cast<mdns_browse*>(data)->found({event == AVAHI_BROWSER_NEW, name, type, domain});
        }
    }
};

std::shared_ptr<mdns_browse> mdns_browse_start(const std::string& type, const std::string& domain,
                                               std::function<void(const mdns_service&)> found) {
    auto browse = std::make_shared<mdns_browse>();
    browse->found = std::move(found);
    std::unique_lock guard(core_lock);
    if (!server) {
        log_printf(LOG_DEBUG, "MDNS: Not initialised for service query\n");
    } else if (!avahi_is_valid_service_type_generic(type.c_str()) ||
               !avahi_is_valid_domain_name(domain.c_str())) {
        log_printf(LOG_DEBUG, "MDNS: Bad type or domain\n");
    } else {
        browse->of_server = servers_started;
        browse->browser = avahi_s_service_browser_new(server, AVAHI_IF_UNSPEC, AVAHI_PROTO_INET, type.c_str(),
                                                      domain.c_str(), AvahiLookupFlags(0),
                                                      mdns_browse::answer, browse.get());
    }
    guard.unlock();
    return browse->browser ? browse : nullptr;
}

void mdns_start() {
    tn_cmd_add("MDNS_BROWSE", browse_command, "mDNS Browse\r\n");
    tn_cmd_add("MDNS_INFO", info_command, "mDNS State Info\r\n");
    create_sysvar(SV_NETWORK, {"mdns_name", known_as, SV_READ_ONLY | SV_NO_STORE});
    const std::string name = net_system_name_get();
    network_name = host_label(name);
    if (network_name.empty()) {
        log_printf(LOG_DEBUG, "MDNSD: Could not get system name to register services\n");
        return;
    }
    if (ip4_address(options.bind).value_or(0) >> 24 == 127 || daemon_pages_port() == 0) {
        return; // nobody else reaches the unit's pages
    }
    for (service& one : services) {
        one.name = name.substr(0, LONGEST_NAME - strlen(one.title)) + one.title;
    }
    avahi_set_log_function(
        [](AvahiLogLevel, const char* text) { log_printf(LOG_DEBUG, "MDNS: %s\n", text); });
    loop = avahi_simple_poll_new();
    avahi_simple_poll_set_func(loop, wait_unlocked, nullptr);
    zqthread_create("tMDNS", run);
    net_connect_handler_add(interfaces_changed);
    interface_down.listen(interfaces_changed);
}
