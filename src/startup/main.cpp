#include "base/errors.h"
#include "board/chips/serial.h"
#include "board/folder.h"
#include "board/memory.h"
#include "board/options.h"
#include "board/ownnetwork.h"
#include "board/process.h"
#include "net/socket.h"
#include "startup/arguments.h"
#include "startup/firmware.h"

#include <cstdio>
#include <cstring>

namespace {

bool is_ssh_taken() {
    const int listener = socket_listen(SSH_PORT, 1);
    const bool taken = listener < 0 && sys::error() == sys::eaddrinuse;
    socket_close(listener);
    return taken;
}

} // namespace

int main(int argc, char** argv) {
    const std::span<const char* const> arguments(argv + 1, size_t(argc - 1));
    for (const char* word : arguments) {
        if (strcmp(word, "--help") == 0) {
            fputs(usage_text, stdout);
            return 0;
        }
    }
    std::string problem = parse_arguments(arguments, options);
    if (problem.empty()) {
        problem = data_folder_take(options);
    }
    if (problem.empty()) {
        serial_lines_open(problem);
    }
    if (problem.empty() && !options.own_network.empty()) {
        problem = own_network_make(options.own_network);
    }
    if (!problem.empty()) {
        fprintf(stderr, "%s\n", problem.c_str());
        return END_ERROR;
    }
    options.ssh_is_taken = options.port_offset == 0 && is_ssh_taken();
    return supervise(run_firmware);
}
