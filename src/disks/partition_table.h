#pragma once

// The two kinds of table behind partition.h, on an open disk. The calls return 0 or an error number.

#include "disks/partition.h"

#include <span>

struct partition_disk {
    open_device& device;
    int64_t capacity = 0; // bytes
    uint32_t block_size = 0;
    int64_t absolute_start = 0; // on the physical disk, when it is a partition itself
    disk_geometry geometry{};

    int64_t blocks() const { return capacity / block_size; }
    int64_t blocks_for(int64_t bytes) const { return (bytes + block_size - 1) / block_size; }
    int inspect(const char* caller, uint32_t needed_flags);
    int read(int64_t block, void* buffer, size_t size) const;
    int write(int64_t block, const void* data, size_t size) const;
};

int make_legacy_partitions(open_device& device, partition_info& info);
int load_legacy_partitions(open_device& device, partition_info& info);
int make_gpt_partitions(open_device& device, partition_info& info);
int load_gpt_partitions(open_device& device, partition_info& info);

// The three bytes for cylinder, head and sector of a block.
void lba_to_chs(int64_t block, const disk_geometry& geometry, uint8_t* chs);
int64_t chs_to_lba(const uint8_t* chs, const disk_geometry& geometry);

inline constexpr char GPT_SIGNATURE[] = "EFI PART";
