#pragma once

// Listens for all services and runs their connections in tasks that are shared and reused. A connection whose
// client has to speak first takes no task before it does, so that thousands of silent ones disturb nobody.

#include "net/service.h"

// In ms: a client has 10 seconds to send its whole request.
int request_time_left(const daemon_connection& connection);

void listener_start(const daemon_row& row); // tries again every 2 seconds until it has got its port
void listener_refuse_new(bool refuse);      // while memory is critically low

// Connections served at the same time. When all are taken, a new one replaces one whose task waits for its
// client: of the address that has most of them, the one that waits longest.
void listener_set_limit(uint32_t tasks);

// Who is in over the connection that the calling task serves, as account_changed tells it: then it ends.
void listener_note_login(const std::string& realm, const std::string& user);

// While a task is inside, it only waits for a connection's end and doesn't count as busy.
class only_waiting {
  public:
    only_waiting();
    ~only_waiting();
    only_waiting(const only_waiting&) = delete;
    only_waiting& operator=(const only_waiting&) = delete;
};
