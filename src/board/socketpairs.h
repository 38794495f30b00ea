#pragma once

// Sockets for libraries that want one of their own, and waiting for several at once.

#include "board/sockets.h"

int host_socket_duplicate(int socket);           // for a library that closes what it gets
int host_socket_low(int socket);                 // instead of it, for a library that waits by select(); or -1
bool host_socket_pair(std::array<int, 2>& ends); // joined to each other
int host_socket_next_byte(int socket);           // which stays there, or -1

struct socket_interest {
    int socket;
    uint32_t events; // of socket_wait()
};
void host_socket_wait_any(std::span<const socket_interest> sockets, int timeout_ms);
