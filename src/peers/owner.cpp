#include "peers/owner.h"

#include "base/format.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"

#include <algorithm>

namespace {

using namespace std::chrono_literals;

constexpr auto SILENCE = 20s; // then one who only asked, and took no pictures, owns the unit no more

using mac_variable = sv_array<uint8_t, 6>;
mac_variable owner, only_owner; // ip_stream_remote_mac, ip_stream_locked_mac

std::mutex lock;
std::condition_variable& admitted = *new std::condition_variable;
uint32_t owner_address = 0;
os_clock::time_point last_command;
int sessions = 0;

mac_address get(const mac_variable& variable) {
    mac_address mac{};
    std::ranges::copy(variable, mac.begin());
    return mac;
}

bool is_set(const mac_address& mac) {
    return mac != mac_address{};
}

void set_owner(const mac_address& mac) {
    std::ranges::copy(mac, owner.begin());
    sysvar_changed("ip_stream_remote_mac");
}

std::string text(const mac_address& mac) {
    return strprintf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
}

bool check(const mac_address& mac) {
    if (is_set(get(owner)) && sessions == 0 && os_clock::now() - last_command > SILENCE) {
        set_owner({});
    }
    const mac_address locked = get(only_owner), bound = get(owner);
    const mac_address& admits = is_set(locked) ? locked : is_set(bound) ? bound : mac;
    if (mac != admits || !is_set(mac)) {
        log_printf(LOG_DEBUG, "IP_STREAMS: invalid mac %s, %s %s\n", text(mac).c_str(),
                   is_set(locked) ? "ip_stream_locked_mac" : "ip_stream_remote_mac", text(admits).c_str());
        return false;
    }
    if (mac != bound) {
        set_owner(mac);
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_remote_mac = %s\n", text(mac).c_str());
    }
    return true;
}

} // namespace

void peer_owner_init() {
    create_sysvars<SV_NETWORK>({
        {"ip_stream_remote_mac", owner, SV_NO_STORE | SV_READ_ONLY},
        {"ip_stream_locked_mac", only_owner},
    });
}

int ip_stream_mac_check(const mac_address& mac) {
    std::lock_guard guard(lock);
    return check(mac);
}

bool peer_owner_admit(const mac_address& mac, uint32_t address) {
    std::lock_guard guard(lock);
    if (!check(mac)) {
        return false;
    }
    owner_address = address;
    last_command = os_clock::now();
    admitted.notify_all();
    return true;
}

bool peer_owner_is_at(uint32_t address, std::chrono::milliseconds patience) {
    std::unique_lock guard(lock);
    return os_wait_for(admitted, guard, patience,
                       [address] { return is_set(get(owner)) && owner_address == address; });
}

peer_session::peer_session() {
    std::lock_guard guard(lock);
    ++sessions;
}

peer_session::~peer_session() {
    std::lock_guard guard(lock);
    if (--sessions == 0) {
        owner_address = 0;
        set_owner({});
    }
}
