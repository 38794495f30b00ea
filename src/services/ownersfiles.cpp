#include "services/ownersfiles.h"

#include "base/path.h"
#include "base/text.h"
#include "fs/paths.h"
#include "websrv/webfile.h"
#include "websrv/webpages.h"

#include <algorithm>

bool belongs_to_owner(const std::string& canonical_path) {
    constexpr const char* FOLDERS[] = {"/QNC/", "/BASIC/", "/ETC/"};
    const std::string path = str_copy_upper(fs_data_path(canonical_path)) + "/";
    std::string root;
    fs_canonical_path(web_root().c_str(), root);
    root = str_copy_upper(root) + "/";
    const auto is_in = [&](const char* folder) { return path.find(folder) != path.npos; };
    const auto leads_to = [&](const web_page& page) {
        return (root + str_copy_upper(page.name) + "/").starts_with(path);
    };
    const std::string kind =
        str_copy_upper(path_extension(canonical_path)); // scripts run in what links lead to
    return kind.starts_with("HTM") || kind.starts_with("SHT") || kind == "JS" || kind == "SVG" ||
           std::ranges::any_of(FOLDERS, is_in) ||
           (path.size() > root.size() && std::ranges::any_of(web_pages(), leads_to));
}
