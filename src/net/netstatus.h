#pragma once

// What the host's network looks like from the unit, on the calling task's output stream.

void net_print_tables();     // routes and interfaces
void net_print_mbuf_stats(); // what memory the host uses for the network

void net_status_init(); // the console commands IPROUTE, ARP, IPCFG and NETMEM
