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

std::string download_viewer_dir() {
    const std::string drive = pc_app_drive.get();
    return "/" + (drive.empty() ? app_drive.get() : drive) + "/Apps/Duvrel2";
}

} // namespace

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

std::vector<std::string> viewer_files() {
    std::vector<std::string> files;
    const std::string folder = download_viewer_dir();
    FS_DSTAT found;
    for (int error = fs_findfirst(found, path_cat(folder, "*").c_str()); error == 0;
         error = fs_findnext(found)) {
        if (found.status.mode & sys::mode_regular) {
            files.push_back(path_cat(folder, found.name));
        }
    }
    fs_findclose(found);
    return files;
}
