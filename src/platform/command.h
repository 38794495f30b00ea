#pragma once

// The registry of console commands. A handler finds its whole line in the session and writes to the calling
// thread's output stream.

#include <cstdint>

enum class tn_service { internal, telnet, serial, ssh };

struct tn_session {
    int handle = -1; // the connection's socket; -1 without one
    tn_service service = tn_service::internal;
    char line[130] = "";
    int length = 0;
    int state = 0;
    char user[32] = "";
    void* editor = nullptr; // what the console keeps for its own session
};

using tn_handler = void (*)(tn_session& session);

// 1, or 0 when the table is full. The texts are not copied.
int tn_cmd_add(const char* name, tn_handler handler, const char* help);

int tn_cmd_execute(const char* line, tn_session& session); // 0 when a row matched, else 1
int tn_cmd_run_line(const char* line);                     // for modules, without a session

// Writes to the calling thread's output stream.
int console_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// What follows the command word, without leading blanks.
const char* tn_cmd_arguments(const tn_session& session);
