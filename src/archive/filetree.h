#pragma once

// Every file in a folder and in those below it.

#include "fs/fileapi.h"

#include <functional>
#include <string>

// So many levels of folders, 0: all. Those whose names begin with "." are left out.
using file_call = std::function<void(const std::string& path, const FS_DSTAT& found)>;
void file_op_walk_tree(const std::string& folder, int levels, const file_call& call);
