#pragma once

// What the switch gets for an open file and an open folder of a FAT volume.

#include "fs/fat/volume.h"

#include <memory>

namespace fat {

std::unique_ptr<open_file> make_open_file(std::shared_ptr<volume> owner, std::shared_ptr<file_node> node,
                                          bool writes);
std::unique_ptr<open_folder> make_open_folder(std::shared_ptr<volume> owner, std::shared_ptr<folder> opened);

} // namespace fat
