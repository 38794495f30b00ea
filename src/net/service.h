#pragma once

// A TCP service of the unit as the daemon table has it, and a connection to it.

#include "board/sockets.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

struct daemon_row;

struct daemon_connection {
    int socket = -1; // closed when the entry returns, unless it has handed it on and left -1
    ip_endpoint peer;
    const daemon_row* row = nullptr;
    std::chrono::steady_clock::time_point accepted;
};

using daemon_entry = void (*)(daemon_connection& connection);

struct daemon_field { // of the records that a path server receives
    int32_t size = 0;
    std::string name;
    std::string format;
};

struct daemon_row {
    std::string name;
    std::string title; // as people know it
    int port = 0;
    daemon_entry entry = nullptr;
    int backlog = 10;
    bool client_first = false; // the client speaks first

    // Settings of the services that "daemons.ini" adds
    std::string path1 = "srvpath";
    std::string path2;
    std::string reply_path = "default_path";
    std::string input_format = "binary";
    std::string output_format = "binary";
    std::string filter_text;
    std::string script; // that serves the connection
    std::vector<daemon_field> fields;
    int32_t total_field_size = 0;
    int32_t channel = -1;
    bool records_picture = false; // of the channel's camera, for each matching packet
    int32_t delim = 0;
    bool little_endian = false;
    bool timestamp = false;
    bool persistent = false;
};
