#include "board/localsocket.h"

#include "board/options.h"

#include <cstdio>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

// The address reaches the folder through its descriptor, since a socket's path holds only 107 characters.
bool bind_in_folder(int listener, int folder, const char* name, int mode) {
    unlinkat(folder, name, 0); // left by a unit that was killed
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", folder, name);
    fchmod(listener, 0600); // the file is made with this mode
    return bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
           fchmodat(folder, name, mode_t(mode), 0) == 0;
}

} // namespace

int local_socket_listen(const char* name, int mode) {
    const int folder = open(options.data.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool listens = folder >= 0 && listener >= 0 && bind_in_folder(listener, folder, name, mode) &&
                         listen(listener, 16) == 0;
    close(folder);
    if (!listens) {
        close(listener);
        return -1;
    }
    return listener;
}

int local_socket_accept(int listener) {
    for (;;) {
        const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection >= 0) {
            return connection;
        }
        usleep(100000); // out of descriptors: some will be closed
    }
}
