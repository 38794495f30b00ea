#include "net/dialup.h"

#include "base/text.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/hostrd.h"
#include "net/modems.h"
#include "net/netmgr.h"
#include "os/log.h"

#include <atomic>
#include <map>
#include <mutex>

namespace {

std::atomic<int32_t> ppp_idle;      // seconds
std::atomic<int32_t> ppp_link_down; // unanswered echoes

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

// Those who use the line of a profile, by its name
struct shared_line {
    std::mutex lock; // held while the first of them dials
    int users = 0;
};

std::shared_ptr<shared_line> line_of(const std::string& profile) {
    static std::mutex lock;
    static std::map<std::string, std::shared_ptr<shared_line>, less_without_case> lines;
    std::lock_guard guard(lock);
    std::shared_ptr<shared_line>& line = lines[profile];
    if (!line) {
        line = std::make_shared<shared_line>();
    }
    return line;
}

} // namespace

void dialup_init() {
    create_sysvars<SV_NETWORK>({
        {"ppp_idle", ppp_idle, 180, sv_within(0, INT32_MAX)},
        {"ppp_link_down", ppp_link_down, 2, sv_within(0, 1000)},
    });
    tn_cmd_add("DIAL", dial_command, "<profile> Connect the line of a connection profile");
    tn_cmd_add("HANGUP", hangup_command, "<profile> End its connection");
    modems_init();
}

int net_ppp_add(const std::string&, const std::string&, int, const std::string&) {
    return 0;
}

int net_ppp_addrs_set(const std::string&, uint32_t, uint32_t) {
    return 0;
}

int net_ppp_start(const std::string& link) {
    log_printf(LOG_DEBUG, "NETMGR: %s doesn't start in the host's network\n", link.c_str());
    return -1;
}

int net_ppp_ready(const std::string& link) {
    return link.starts_with("ppp") || link.starts_with("PPP_Link") ? 0 : -1;
}

std::string net_ppp_connected() {
    return "";
}

void net_ppp_route_add(const std::string&) {}

int net_link_ready(const std::string& name, int& state) {
    state = 0;
    return name.starts_with("PPP_Link") ? 0 : net_device_ready(name);
}

std::string net_active_profile_get(const std::string& name) {
    return name == "Ether1" || name.starts_with("eth") ? "ETHER" : "";
}

bool net_is_ether(const std::string& profile) {
    return str_nicmp(profile, "ETHER", 5) == 0;
}

int net_ppp_dial(const std::string&) {
    return -1;
}

int net_ppp_hangup(const std::string&) {
    return -1;
}

int net_ppp_hangup_profile(const std::string&) {
    return -1;
}

int net_mdm_control(const std::string&, const std::string&, bool) {
    return -1;
}

profile_line::profile_line(const std::string& profile) {
    if (net_is_ether(profile)) {
        up = net_device_ready("ethernet") == 1;
        return;
    }
    const std::shared_ptr<shared_line> line = line_of(profile);
    std::lock_guard guard(line->lock);
    if (net_ppp_dial(profile) == 0) { // at once when somebody else uses it
        ++line->users;
        dialled = profile;
        up = true;
    }
}

profile_line::~profile_line() {
    if (dialled.empty()) {
        return;
    }
    const std::shared_ptr<shared_line> line = line_of(dialled);
    std::lock_guard guard(line->lock);
    if (--line->users == 0) {
        net_ppp_hangup_profile(dialled);
    }
}

const connection_profile* hostrd_find_profile(const std::string&) {
    return nullptr;
}
