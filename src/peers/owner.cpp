#include "peers/owner.h"

#include "base/format.h"
#include "base/ip4.h"
#include "hub/login.h"
#include "hub/sysvar.h"
#include "logs/seclog.h"
#include "net/sntp.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/clock.h"
#include "video/cameras.h"

#include <algorithm>
#include <cstdlib>
#include <set>

namespace {

using namespace std::chrono_literals;

constexpr auto SILENCE = 20s; // then one who only asked, and took no pictures, owns the unit no more
constexpr auto SHOWN = 20s;   // so long at least the page "Network" shows one who asked
constexpr size_t MOST_TOLD = 100;

constexpr auto CLOCK_INTERVAL = 60s;
constexpr int64_t CLOCK_TOLERANCE_MS = 200; // which pictures of two units may lie apart

// A unit as its commands show it: several can have a copied MAC, and anybody can read it in the network.
struct place {
    mac_address mac{};
    uint32_t address = 0;

    bool is_set() const { return mac != mac_address{}; }
    bool operator==(const place&) const = default;
};

// The same in variables
struct place_variables {
    sv_array<uint8_t, 6> mac;
    std::atomic<uint32_t>& address;

    place get() const {
        place known{{}, address};
        std::ranges::copy(mac, known.mac.begin());
        return known;
    }
    void set(const place& unit) {
        std::ranges::copy(unit.mac, mac.begin());
        address = unit.address;
    }
};

std::mutex lock;
std::atomic<uint32_t> owner_address, asking_address;
place_variables owner{{}, owner_address};   // ip_stream_remote_mac
place_variables let_in{{}, unit_let_in};    // ip_stream_locked_mac and ip_stream_locked_ip
place_variables asking{{}, asking_address}; // ip_stream_asking_mac and ip_stream_asking_ip
os_clock::time_point shown_until;           // who is asking
os_clock::time_point last_command;
place admitted; // who sent it
int sessions = 0;
std::set<uint32_t>& told_of = *new std::set<uint32_t>; // who was refused

std::atomic<int32_t> with_sound; // kept for other programs: whoever shows a camera asks for its sound
soon_task& clock_task = *new soon_task;

std::string text(const mac_address& mac) {
    return strprintf("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
}

void set_owner(const place& unit) {
    owner.set(unit);
    sysvar_changed("ip_stream_remote_mac");
}

// While the pages have no accounts, whoever comes first, or whose MAC was named.
bool may_come(const place& unit) {
    const place known = let_in.get();
    return login_required(login_kind::web) != login_state::open ? unit == known
                                                                : !known.is_set() || unit.mac == known.mac;
}

place current_owner() {
    if (owner.get().is_set() && sessions == 0 && os_clock::now() - last_command > SILENCE) {
        set_owner({});
    }
    return owner.get();
}

bool check(const place& unit) {
    const place bound = current_owner();
    const bool is_free = !bound.is_set() || bound.mac == unit.mac || let_in.get().is_set();
    if (!unit.is_set() || !is_free || !may_come(unit)) {
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: invalid mac %s, ip_stream_locked_mac %s, ip_stream_remote_mac %s\n",
                   text(unit.mac).c_str(), text(let_in.get().mac).c_str(), text(bound.mac).c_str());
        return false;
    }
    if (unit.mac != bound.mac) {
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_remote_mac = %s\n", text(unit.mac).c_str());
    }
    if (unit != bound) {
        set_owner(unit);
    }
    return true;
}

// The page "Network" shows him, so that he can be let in. Whoever asks again and again, also with other MACs,
// keeps others away from there no longer than they do him.
void note_asking(const place& unit) {
    std::unique_lock guard(lock);
    const auto now = os_clock::now();
    if (unit == asking.get() || unit == let_in.get() || !unit.is_set() || now < shown_until) {
        return;
    }
    shown_until = unit.address == asking.address ? shown_until : now + SHOWN;
    asking.set(unit);
    guard.unlock();
    sysvar_changed("ip_stream_asking_mac");
    sysvar_changed("ip_stream_asking_ip");
}

void tell_refusal(const place& unit) {
    {
        std::lock_guard guard(lock);
        if (told_of.size() >= MOST_TOLD || !told_of.insert(unit.address).second) {
            return;
        }
    }
    const std::string address = ip4_text(unit.address);
    seclog_zone_event(SECURITY_TO_DATABASE | SECURITY_TO_LOG, 0, "Unit " + address + " refused",
                      "Unit " + address + " (" + text(unit.mac) + ") may not use these cameras");
}

void let_in_changed() {
    std::lock_guard guard(lock);
    told_of.clear();
    if (owner.get().is_set() && !may_come(owner.get())) {
        set_owner({});
    }
}

// Whoever shows these cameras when the pages get their first account goes on.
void keep_owner() {
    {
        std::lock_guard guard(lock);
        const place bound = current_owner();
        if (!bound.is_set()) {
            return;
        }
        let_in.set(bound);
    }
    sysvar_changed("ip_stream_locked_mac");
    sysvar_changed("ip_stream_locked_ip");
}

bool shows_cameras_of(uint32_t unit) {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (peer_camera_is_of(camera, unit)) {
            return true;
        }
    }
    return false;
}

