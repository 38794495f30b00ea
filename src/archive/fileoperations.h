#pragma once

// Trees of files, and files to and from discs.

#include "archive/isoimage.h"
#include "fs/fileapi.h"

#include <functional>
#include <string>
#include <vector>

// Calls for every file that matches, in a folder and so many levels of those below it (0: all). Folders whose
// names begin with "." are left out. Returns the number of files.
using folder_call = std::function<void(const std::string& folder, int depth)>;
using file_call = std::function<void(const std::string& file, const FS_DSTAT& found)>;
int file_op_walk_tree(const std::string& folder, const std::string& pattern, int depth,
                      const folder_call& enter, const file_call& call,
                      const std::function<void(const std::string& folder)>& leave = {});

// Writes files onto the blank disc of the writer "CD0:", or of the one that the first target names, and reads
// them back. False when anything failed.
bool file_op_burn_cd(const std::vector<std::string>& sources, const std::vector<std::string>& targets,
                     const std::string& volume);
