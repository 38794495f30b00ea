#include "archive/filetree.h"

#include "base/path.h"

#include <vector>

constexpr int MOST_LEVELS = 254; // a damaged folder may lie in itself

void file_op_walk_tree(const std::string& folder, int levels, const file_call& call) {
    levels = levels < 1 ? MOST_LEVELS : levels;
    std::vector<std::string> below;
    FS_DSTAT found;
    for (int error = fs_findfirst(found, path_cat(folder, "*").c_str()); error == 0;
         error = fs_findnext(found)) {
        const std::string path = path_cat(folder, found.name);
        if (!(found.status.mode & sys::mode_directory)) {
            call(path, found);
        } else if (levels != 1 && !found.name.starts_with('.')) {
            below.push_back(path);
        }
    }
    fs_findclose(found);
    for (const std::string& next : below) {
        file_op_walk_tree(next, levels - 1, call);
    }
}
