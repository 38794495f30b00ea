#pragma once

// Console sessions: log-in, edited command line, commands, and the pass to files and messages.

#include "hub/command.h"

// Runs a session on the calling task's input and output streams until the operator quits or has left, or has
// typed nothing for 15 minutes. The caller sets handle, service and peer; user and state when somebody is
// known already.
bool console_is_open(); // false once it was switched off for the network
void process_telnet_requests(tn_session& session);
void process_ssh_requests(tn_session& session, bool has_terminal); // which then shows what is typed

enum tn_state : int { TN_USER_NAME = 0, TN_PASSWORD = 1, TN_LOGGED_IN = 2, TN_SILENT = 3 };

// Waits for the operator's next character; -1 when he has left or typed nothing for 15 minutes.
int tn_cmd_getc();
bool console_ask(const char* question); // "y" or "n"

void console_init(); // registers the built-in commands and serves telnet
