#include "net/line/dialup.h"

#include "base/ip4.h"
#include "base/text.h"
#include "board/interfaces.h"
#include "board/options.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/line/connectionprofiles.h"
#include "net/line/modemlink.h"
#include "net/line/modems.h"
#include "os/clock.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

notice<const std::string&, bool> line_changed("line connected or not");

namespace {

constexpr int DIAL_ATTEMPTS = 3;
constexpr std::chrono::seconds DIAL_PAUSE(15);

std::atomic<int32_t> ppp_idle;      // seconds
std::atomic<int32_t> ppp_link_down; // unanswered echoes

// Filled while the network starts; a link that has started stays for good.
struct link_row {
    modem_link_settings settings;
    std::unique_ptr<modem_link> link; // once started
};
std::mutex links_lock;
std::vector<link_row> links;

std::string interface_of(const std::string& name) {
    constexpr std::string_view logical = "PPP_Link";
    return name.size() == logical.size() + 1 && name.starts_with(logical) && name.back() >= '1'
               ? "ppp" + std::string(1, char(name.back() - 1))
               : name;
}

link_row* find_row(const std::string& name) {
    const auto found = std::ranges::find_if(
        links, [wanted = interface_of(name)](const link_row& row) { return row.settings.name == wanted; });
    return found == links.end() ? nullptr : &*found;
}

// Null: there is none, or it has not started.
modem_link* find_link(const std::string& name) {
    std::lock_guard guard(links_lock);
    const link_row* row = find_row(name);
    return row ? row->link.get() : nullptr;
}

void dial_command(tn_session& session) {
    const std::string profile = std::string(tn_cmd_arguments(session)).substr(0, 31);
    const bool connected = net_ppp_dial(profile) == 0;
    console_printf(connected ? "Connected to %s\r\n" : "No connection to %s\r\n", profile.c_str());
}

void hangup_command(tn_session& session) {
    const std::string profile = std::string(tn_cmd_arguments(session)).substr(0, 31);
    if (net_ppp_hangup_profile(profile) != 0) {
        console_printf("No connection to %s\r\n", profile.c_str());
    }
}

void active_command(tn_session& session) {
    const std::string interface = str_copy_lower(tn_cmd_arguments(session));
    if (interface.empty() || interface.size() > 15) {
        console_printf("BAD parameters for ACTIVE %s\r\n", interface.c_str());
        return;
    }
    console_printf("Active profile for %s: %s\r\n", interface.c_str(),
                   net_active_profile_get(interface).c_str());
}

} // namespace

void dialup_init() {
    create_sysvars<SV_NETWORK>({
        {"ppp_idle", ppp_idle, 180, sv_within(0, INT32_MAX)},
        {"ppp_link_down", ppp_link_down, 2, sv_within(0, 1000)},
    });
    tn_cmd_add("DIAL", dial_command, "<profile> Connect the line of a connection profile");
    tn_cmd_add("HANGUP", hangup_command, "<profile> End its connection");
    tn_cmd_add("ACTIVE", active_command, "<interface> Show the connection profile in use");
    modems_init();
}

int net_ppp_add(const std::string& link, const std::string& device, int baud, const std::string& modem) {
    std::lock_guard guard(links_lock);
    links.push_back({{link, device, baud, modem, 0, 0}, nullptr});
    log_printf(LOG_DEBUG, "NETMGR: Added PPP interface %s\n", link.c_str());
    return 0;
}

int net_ppp_addrs_set(const std::string& link, uint32_t local, uint32_t remote) {
    std::lock_guard guard(links_lock);
    link_row* row = find_row(link);
    if (!row) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot find PPP interface %s for address set\n", link.c_str());
        return -1;
    }
    row->settings.own_address = local;
    row->settings.peer_address = remote;
    return 0;
}

int net_ppp_start(const std::string& link, std::function<std::string()> unit_name) {
    if (options.own_network.empty()) {
        log_printf(LOG_DEBUG, "NETMGR: %s doesn't start in the host's network\n", link.c_str());
        return -1;
    }
    std::lock_guard guard(links_lock);
    link_row* row = find_row(link);
    if (!row || row->link) {
        log_printf(LOG_DEBUG,
                   row ? "NETMGR: Cannot bring up PPP interface %s - already up!\n"
                       : "NETMGR: Cannot find PPP interface %s for bringing up\n",
                   link.c_str());
        return -1;
    }
    const auto setting = [](const std::atomic<int32_t>& value) { return [&value] { return int(value); }; };
    auto started = std::make_unique<modem_link>(
        row->settings,
        modem_link_owner{[](const std::string& name, bool connected) { line_changed.tell(name, connected); },
                         std::move(unit_name), setting(ppp_idle), setting(ppp_link_down)});
    if (!started->start()) {
        return -1;
    }
    row->link = std::move(started);
    return 0;
}

