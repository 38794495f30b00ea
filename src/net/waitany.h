#pragma once

// Waiting for several sockets at once.

#include "board/socketpairs.h"

// The first one is the client's: for him the thread waits, as others see it (waiting_note of net/socket.h).
void socket_wait_any(std::span<const socket_interest> sockets, int timeout_ms);
