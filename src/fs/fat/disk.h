#pragma once

// The disk under a FAT volume: exact transfers, chains of clusters, and folders as a whole. Its caller holds
// the volume's lock. The calls return 0 or an error number.

#include "disks/device.h"
#include "fs/fat/folder.h"
#include "fs/fat/layout.h"
#include "fs/fat/table.h"

#include <array>
#include <vector>

namespace fat {

class disk : public medium {
  public:
    geometry volume;
    table entries;
    std::array<uint8_t, SECTOR> boot{};

    int attach(); // reads the boot sector of the opened device

    int clear(cluster_run run) const;

    // The runs of a chain, at most so many clusters. EBADFORMAT, with what came before, when it is shorter,
    // leads back into itself or out of the volume.
    int read_chain(uint32_t first, uint32_t clusters, std::vector<cluster_run>& runs);

    int read_folder(uint32_t cluster, folder& result);
    int write_folder(folder& changed); // its changed sectors, behind the allocation table

    int write_state(bool in_use); // in the boot sector, where one write is enough
    int correct_media_byte();
    int write_information(uint32_t free_clusters, uint32_t next);
};

} // namespace fat
