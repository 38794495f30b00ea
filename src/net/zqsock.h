#pragma once

// A connection that may go through TLS: whoever writes and reads with the zq_ calls needn't know. Small
// writes can be collected into one.

#include "board/memoryfile.h"
#include "net/tls.h"

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <sys/types.h>

// Writes all of it or fails; a peer that takes nothing for 30 seconds has left.
ssize_t zq_write(int socket, const void* data, size_t size);
ssize_t zq_write(int socket, std::string_view text);
ssize_t zq_read(int socket, void* buffer, size_t size);
bool zq_is_connected(int socket);

void sock_assign_ssl(int socket, std::shared_ptr<tls_session> session);
void sock_remove_ssl(int socket);
std::shared_ptr<tls_session> sock_ssl(int socket); // null: a plain connection

ssize_t zq_write_pieces(int socket, std::span<const std::string_view> pieces); // in one go where possible

// A header and contents that are sent without being copied, where the connection allows it.
ssize_t zq_write_file(int socket, std::string_view header, const memory_file& contents);

// What has come, at least one byte; 0 when the peer has closed; -1 after the time.
ssize_t zq_receive(int socket, void* buffer, size_t size, int timeout_ms);

// Nothing follows: tells the peer and waits for it to close, as socket_finish().
void zq_finish(int socket, int patience_ms = 0);

// While it lives, what this thread writes to the socket leaves in large pieces. Nothing else may write to it.
class zq_collect {
  public:
    explicit zq_collect(int socket);
    explicit zq_collect(std::string& text); // for what is written to target(): no connection, but this text
    ~zq_collect();
    zq_collect(const zq_collect&) = delete;
    zq_collect& operator=(const zq_collect&) = delete;

    bool flush(); // false when the peer has left
    bool add(std::string_view text);
    int target() const { return socket; }

  private:
    int socket;
    std::string* const kept = nullptr;
    std::string waiting;
    zq_collect* outer;
    bool broken = false;
};
