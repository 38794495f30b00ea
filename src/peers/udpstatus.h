#pragma once

// Tells a monitoring host how the unit, its cameras and its disks are, in text packets over UDP: at the
// start, at an interval, when the host asks and through udp_status.cgi.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

void udp_status_register(); // before the settings are read
void udp_status_init();     // afterwards

// A packet of the protocol "iBus": "01", local time, type, length, and the content between tabs.
struct ibus_packet {
    std::string timestamp;
    int message_type = 0;
    std::string content;
};
std::string ibus_compile(const ibus_packet& packet);

// What a host asks for: 1 to 4, or 99 for a test; 0 for another word. Nothing when the packet isn't right.
std::optional<int> ibus_read_query(std::string_view packet);
