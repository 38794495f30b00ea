#include "board/tunnel.h"

#include <cerrno>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <utility>

bool tunnel::open(const std::string& name) {
    close();
    file = ::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
    ifreq request = {};
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    name.copy(request.ifr_name, sizeof request.ifr_name - 1);
    if (file >= 0 && ioctl(file, TUNSETIFF, &request) != 0) {
        close();
    }
    return file >= 0;
}

void tunnel::close() {
    if (file >= 0) {
        ::close(std::exchange(file, -1));
    }
}

ssize_t tunnel::read(std::span<uint8_t> packet, int timeout_ms) {
    pollfd waiting = {file, POLLIN, 0};
    if (poll(&waiting, 1, timeout_ms) <= 0) {
        return 0;
    }
    const ssize_t size = ::read(file, packet.data(), packet.size());
    return size < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : size;
}

bool tunnel::write(std::span<const uint8_t> packet) {
    return ::write(file, packet.data(), packet.size()) == ssize_t(packet.size());
}
