#pragma once

// Listens for all services and runs their connections in tasks that are shared and reused. A connection whose
// client has to speak first takes no task before it does, so that thousands of silent ones disturb nobody.

#include "net/daemon.h"

inline constexpr std::chrono::seconds REQUEST_TIME{10}; // for a client to send its whole request

void listener_start(const daemon_row& row); // tries again every 2 seconds until it has got its port
void listener_refuse_new(bool refuse);      // while memory is critically low
void listener_set_limit(int tasks);         // connections served at the same time

// While a task is inside, its client has sent no complete request yet: when all tasks are taken, the one that
// has waited longest is cut off in favour of a new connection.
class awaiting_request {
  public:
    explicit awaiting_request(const daemon_connection& connection);
    ~awaiting_request();
    awaiting_request(const awaiting_request&) = delete;
    awaiting_request& operator=(const awaiting_request&) = delete;

  private:
    const daemon_connection& client;
};

// While a task is inside, it only waits for a connection's end and doesn't count as busy.
class only_waiting {
  public:
    only_waiting();
    ~only_waiting();
    only_waiting(const only_waiting&) = delete;
    only_waiting& operator=(const only_waiting&) = delete;
};