// Two that follow each other would take on the wrong time of one.
soon_task::duration follow_clock() {
    uint32_t address = 0;
    {
        std::lock_guard guard(lock);
        if (sessions == 0) {
            return soon_task::DONE;
        }
        address = owner.address;
    }
    if (address == 0 || has_time_server() || shows_cameras_of(address)) {
        return CLOCK_INTERVAL;
    }
    const std::string server = ip4_text(address);
    sntp_answer answer;
    if (sntp_time(server.c_str(), 3, answer) != 0) {
        log_printf(LOG_DEBUG, "IP_STREAMS: Could not contact SNTP server\r\n");
    } else if (!has_time_server() && sntp_is_credible(answer) &&
               std::abs(answer.offset_ms) > CLOCK_TOLERANCE_MS) {
        adjust_time_and_set(answer.offset_ms);
        log_printf(LOG_DEBUG, "IP_STREAMS: Clock adjusted by %.3f seconds (using SNTP server %s)\r\n",
                   double(answer.offset_ms) / 1000, server.c_str());
    }
    return CLOCK_INTERVAL;
}

} // namespace

void peer_owner_init() {
    clock_task.start("update sntp", follow_clock);
    first_web_account.listen(keep_owner);
    create_sysvars<SV_NETWORK>({
        // Whoever knows a unit that is let in can pass for it, and see all cameras.
        {"ip_stream_remote_mac", owner.mac, SV_NO_STORE | SV_READ_ONLY | SV_PRIVATE},
        {"ip_stream_locked_mac", let_in.mac, SV_PRIVATE, let_in_changed},
        {"ip_stream_locked_ip", sv_ip_text(let_in.address), SV_PRIVATE, let_in_changed},
        {"ip_stream_asking_mac", asking.mac, SV_NO_STORE | SV_READ_ONLY | SV_PRIVATE},
        {"ip_stream_asking_ip", sv_ip_text(asking.address), SV_NO_STORE | SV_READ_ONLY | SV_PRIVATE},
        {"ip_stream_audio", with_sound, 0},
    });
}

int ip_stream_mac_check(const mac_address& mac, uint32_t address) {
    std::lock_guard guard(lock);
    return owner.address == address && check({mac, address});
}

bool peer_owner_admit(const mac_address& mac, uint32_t address) {
    const place unit = {mac, address};
    note_asking(unit);
    std::unique_lock guard(lock);
    if (check(unit)) {
        admitted = unit;
        last_command = os_clock::now();
        return true;
    }
    guard.unlock();
    tell_refusal(unit);
    return false;
}

bool peer_owner_is_at(uint32_t address) {
    std::lock_guard guard(lock);
    return owner.get().is_set() && owner.address == address;
}

bool peer_camera_is_of(camera_number camera, uint32_t unit) {
    uint32_t address = 0;
    return get_cam_mode(camera) == CAMERA_REMOTE &&
           net_resolve(camera_source_host(camera).c_str(), address) == resolve_status::found &&
           address == unit;
}

peer_session::peer_session(uint32_t address) : address(address) {
    std::lock_guard guard(lock);
    ++sessions;
    // The session before may have ended, and released this unit, since the owner asked for another one.
    if (!owner.get().is_set() && admitted.address == address && may_come(admitted)) {
        set_owner(admitted);
    }
    clock_task.run_soon();
}

peer_session::~peer_session() {
    std::lock_guard guard(lock);
    if (--sessions == 0 && owner.address == address) {
        set_owner({});
    }
}
