#pragma once

// Bytes in memory that the host can send without copying them first.

#include <cstddef>
#include <memory>
#include <string_view>
#include <sys/types.h>

class memory_file {
  public:
    static std::shared_ptr<memory_file> create(size_t size); // null when there is no room
    ~memory_file();
    memory_file(const memory_file&) = delete;
    memory_file& operator=(const memory_file&) = delete;

    char* data() { return bytes; }
    std::string_view view() const { return {bytes, size}; }

    // What the socket takes, from an offset on. Waits for room as long as the socket's send time-out says; -1
    // with host_socket_cause() after it.
    ssize_t send(int socket, size_t offset) const;

  private:
    memory_file(int file, char* mapped, size_t length) : descriptor(file), bytes(mapped), size(length) {}

    int descriptor; // -1 for a small one: copying is quicker
    char* bytes;
    size_t size;
};
