#pragma once

// Pictures for many viewers at once. A few threads write to all connections without ever waiting for one of
// them; a viewer that falls behind loses whole messages. The data are shared, never copied.

#include <chrono>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// What all its viewers get alike, built once: the pieces are sent one after the other.
struct push_message {
    std::string header;                   // bytes of its own, sent first
    std::vector<std::string_view> pieces; // bytes that somebody else keeps
    std::shared_ptr<const void> owner;    // lets go of them when the last viewer has been served
};

struct push_record;
struct push_queue;

// One viewer's connection, plain or HTTPS. Everything that the connection's own task sends, such as the
// answer's header, is sent before. While this object lives, only the push writes to the socket.
class push_connection {
  public:
    // At most this many messages wait for the viewer, and so many that go ahead of them; a new one beyond
    // that is dropped. A viewer that takes nothing for so long has left; 0: as the settings of the pages say.
    explicit push_connection(int socket, int max_waiting = 2, int max_ahead = 0,
                             std::chrono::seconds patience = {});
    ~push_connection(); // what waits is dropped; no thread touches the socket afterwards
    push_connection(const push_connection&) = delete;
    push_connection& operator=(const push_connection&) = delete;

    // Any thread may call it, and it never waits. False when the message was dropped.
    bool send(std::shared_ptr<const push_message> message);
    bool send_ahead(std::shared_ptr<const push_message> message); // small ones in a hurry, such as sound

    bool has_room() const; // for one more message

    void finish(std::shared_ptr<const push_message> last = nullptr); // no message follows

    // Waits until the viewer has left, or all is sent after finish(). False: the time is over. A task that
    // waits here doesn't count as one that serves a request.
    bool wait_end(int timeout_ms = -1);

    bool ended() const;
    size_t sent_bytes() const;
    size_t unsent_bytes() const; // of those that still are in this machine
    unsigned dropped() const;    // messages, since the start

  private:
    bool send(std::shared_ptr<const push_message>&& message, push_queue& queue);
    void schedule();

    std::shared_ptr<push_record> record;
};

void push_sysvars_init();
