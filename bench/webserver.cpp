// The web server alone, on a disk in memory: for bench/web.py, or to look at pages with a browser.
// bench_webserver PORT_OFFSET FOLDER: the files of the host's folder are put on the web drive.

#include "../tests/unit/memory_disk.h"
#include "base/files.h"
#include "board/options.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "net/daemon.h"
#include "net/logserver.h"
#include "net/telnet.h"
#include "os/timerfn.h"
#include "sysvars/notify.h"
#include "websrv/notifycgi.h"
#include "websrv/request.h"

#include <csignal>
#include <filesystem>
#include <iterator>
#include <unistd.h>

int main(int argc, char** argv) {
    options.port_offset = argc > 1 ? std::atoi(argv[1]) : 8000;
    config.product_name = "HXR2";
    std::signal(SIGPIPE, SIG_IGN);
    timerfn_init();
    timerfn_set_clock(int64_t(time(nullptr)) * 1000);
    fs_init();
    if (!mount_memory_disk(256 << 20, "/mdd0")) {
        std::fprintf(stderr, "no volume: %s\n", sys::error_text(sys::error()));
        return 1;
    }
    for (const char* name : {"/appdrive", "/webdrive", "/logdrive"}) {
        fs_set_logname(name, "/mdd0");
    }
    notify_init();
    notify_cgi_init();
    webserver_sysvars_init();
    webserver_init();
    logserver_init();
    if (argc > 2) {
        for (const auto& entry : std::filesystem::directory_iterator(argv[2])) {
            std::ifstream file(entry.path(), std::ios::binary);
            const std::string text(std::istreambuf_iterator<char>(file), {});
            write_whole_file(("/webdrive/" + entry.path().filename().string()).c_str(), text);
        }
    }
    daemon_start("/appdrive/etc/daemons.ini");
    std::puts("ready");
    std::fflush(stdout);
    while (true) {
        pause();
    }
}
