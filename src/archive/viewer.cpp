#include "archive/viewer.h"

#include "base/files.h"
#include "base/path.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "os/log.h"
#include "websrv/webpages.h"

#include <algorithm>

namespace {

constexpr std::string_view PAGE = "viewer.html";

} // namespace

std::string download_viewer_dir() {
    const std::string drive = pc_app_drive.get();
    return "/" + (drive.empty() ? app_drive.get() : drive) + "/Apps/Duvrel2";
}

void viewer_provision() {
    const auto page = std::ranges::find(web_pages(), PAGE, &web_page::name);
    const std::string path = path_cat(download_viewer_dir(), PAGE);
    std::string installed;
    if (page == web_pages().end() ||
        (read_whole_file(path.c_str(), installed) && installed == page->contents)) {
        return;
    }
    fs_mktree(path.c_str());
    if (!write_whole_file(path.c_str(), page->contents)) {
        log_printf(LOG_ERROR, "DOWNLOAD: %s could not be written\n", path.c_str());
    }
}
