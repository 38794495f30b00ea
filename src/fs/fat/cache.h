#pragma once

// The folders of a volume that are in memory. Its caller holds the volume's lock.

#include "fs/fat/disk.h"

#include <memory>
#include <unordered_map>

namespace fat {

class folder_cache {
  public:
    explicit folder_cache(disk& under) : raw(under) {}

    int get(uint32_t cluster, std::shared_ptr<folder>& found);
    const folder* find_loaded(uint32_t cluster) const; // null when it isn't in memory
    void add(std::shared_ptr<folder> made);
    void forget(uint32_t cluster) { folders.erase(cluster); }
    int write(); // what changed

  private:
    void trim();

    disk& raw;
    std::unordered_map<uint32_t, std::shared_ptr<folder>> folders;
    uint64_t uses = 0;
};

} // namespace fat
