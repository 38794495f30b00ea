#include "archive/statusreport.h"

#include "archive/archivesettings.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <string>

namespace {

constexpr const char* LIST = "/appdrive/etc/status.ini";
constexpr std::string_view HOME = "{my_home=";

bool is_due(int32_t now) {
    const int64_t frequency = config.recorder ? ftp_health_frequency.load() : 0;
    const int64_t passed = now - int64_t(ftp_last_health); // below 0: the clock was set back
    return passed < 0 || passed >= frequency;
}

void send(uint32_t server, const std::string& report, int32_t now) {
    const std::string path =
        strprintf("/tool/telnet/%s/ETHER/%u", ip4_text(server).c_str(), ftp_telnet_port.load());
    const int connection = sys::open(path.c_str(), sys::open_write);
    if (connection < 0) {
        log_printf(LOG_DEBUG, "DOWNLOAD: nobody takes the status report at %s\n", path.c_str());
        return;
    }
    const bool sent = sys::write(connection, report.data(), report.size()) == ssize_t(report.size());
    sys::close(connection);
    if (sent) {
        ftp_last_health = uint32_t(now);
        sysvar_changed("ftp_last_health");
    }
}

} // namespace

bool send_status_report(uint32_t server, size_t events) {
    std::string list;
    if (!read_whole_file(LIST, list)) {
        return true;
    }
    std::string home;
    std::string report = strprintf("%zu events to download\r\n", events);
    for (const std::string_view raw : str_split(list, "\r\n")) {
        const std::string_view line = str_trimmed(raw);
        std::string value;
        if (line.starts_with(HOME)) {
            home = line.substr(HOME.size(), line.find('}') - HOME.size());
        } else if (const std::string name(line); !name.empty() && echo_ssi_var(name.c_str(), value) == 0) {
            report += name + " = " + value + "\r\n";
        }
    }
    if (const int32_t now = time_current_secs(); is_due(now)) {
        send(server, report, now);
    }
    const std::string server_home = ftp_server_home.get();
    if (home.empty() || server_home.empty() || equal_without_case(home, server_home)) {
        return true;
    }
    log_printf(LOG_DEBUG, "DOWNLOAD: server not at home, can't download any events here!\n");
    return false;
}
