#include "peers/owner.h"

#include "base/format.h"
#include "base/ip4.h"
#include "hub/sysvar.h"
#include "net/sntp.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/clock.h"

#include <algorithm>
#include <cstdlib>

namespace {

using namespace std::chrono_literals;

constexpr auto SILENCE = 20s; // then one who only asked, and took no pictures, owns the unit no more

constexpr auto CLOCK_INTERVAL = 60s;
constexpr int64_t CLOCK_TOLERANCE_MS = 200; // which pictures of two units may lie apart

using mac_variable = sv_array<uint8_t, 6>;
mac_variable owner, only_owner; // ip_stream_remote_mac, ip_stream_locked_mac

std::atomic<int32_t> with_sound; // no sound is sent yet

std::mutex lock;
uint32_t owner_address = 0;
os_clock::time_point last_command;
int sessions = 0;
soon_task& clock_task = *new soon_task;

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

soon_task::duration follow_clock() {
    std::string server;
    {
        std::lock_guard guard(lock);
        if (sessions == 0) {
            return soon_task::DONE;
        }
        server = ip4_text(owner_address);
    }
    sntp_answer answer;
    if (sntp_time(server.c_str(), 3, answer) != 0) {
        log_printf(LOG_DEBUG, "IP_STREAMS: Could not contact SNTP server\r\n");
    } else if (std::abs(answer.offset_ms) > CLOCK_TOLERANCE_MS) {
        adjust_time_and_set(answer.offset_ms);
        log_printf(LOG_DEBUG, "IP_STREAMS: Clock adjusted by %.3f seconds (using SNTP server %s)\r\n",
                   double(answer.offset_ms) / 1000, server.c_str());
    }
    return CLOCK_INTERVAL;
}

} // namespace

void peer_owner_init() {
    clock_task.start("update sntp", follow_clock);
    create_sysvars<SV_NETWORK>({
        {"ip_stream_remote_mac", owner, SV_NO_STORE | SV_READ_ONLY},
        {"ip_stream_locked_mac", only_owner},
        {"ip_stream_audio", with_sound, 0},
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
    return true;
}

bool peer_owner_is_at(uint32_t address) {
    std::lock_guard guard(lock);
    return is_set(get(owner)) && owner_address == address;
}

peer_session::peer_session() {
    std::lock_guard guard(lock);
    ++sessions;
    clock_task.run_soon();
}

peer_session::~peer_session() {
    std::lock_guard guard(lock);
    if (--sessions == 0) {
        owner_address = 0;
        set_owner({});
    }
}
