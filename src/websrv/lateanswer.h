#pragma once

#include "net/daemon.h"

#include <string>

void late_answers_init();

// Sends an answer a second later and ends the connection, which it takes over: no task waits for that.
void answer_late(daemon_connection& connection, std::string answer);
