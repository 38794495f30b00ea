#include "websrv/provision.h"

#include "base/encode.h"
#include "base/text.h"
#include "drives/diskmonitor.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "net/tls.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/notify.h"
#include "websrv/webfile.h"
#include "websrv/webpages.h"

#include <algorithm>

namespace {

constexpr const char* PAGE_LIST = "/etc/pages.ini";

void make_missing(const std::string& path, std::string (*contents)()) {
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) == 0) {
        return;
    }
    fs_mktree(path.c_str());
    if (!replace_whole_file(path.c_str(), contents())) {
        log_printf(LOG_ERROR, "WEBFILE: %s could not be made\n", path.c_str());
    }
}

std::string certificate_name() {
    std::string name = config.product_name;
    std::ranges::replace_if(
        name, [](char c) { return !std::isalnum(uint8_t(c)) && c != '-'; }, '-');
    return name.empty() ? "recorder" : name;
}

std::string list_line(std::string_view name, std::string_view contents) {
    return std::string(name) + "=" + md5_hex(contents) + "\r\n";
}

// Pages that the program no longer brings go, unless somebody has changed them.
void remove_old_pages(const std::string& root, const std::string& installed) {
    for (const std::string_view line : str_split(installed, "\r\n")) {
        const std::string name(line.substr(0, line.find('=')));
        const std::string path = root + "/" + name;
        std::string contents;
        if (std::ranges::find(web_pages(), name, &web_page::name) == web_pages().end() &&
            read_whole_file(path.c_str(), contents) &&
            list_line(name, contents) == std::string(line) + "\r\n") {
            sys::unlink(path.c_str());
        }
    }
}

// A page is copied when the program brings another one than last time: until then, changes on the card stay.
void copy_pages() {
    const std::string root = web_root();
    const std::string list_path = root + PAGE_LIST;
    std::string installed;
    read_whole_file(list_path.c_str(), installed);
    std::string list;
    for (const web_page& page : web_pages()) {
        const std::string line = list_line(page.name, page.contents);
        const std::string path = root + "/" + page.name;
        sys::file_status status;
        if (installed.find(line) != std::string::npos && sys::stat(path.c_str(), &status) == 0) {
            list += line;
        } else if (fs_mktree(path.c_str()), write_whole_file(path.c_str(), page.contents)) {
            log_printf(LOG_DEBUG, "WEBFILE: new page %s\n", page.name);
            list += line;
        }
    }
    if (list != installed) {
        remove_old_pages(root, installed);
        write_whole_file(list_path.c_str(), list);
    }
}

soon_task& later = *new soon_task; // when a drive comes, or another one serves the pages

} // namespace

void web_provision() {
    make_missing("/appdrive/ETC/USERS.INI",
                 [] { return std::string("[Web]\r\nauth_type=2\r\nconnection_type=2\r\n"); });
    make_missing(SERVER_PEM, [] { return tls_make_certificate(certificate_name()); });
    make_missing(DH_PEM, tls_standard_group);
    if (safe_mode() != SAFE_MODE_USER_UPGRADE) { // then the web drive is somebody's USB stick
        make_missing(web_root() + "/etc/secwebuser.ini",
                     [] { return std::string("[Web]\r\nobject=root\r\n"); });
        copy_pages();
        later.start("WEBPAGES", [] {
            copy_pages();
            return soon_task::DONE;
        });
        drives_changed.listen([] { later.run_soon(); });
        sysvar_watch("web_drive", [](sysvar&) { later.run_soon(); });
    }
}
