#include "services/ownersfiles.h"

#include "base/files.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "websrv/webfile.h"
#include "websrv/webpages.h"

#include <algorithm>

namespace {

// Programs and settings; reports and mails that wait, and what is deleted on the server of the archive; which
// stretches are wanted there, and whether their protection ends then: that folder has any name.
constexpr const char* PLACES[] = {"/QNC/",          "/BASIC/",   "/ETC/", "/UNSENT/", "/USEREVENTS.INI/",
                                  "/DOWNLOAD.INI/", "/SYS_DATA/"};

// On every drive, with the viewer that goes along on all drives and discs with copies. What other units
// archive here lies deeper.
constexpr const char* EVIDENCE[] = {"/VIDEO/", "/TEXT/", "/DBASE/", "/LOGS/", "/APPS/"};

// They run wherever a link leads to such a file.
bool may_hold_scripts(const std::string& path) {
    const std::string kind = str_copy_upper(path_extension(path));
    return kind.starts_with("HTM") || kind.starts_with("SHT") || kind == "JS" || kind == "SVG";
}

// "/MDD0/SETTINGS/": no name is the beginning of another one
std::string comparable(const std::string& path) {
    return str_copy_upper(path) + "/";
}

// Other units archive there, too, and make it when it is missing.
bool is_own_archive(const std::string& folder) {
    sys::file_status status;
    return comparable(folder).ends_with("/DLOAD/") && sys::stat(folder.c_str(), &status) == 0;
}

// Of "frame.js_upd" it is "frame.js".
std::string without_shadow_end(std::string path) {
    while (str_copy_upper(path).ends_with(str_copy_upper(SHADOW_END))) {
        path.resize(path.size() - SHADOW_END.size());
    }
    return path;
}

} // namespace

bool belongs_to_owner(const std::string& canonical_path) {
    const std::string file = without_shadow_end(fs_data_path(canonical_path));
    const std::string path = comparable(file);
    std::string root;
    fs_canonical_path(web_root().c_str(), root);
    const std::string_view on_drive = std::string_view(path).substr(path.find('/', 1));
    const auto lies_here = [&](const char* place) { return path.find(place) != path.npos; };
    const auto proves = [&](const char* folder) { return on_drive.starts_with(folder); };
    const auto leads_there = [&](const web_page& page) {
        return comparable(root + "/" + page.name).starts_with(path);
    };
    return may_hold_scripts(file) || std::ranges::any_of(PLACES, lies_here) || is_own_archive(file) ||
           std::ranges::any_of(EVIDENCE, proves) ||
           (path.size() > root.size() + 1 && std::ranges::any_of(web_pages(), leads_there));
}

bool has_no_room_for_others(const std::string& canonical_path) {
    const std::string path = fs_data_path(canonical_path);
    std::string settings;
    std::string_view rest;
    fs_canonical_path("/appdrive", settings);
    const std::shared_ptr<file_system> drive = fs_find_mount(path, rest);
    return drive && drive->is_full() &&
           (drive == fs_find_mount(settings, rest) || drive == fs_find_mount("/nvd0", rest));
}
