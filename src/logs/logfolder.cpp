#include "logs/logfolder.h"

#include "base/path.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "hub/command.h"

#include <algorithm>

namespace {

constexpr const char* FOLDERS[] = {"/logdrive/logs", "/datadrive/logs"};
constexpr const char* OWN_LOGS[] = {"access.txt",       "access_bak.txt", "arc_log.txt",      "archive.txt",
                                    "bak.txt",          "connect.txt",    "connect_bak.txt",  "dbglog.txt",
                                    "dbglog_bak.txt",   "download.txt",   "download_bak.txt", "log.txt",
                                    "partition*.txt",   "request.txt",    "seclog.log",       "security.txt",
                                    "security_bak.txt", "sendmail.txt",   "sendmail_bak.txt", "sms.txt",
                                    "sms_bak.txt",      "sms_old.txt",    "sms_srv.txt",      "startup.txt",
                                    "startup_bak.txt",  "user-log-*"};

} // namespace

bool is_own_log(const std::string& path) {
    std::string file;
    fs_canonical_path(path.c_str(), file);
    file.erase(file.find_last_not_of(" .") + 1); // as drives do
    return std::ranges::any_of(FOLDERS, [&](const char* each) {
        std::string folder;
        fs_canonical_path(each, folder);
        return std::ranges::any_of(
            OWN_LOGS, [&](const char* log) { return fs_wildcard_match(folder + "/" + log, file); });
    });
}

void write_or_show(const std::string& drive, const std::string& name, const std::string& text) {
    const std::string path = drive + "/logs/" + path_file_part(name);
    if (!name.empty()) {
        console_printf("Logging variables to %s\r\n", path.c_str());
        if (!is_own_log(path) && write_whole_file(path.c_str(), text)) {
            return;
        }
        console_printf("error writing %s\r\n", path.c_str());
    }
    console_printf("%s", text.c_str());
}
