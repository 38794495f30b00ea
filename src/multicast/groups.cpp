#include "multicast/groups.h"

#include "hub/sysvar.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "video/cameras.h"

#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <vector>

notice<> mcast_changed("multicast wanted or set up otherwise");

namespace {

constexpr uint32_t FIRST_GROUP = 0xEFFF0101; // 239.255.1.1
constexpr int LAST_BASE_PORT = 0xFFFF - 2 * MAX_CAMERAS;
constexpr std::chrono::seconds REPORT_LASTS{10};
constexpr const char* audio_names[] = {"L16", "PCMU", "DVI4"}; // as rtp_audio_codec counts

enum mcast_method : uint32_t { BY_RECEIVERS = 1, CONTINUOUS = 2, BY_WEB_CLIENTS = 4 };

std::atomic<uint32_t> mcast_ip_address = FIRST_GROUP;
std::atomic<int32_t> mcast_base_port_no;
std::atomic<int32_t> mcast_set_by_ip;
sv_array<int32_t, MAX_CAMERAS> mcast_ttl;
std::atomic<uint32_t> mcast_enable_mask;
std::atomic<uint32_t> mcast_methods;
std::atomic<uint32_t> mcast_ether_port_no;
std::atomic<uint32_t> mcast_audio_codec;

struct demand {
    os_clock::time_point received_until{};
    int holders = 0;
};
std::mutex lock;
std::array<demand, MAX_CAMERAS> demands;

mask64 enabled_by(mcast_method method) {
    return mcast_methods & method ? mask64(uint64_t(mcast_enable_mask)) : mask64();
}

void multicast_config_changed() {
    log_printf(LOG_DEBUG, "MULTICAST: Configuration changed\n");
    mcast_changed.tell();
}

std::string interface_name() {
    return "eth" + std::to_string(mcast_ether_port_no);
}

void count_holders(mask64 cameras, int change) {
    std::lock_guard guard(lock);
    for (const camera_number camera : cameras.cameras()) {
        demands[camera.index()].holders += change;
    }
}

} // namespace

void multicast_init_sysvars() {
    create_sysvars<SV_NETWORK>({
        {"multicast_avail", sv_get([] { return 1u; })},
        {"mcast_ttl", mcast_ttl, 1, sv_within(0, 255), multicast_config_changed},
        {"mcast_base_port_no", mcast_base_port_no, 2000, sv_within(2, LAST_BASE_PORT),
         multicast_config_changed},
        {"mcast_set_by_ip", mcast_set_by_ip, 0, multicast_config_changed},
        {"mcast_enable_mask", mcast_enable_mask, 0, multicast_config_changed},
        {"mcast_ip_address", sv_ip_text(mcast_ip_address), FIRST_GROUP, multicast_config_changed},
        {"mcast_methods", mcast_methods, BY_RECEIVERS, sv_within(0, 7), multicast_config_changed},
        {"mcast_ether_port_no", mcast_ether_port_no, 0, sv_within(0, 99), multicast_config_changed},
        {"mcast_audio_codec", mcast_audio_codec, 0, sv_within(0, 2).otherwise(0), multicast_config_changed},
    });
}

// The cameras differ by their ports or, when that is set, by the last byte of their addresses.
mcast_group mcast_group_of(camera_number camera) {
    if (!camera.is_valid()) {
        return {};
    }
    const uint32_t address = mcast_ip_address;
    const int port = mcast_base_port_no;
    mcast_group group;
    if (mcast_set_by_ip) {
        group.address = (address & ~0xFFu) | ((address + uint32_t(camera.index())) & 0xFF);
        group.port = uint16_t(port);
    } else {
        group.address = address;
        group.port = uint16_t((port & ~1) + 2 * int(camera.index()));
    }
    group.hops = mcast_ttl[camera.index()];
    group.interface = interface_name();
    return group;
}

uint32_t mcast_own_address() {
    uint32_t address = 0;
    net_link_addr_get(interface_name(), address);
    return socket_served_address(address);
}

std::string mcast_audio_name() {
    return audio_names[mcast_audio_codec];
}

rtp_audio_codec mcast_audio_format() {
    return rtp_audio_codec(mcast_audio_codec.load());
}

mask64 mcast_receivers_mask() {
    return enabled_by(BY_RECEIVERS);
}

bool mcast_may_hold() {
    return mcast_methods & BY_WEB_CLIENTS;
}

mask64 mcast_active_mask() {
    const mask64 by_receivers = mcast_receivers_mask();
    const os_clock::time_point now = os_clock::now();
    mask64 active = enabled_by(CONTINUOUS);
    std::lock_guard guard(lock);
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        const demand& wanted = demands[camera.index()];
        if (wanted.holders > 0 || (by_receivers.has(camera) && wanted.received_until > now)) {
            active.add(camera);
        }
    }
    return active;
}

bool mcast_is_undescribed(camera_number camera) {
    std::lock_guard guard(lock);
    return enabled_by(CONTINUOUS).has(camera) || demands[camera.index()].holders > 0;
}

void mcast_received(camera_number camera) {
    const os_clock::time_point now = os_clock::now();
    std::unique_lock guard(lock);
    os_clock::time_point& until = demands[camera.index()].received_until;
    const bool is_new = until <= now;
    until = now + REPORT_LASTS;
    guard.unlock();
    if (is_new) {
        mcast_changed.tell();
    }
}

mcast_hold::mcast_hold(mask64 held) : cameras(held) {
    count_holders(cameras, 1);
    mcast_changed.tell();
}

mcast_hold::~mcast_hold() {
    count_holders(cameras, -1);
}
