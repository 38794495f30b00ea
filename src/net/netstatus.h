#pragma once

// What the host's network looks like from the unit, on the calling task's output stream.

void net_print_tables();     // routes and interfaces
void net_print_mbuf_stats(); // memory of a network stack, which the host has and the unit has not

void net_status_init(); // the console commands IPROUTE and NETMEM
