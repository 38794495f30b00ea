#pragma once

// This unit's pictures as datagrams to the unit that asked for them, and again what got lost on the way.

#include <cstdint>

void udp_server_init();
void udp_server_client(uint32_t address); // which wants them, and lives
