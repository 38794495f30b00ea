#pragma once

#include <cstdio>

// Asks a host for echoes and prints to the stream, if there is one. Returns the number of good replies, 0 for
// an unknown name, -1 when the host lets us send none.
int ping_remote(const char* host, int count, int delay_ticks, int timeout_ticks, FILE* stream, bool verbose);

void ping_command_init(); // the console command PING
