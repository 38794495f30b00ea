#pragma once

// The partition table of a disk: a master boot record or a GUID partition table. Each partition becomes a
// device of its own, named after the disk with a letter: DH0 has DH0A, DH0B and so on.
//
// The calls return 0 or an error number.

#include "disks/device.h"
#include "disks/guid.h"

#include <cstdint>
#include <string>
#include <vector>

enum partition_kind : int { PARTITIONS_MBR = 1, PARTITIONS_GPT = 2 };
inline constexpr uint32_t PARTITION_ACTIVE = 0x80;
inline constexpr int PARTITION_FAT32 = 12;
inline constexpr int MAX_PARTITIONS = 26; // that become devices: a letter each

struct partition_entry {
    int64_t start = 0; // bytes from the start of the device; negative: place it behind the previous one
    int64_t absolute_start = 0; // on the physical disk; told by the loaders
    int64_t size = 0;           // bytes; 0: not in use, negative: the rest of the disk
    int type = 0;               // of a master boot record; negative stands for PARTITION_FAT32
    uint32_t flags = 0;
    std::string device; // told by load_partitions; empty when the entry has none
    uuid guid;
    uint64_t attributes = 0; // of a GUID partition table, as the name
    std::string name;        // at most 35 characters are kept
};

struct partition_info {
    int kind = 0;
    uuid disk_guid;
    int table_slots = 0;
    int last_index = -1; // of the last partition in use; the makers write the entries up to it
    device_window hole;  // free space between the table and the lowest partition
    std::vector<partition_entry> entries = std::vector<partition_entry>(MAX_PARTITIONS);
};

int read_partitions(const std::string& device, partition_info& info);
int make_partitions(const std::string& device, partition_info& info); // by its kind
int load_partitions(const std::string& device, partition_info& info); // reads them and makes their devices
int unload_partitions(const std::string& device);                     // leaves the devices without a window
