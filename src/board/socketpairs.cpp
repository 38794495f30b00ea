#include "board/socketpairs.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

int host_socket_duplicate(int socket) {
    return fcntl(socket, F_DUPFD_CLOEXEC, 0);
}

int host_socket_low(int socket) {
    const int low = fcntl(socket, F_DUPFD_CLOEXEC, 0);
    close(socket);
    if (low < FD_SETSIZE) {
        return low;
    }
    close(low);
    return -1;
}

bool host_socket_pair(std::array<int, 2>& ends) {
    return socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends.data()) == 0;
}

int host_socket_next_byte(int socket) {
    uint8_t next;
    return recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT) == 1 ? next : -1;
}

void host_socket_wait_any(std::span<const socket_interest> sockets, int timeout_ms) {
    std::vector<pollfd> entries;
    for (const auto& [socket, events] : sockets) {
        entries.push_back(
            {socket, short((events & SOCKET_READ ? POLLIN : 0) | (events & SOCKET_WRITE ? POLLOUT : 0)), 0});
    }
    poll(entries.data(), nfds_t(entries.size()), timeout_ms);
}
