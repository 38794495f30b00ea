#pragma once

// Console commands that look at the network: TCP PORTS, TCP SOCKETS, TRACEROUTE and IPDEBUG.

void net_commands_init();

// What IPDEBUG and "ip_db_level" write into the debug log, the topics being its bits.
enum ip_debug_topic : int {
    IP_DEBUG_LOCAL_STREAMS = 1,
    IP_DEBUG_UDP_LOSS = 7, // datagrams are lost on purpose
    IP_DEBUG_STREAMS = 8,
    IP_DEBUG_CAMERAS = 9,
    IP_DEBUG_PACKETS = 10,
    IP_DEBUG_CAMERA_FAILURES = 11,
};
bool ip_debug(ip_debug_topic topic);
