#pragma once

// The registry of console commands. The longest name that the line begins with is the one that runs; its
// handler finds the whole line in the session and writes to the calling thread's output stream.

#include <cstdint>
#include <vector>

enum class tn_service { internal, telnet, serial, ssh };

struct tn_session {
    int handle = -1; // the connection's socket; -1 without one
    tn_service service = tn_service::internal;
    char line[130] = "";
    int length = 0;
    int state = 0;
    char user[32] = "";
    char peer[48] = ""; // the other side's address; empty at a terminal
};

using tn_handler = void (*)(tn_session& session);

// The texts are not copied. A name that is taken ends the start.
void tn_cmd_add(const char* name, tn_handler handler, const char* help);

// A command that is the whole line ("TCP PORTS"). These are looked up before the others.
void tn_cmd_add_exact(const char* name, tn_handler handler, const char* help);

int tn_cmd_execute(const char* line, tn_session& session); // 0 when a row matched, else 1
int tn_cmd_run_line(const char* line);                     // for modules, without a session

struct tn_command {
    const char* name;
    tn_handler handler;
    const char* help; // empty: HELP leaves it out
    bool exact;
};
std::vector<tn_command> tn_commands();

// Into the user log, under the session's name, without passwords and the values of hidden variables.
void tn_log_line(const tn_session& session, const char* mark, const char* line);

// Writes to the calling thread's output stream, if it has one.
int console_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// What follows the command word, without leading blanks.
const char* tn_cmd_arguments(const tn_session& session);
