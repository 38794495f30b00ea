#include "net/netcommands.h"

#include "base/ip4.h"
#include "base/number.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace {

constexpr int FIRST_PROBE_PORT = 33434;
constexpr int MOST_ROUTERS = 30;
constexpr int PROBES = 3; // for each router
constexpr int PROBE_MS = 2000;

std::atomic<uint32_t> debug_topics; // ip_db_level: a bit for each

struct topic_row {
    ip_debug_topic topic;
    const char* name;
};
constexpr topic_row topics[] = {
    {IP_DEBUG_LOCAL_STREAMS, "Local streams"}, {IP_DEBUG_UDP_LOSS, "Simulated UDP loss"},
    {IP_DEBUG_STREAMS, "IP streams"},          {IP_DEBUG_CAMERAS, "IP camera"},
    {IP_DEBUG_PACKETS, "Packet type"},         {IP_DEBUG_CAMERA_FAILURES, "IP camera failure"},
};

std::string text_of(ip_endpoint point) {
    return ip4_text(point.address) + ":" + std::to_string(point.port);
}

std::vector<tcp_socket> sorted_sockets() {
    std::vector<tcp_socket> sockets = host_tcp_sockets();
    std::ranges::sort(sockets, {}, [](const tcp_socket& socket) {
        return std::tuple(socket.local.port, socket.peer.address, socket.peer.port);
    });
    return sockets;
}

void ports_command(tn_session&) {
    const std::vector<tcp_socket> sockets = sorted_sockets();
    console_printf("%-22s Connections\r\n", "Open port");
    for (const tcp_socket& port : sockets) {
        if (port.listens) {
            const auto connections = std::ranges::count_if(sockets, [&](const tcp_socket& socket) {
                return !socket.listens && socket.local.port == port.local.port;
            });
            console_printf("%-22s %d\r\n", text_of(port.local).c_str(), int(connections));
        }
    }
}

void sockets_command(tn_session&) {
    console_printf("%-22s %-22s %9s %9s\r\n", "Unit", "Peer", "Unread", "Unsent");
    for (const tcp_socket& socket : sorted_sockets()) {
        if (!socket.listens) {
            console_printf("%-22s %-22s %9d %9d\r\n", text_of(socket.local).c_str(),
                           text_of(socket.peer).c_str(), socket.unread, socket.unsent);
        }
    }
}

// True when the host itself has answered.
bool probe_router(uint32_t host, int number) {
    console_printf("%2d ", number);
    bool arrived = false;
    uint32_t last = 0;
    for (int probe = 0; probe < PROBES; ++probe) {
        const uint16_t port = uint16_t(FIRST_PROBE_PORT + number * PROBES + probe);
        const uint32_t start = timerfn_now();
        uint32_t from = 0;
        const probe_answer answer = host_socket_probe({host, port}, number, PROBE_MS, from);
        if (answer == probe_answer::none) {
            console_printf(" *");
            continue;
        }
        const std::string router = from == last ? "" : " " + ip4_text(from);
        console_printf("%s %u ms", router.c_str(), timerfn_elapsed(start));
        last = from;
        arrived |= answer == probe_answer::host;
    }
    console_printf("\r\n");
    return arrived;
}

void traceroute_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    uint32_t host = 0;
    if (words.size() < 2) {
        console_printf("TRACEROUTE host [routers]\r\n");
        return;
    }
    if (net_resolve(words[1].c_str(), host) != resolve_status::found) {
        console_printf("Name %s not known\r\n", words[1].c_str());
        return;
    }
    const int routers = words.size() > 2 ? leading_number(words[2]).value_or(0) : MOST_ROUTERS;
    for (int number = 1; number <= std::clamp(routers, 1, MOST_ROUTERS); ++number) {
        if (probe_router(host, number)) {
            return;
        }
    }
}

void ip_debug_command(tn_session& session) {
    const std::optional<int> topic = leading_number(tn_cmd_arguments(session));
    if (!topic) {
        console_printf("Usage: %s <debug level> -<debug level>\n", "IPDEBUG");
        for (const topic_row& row : topics) {
            console_printf("%2d  %s\r\n", row.topic, row.name);
        }
        return;
    }
    constexpr int ALL = -99;
    const uint32_t bit = 1u << (std::abs(int64_t(*topic)) & 31);
    debug_topics = *topic == 0     ? 0
                   : *topic == ALL ? ~0u
                   : *topic > 0    ? debug_topics | bit
                                   : debug_topics & ~bit;
    log_printf(LOG_DEBUG, "IPCAM: New debug level is %X\n", unsigned(debug_topics));
    console_printf("IPDEBUG now at level %d\n", *topic);
}

void address_command(tn_session& session) {
    const std::string interface = tn_cmd_arguments(session);
    uint32_t address = 0;
    if (interface.empty() || interface.size() > 15) {
        console_printf("BAD parameters for GETIP %s\r\n", interface.c_str());
    } else if (net_link_addr_get(interface, address)) {
        console_printf("IP address of %s: %s\r\n", interface.c_str(), ip4_text(address).c_str());
    } else {
        console_printf("Error getting IP for interface %s\r\n", interface.c_str());
    }
}

} // namespace

void net_commands_init() {
    tn_cmd_add("GETIP", address_command, "<interface> Show its IP address");
    tn_cmd_add_exact("TCP PORTS", ports_command, "List the open TCP ports");
    tn_cmd_add_exact("TCP SOCKETS", sockets_command, "List the TCP connections");
    tn_cmd_add("TRACEROUTE", traceroute_command, "<host> [routers] Show the way to a host");
    tn_cmd_add("IPDEBUG", ip_debug_command,
               "<level> Log more about a kind of network video; -<level>: no more");
    create_sysvar(SV_IPCAM, {"ip_db_level", debug_topics, SV_NO_STORE});
}

bool ip_debug(ip_debug_topic topic) {
    return debug_topics >> topic & 1;
}
