#include "board/ping.h"

#include <netinet/in.h>
#include <sys/socket.h>

int host_ping_socket(bool& raw) {
    const int socket = ::socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMP);
    raw = socket >= 0;
    return raw ? socket : ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_ICMP);
}
