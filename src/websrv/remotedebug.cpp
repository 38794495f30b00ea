#include "websrv/remotedebug.h"

#include "base/number.h"
#include "base/text.h"
#include "commands/console.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "net/socket.h"
#include "os/os.h"
#include "os/thread.h"
#include "video/cameras.h"

#include <string>
#include <vector>

namespace {

constexpr uint16_t DEBUG_PORT = 5201;
constexpr int CTRL_D = 4;

struct remote_log {
    std::string host;
    int socket;
    FILE* output;
};

void show_lines(const remote_log& log) {
    std::string text;
    char piece[1024];
    ssize_t size;
    while ((size = socket_receive(log.socket, piece, sizeof piece)) > 0) {
        text.append(piece, size_t(size));
        for (size_t end; (end = text.find('\n')) != std::string::npos; text.erase(0, end + 1)) {
            std::fprintf(log.output, "%s: %.*s\n", log.host.c_str(), int(end), text.c_str());
        }
        std::fflush(log.output);
    }
}

void remote_debug(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    remote_log log{words.size() > 1 ? words[1] : "", -1, OS_THREAD_STDOUT_GET()};
    if (equal_without_case(log.host, "-c")) {
        log.host =
            words.size() > 2 ? camera_source_host(camera_number(whole_number(words[2]).value_or(0))) : "";
    }
    if (log.host.empty() || log.host[0] == '-') {
        console_printf(
            "Usage: \r\n    remote_debug <IP or name>\r\n    remote_debug -c <camera of another unit>\r\n"
            "<Ctrl>d to exit\r\n");
        return;
    }
    console_printf("Report debug from %s\r\n", log.host.c_str());
    ip_endpoint unit{0, DEBUG_PORT};
    if (net_resolve(log.host.c_str(), unit.address) == resolve_status::found) {
        log.socket = socket_connect(unit, 10000);
    }
    if (log.socket < 0) {
        console_printf("Failed to open connection to %s\r\n", log.host.c_str());
        return;
    }
    joined_thread reader;
    reader.start("remotedbg", [&log] { show_lines(log); });
    for (int key = 0; key >= 0 && key != CTRL_D;) {
        key = tn_cmd_getc();
    }
    socket_shutdown(log.socket);
    reader.join();
    socket_close(log.socket);
}

} // namespace

void remote_debug_init() {
    tn_cmd_add("REMOTE_DBG", remote_debug, "Display debug from remote server\r\n");
}