int net_ppp_ready(const std::string& name) {
    std::lock_guard guard(links_lock);
    const link_row* row = find_row(name);
    return !row ? -1 : row->link && row->link->is_connected();
}

std::string net_ppp_connected() {
    std::lock_guard guard(links_lock);
    for (const link_row& row : links) {
        if (row.link && row.link->is_connected()) {
            return row.settings.name;
        }
    }
    return "";
}

void net_ppp_route_add(const std::string& name) {
    const modem_link* link = find_link(name);
    const connection_profile* profile = link ? hostrd_find_profile(net_active_profile_get(name)) : nullptr;
    uint32_t peer = 0;
    if (!profile || profile->lan_address == 0 || !if_peer(interface_of(name), peer)) {
        return;
    }
    const bool added = route_add(profile->lan_address & profile->lan_subnet, profile->lan_subnet, peer);
    log_printf(LOG_DEBUG,
               added ? "NETMGR: Add route to %s via %s\n" : "NETMGR: Error adding route to %s for %s\n",
               ip4_text(profile->lan_address).c_str(), name.c_str());
}

std::string net_active_profile_get(const std::string& name) {
    if (name == "Ether1" || name.starts_with("eth")) {
        return "ETHER";
    }
    modem_link* link = find_link(name);
    return link ? link->profile() : "";
}

bool net_is_ether(const std::string& profile) {
    return str_nicmp(profile, "ETHER", 5) == 0;
}

int net_ppp_dial(const std::string& name) {
    const connection_profile* profile = hostrd_find_profile(name);
    if (!profile) {
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Error - could not find profile %s for dialout\n", name.c_str());
        return -1;
    }
    modem_link* link = find_link(profile->port);
    if (!link) {
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Cannot find PPP interface %s for dialout\n",
                   profile->port.c_str());
        return -1;
    }
    if (link->is_connected() && link->profile() == profile->station) {
        return 0;
    }
    for (int attempt = 0; attempt < DIAL_ATTEMPTS; ++attempt) {
        if (attempt > 0) {
            os_sleep_for(DIAL_PAUSE);
        }
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Dialling connection %s\n", name.c_str());
        const dial_answer answer = link->dial(profile->station).get();
        if (answer == dial_answer::connected) {
            log_printf(LOG_DEBUG, "NET_MGR (PPP): Successfully dialled out to %s\n", name.c_str());
            return 0;
        }
        log_printf(LOG_DEBUG,
                   answer == dial_answer::failed ? "NET_MGR (PPP): Failed to dial out to %s\n"
                                                 : "NET_MGR (PPP): Timed out while dialling %s\n",
                   name.c_str());
    }
    log_printf(LOG_DEBUG, "NET_MGR (PPP): Failed to dialout %d times, giving up\n", DIAL_ATTEMPTS);
    return -1;
}

int net_ppp_hangup(const std::string& name) {
    modem_link* link = find_link(name);
    if (!link) {
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Cannot find PPP interface %s for hangup\n", name.c_str());
        return -1;
    }
    log_printf(LOG_DEBUG, "NET_MGR (PPP): Hanging up connection %s\n", name.c_str());
    link->hang_up();
    return 0;
}

int net_ppp_hangup_profile(const std::string& name) {
    const connection_profile* profile = hostrd_find_profile(name);
    if (!profile) {
        log_printf(LOG_DEBUG, "NET_MGR (PPP): Error - could not find profile %s for hangup\n", name.c_str());
        return -1;
    }
    return net_ppp_hangup(profile->port);
}

int net_mdm_control(const std::string& name, const std::string& command, bool hang_up) {
    modem_link* link = find_link(name);
    if (!link || command.size() >= 255) {
        log_printf(LOG_DEBUG, "NETMGR: Cannot find PPP interface for net_mdm_control(%s)\n", name.c_str());
        return -1;
    }
    link->set_up_again(command);
    if (link->is_connected() && hang_up) {
        link->hang_up();
    }
    return 0;
}
