#pragma once

// Who may reach the unit: from which addresses, and on which ports. An empty list lets everybody through. The
// settings "firewall_..." are in force at once but last only when they are saved, so that whoever shuts
// himself out gets in again after a restart.
//
// A service that opens a port for a while lets it through by itself. These return the place among such ports,
// -1 when the port was open anyway, -2 when there are too many.

#include <cstdint>

int firewall_open_port(uint16_t port); // TCP
int firewall_open_udp_port(uint16_t port);
void firewall_close_port(uint16_t port);
void firewall_close_udp_port(uint16_t port);

// Both for the nominal port. What is refused is told by the console's FIREWALL LOG.
bool firewall_permits(uint32_t source, uint16_t port, bool udp);

bool firewall_udp_port_is_open(uint16_t port); // for programs with sockets of their own

void firewall_init();
