#include "net/udpdevice.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <string>

namespace {

struct udp_name {
    uint16_t port = 0;
    std::string host;
};

std::optional<udp_name> read_name(std::string text) {
    if (str_nicmp(text, "\\udp", 4) == 0) {
        text.erase(0, 1);
        std::ranges::replace(text, '\\', '/');
    }
    if (str_nicmp(text, "udp/", 4) != 0 || text.size() < 5 || !is_digit(text[4])) {
        return {};
    }
    const std::vector<std::string_view> words = str_split(text, "/");
    const std::optional<uint16_t> port = leading_number<uint16_t>(words[1]);
    return port ? std::optional(udp_name{*port, words.size() > 2 ? std::string(words[2]) : ""})
                : std::nullopt;
}

std::optional<uint32_t> find_host(const std::string& host) {
    uint32_t address = 0;
    switch (net_resolve(host.c_str(), address)) {
    case resolve_status::found:
        return address;
    case resolve_status::unknown_name:
        log_printf(LOG_DEBUG, "UDP_DRV udp_open: Name %s not known\r\n", host.c_str());
        return {};
    default:
        log_printf(LOG_DEBUG, "UDP_DRV udp_open: Couldn't resolve %s\r\n", host.c_str());
        return {};
    }
}

class udp_device : public tool_device {
  public:
    udp_device(int bound, ip_endpoint to, bool waiting) : socket(bound), peer(to), waits(waiting) {}
    ~udp_device() override { socket_close(socket); }

    void closing() override { socket_shutdown(socket); }

    ssize_t read(void* buffer, size_t size) override {
        ip_endpoint from;
        const ssize_t received = socket_receive_from(socket, buffer, size, from, waits ? -1 : 0);
        if (received >= 0) {
            std::lock_guard guard(lock);
            peer = from;
            peer_has_sent = true;
        }
        return received;
    }

    ssize_t write(const void* data, size_t size) override {
        const std::string_view piece(static_cast<const char*>(data), size);
        return send({&piece, 1});
    }

    int ioctl(uint32_t command, void* argument) override;

  private:
    ssize_t send(udp_pieces pieces) {
        std::unique_lock guard(lock);
        const ip_endpoint to = peer;
        const bool answers = peer_has_sent;
        guard.unlock();
        const ssize_t sent =
            answers ? socket_reply_pieces(socket, pieces, to) : socket_send_pieces_to(socket, pieces, to);
        if (sent < 0) {
            log_printf(LOG_DEBUG, "UDP_DRV: write returned %d, errno %d\n", int(sent), sys::error());
        }
        return sent;
    }

    int set_interface(const std::string& name) {
        log_printf(LOG_DEBUG, "UDP_DRV: set MCAST IF to %s\n", name.c_str());
        uint32_t address = 0;
        if (!net_link_addr_get(name, address)) {
            log_printf(LOG_DEBUG, "UDP_DRV: UDP_SET_MCAST_IF failed to get IF address of %s\n", name.c_str());
        }
        if (socket_multicast_from(socket, address) < 0) {
            log_printf(LOG_DEBUG, "UDP_DRV: failed to set MCAST interface, %d/%s\n", sys::error(),
                       sys::error_text(sys::error()));
        }
        return 0;
    }

    const int socket;
    std::mutex lock;
    ip_endpoint peer;
    bool peer_has_sent = false;
    std::atomic<bool> waits;
};

template <class T> int give(void* argument, T value) {
    *static_cast<T*>(argument) = value;
    return 0;
}

int udp_device::ioctl(uint32_t command, void* argument) {
    ip_endpoint local;
    std::unique_lock guard(lock);
    const ip_endpoint to = peer;
    guard.unlock();
    switch (command) {
    case UDP_PEER_ADDRESS:
        return give(argument, to.address);
    case UDP_LOCAL_PORT:
        return socket_local(socket, local) ? give(argument, local.port) : -1;
    case UDP_SOCKET:
        return give(argument, socket);
    case UDP_WAIT: {
        const int seconds = std::clamp(*static_cast<int*>(argument), 0, INT32_MAX / 1000);
        return give(argument, int(socket_readable(socket, seconds * 1000)));
    }
    case UDP_PEER_PORT:
        return give(argument, to.port);
    case UDP_SET_HOPS:
        if (host_socket_multicast_hops(socket, *static_cast<int*>(argument)) != 0) {
            log_printf(LOG_DEBUG, "UDP_DRV: setsockopt IP_MULTICAST_TTL failed\n");
        }
        return 0;
    case UDP_SET_MCAST_IF:
        return set_interface(static_cast<const char*>(argument));
    case UDP_SEND_PIECES:
        return int(send(*static_cast<udp_pieces*>(argument)));
    case UDP_SET_WAITING:
        waits = *static_cast<int*>(argument) != 0;
        return 0;
    default:
        return tool_device::ioctl(command, argument);
    }
}

// The device for a socket that could be opened
std::unique_ptr<tool_device> device_of(int socket, ip_endpoint peer, bool waits) {
    if (socket < 0) {
        log_printf(LOG_DEBUG, "udp_open: Bind failed (errno=%d/%s)\n", sys::error(),
                   sys::error_text(sys::error()));
        return nullptr;
    }
    return std::make_unique<udp_device>(socket, peer, waits);
}

std::optional<udp_name> checked_name(const char* name) {
    const std::optional<udp_name> wanted = read_name(name);
    if (!wanted) {
        log_printf(LOG_DEBUG, "udp_open: Badly formatted %s\n", name);
        sys::set_error(sys::einval);
    }
    return wanted;
}

} // namespace

std::unique_ptr<tool_device> udp_open(const char* name, uint32_t) {
    const std::optional<udp_name> wanted = checked_name(name);
    if (!wanted) {
        return nullptr;
    }
    const std::optional<uint32_t> host = wanted->host.empty() ? std::nullopt : find_host(wanted->host);
    return host ? device_of(socket_udp(0), {*host, wanted->port}, false)
                : device_of(socket_udp(wanted->port), {}, true);
}

std::unique_ptr<tool_device> udp_mcast_open(const char* name, uint32_t flags, const std::string& interface) {
    if (flags & sys::open_write) {
        return udp_open(name, flags);
    }
    const std::optional<udp_name> wanted = checked_name(name);
    if (!wanted) {
        return nullptr;
    }
    const std::optional<uint32_t> group = wanted->host.empty() ? std::nullopt : find_host(wanted->host);
    if (!group || !ip4_is_group(*group)) {
        return device_of(socket_udp(wanted->port), {}, false);
    }
    uint32_t address = 0; // without it the host looks for a route to the group, which not every network has
    net_link_addr_get(interface, address);
    return device_of(socket_udp_group({*group, wanted->port}, address), {}, false);
}

void udp_drv_init() {
    tool_register("udp", udp_open);
}
