#pragma once

// Time over the network: the unit asks a server and serves others.

#include <cstdint>

struct sntp_answer {
    int64_t offset_ms = 0; // what the unit's clock lacks to the server's
    int64_t round_trip_ms = 0;
    int32_t transmit_step = 0; // since the answer before, in ms
    int32_t originate_step = 0;
};

int sntp_time(const char* server, int timeout_seconds, sntp_answer& answer); // 0 or -1

// A server may be years off for the first seconds after its start. So a day and more counts only when the
// answer before said the same.
bool sntp_is_credible(const sntp_answer& answer);

void sntp_server_start(uint16_t port);
void sntp_command_init(); // the console command SNTP

void timesync_sysvars_register(); // keeps the clock close to the server that "sntp_server" names
bool has_time_server();           // that answers, or may still do so for the first time
