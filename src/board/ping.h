#pragma once

// A socket for echo requests, for net/ping.cpp alone. The other calls of sockets.h work on it.

// With the right to it a raw socket, whose datagrams begin with the IP header; else the host's ping socket,
// which gives the requests an identifier of its own.
int host_ping_socket(bool& raw);
