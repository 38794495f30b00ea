#pragma once

// The contents of small files that are often asked for, kept in a bounded amount of memory.

#include "base/files.h"
#include "board/memoryfile.h"

#include <memory>
#include <string>

// The file's contents as its status tells them; null when it can't be read, or is too large to be kept or to
// have a copy for each request while it changes.
std::shared_ptr<const memory_file> file_contents(const std::string& path, const sys::file_status& status);
