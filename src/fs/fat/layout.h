#pragma once

// What the boot sector of a FAT volume says, checked, and the places of the fields on disk.

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace fat {

inline constexpr uint32_t SECTOR = 512;
inline constexpr uint32_t ENTRY = 32;
inline constexpr uint32_t ENTRIES_PER_SECTOR = SECTOR / ENTRY;
inline constexpr uint32_t MAX_FOLDER_ENTRIES = 65536;
inline constexpr uint32_t MAX_FILE_SIZE = 0xFFFFFFFF;

// Values of the allocation table, the same for all three widths.
inline constexpr uint32_t FREE = 0;
inline constexpr uint32_t BAD = 0x0FFFFFF7;
inline constexpr uint32_t LAST = 0x0FFFFFFF;

enum boot_field : size_t {
    BOOT_OEM_NAME = 3,
    BOOT_SECTOR_SIZE = 11,     // 16 bits
    BOOT_CLUSTER_SECTORS = 13, // 8
    BOOT_RESERVED = 14,        // 16
    BOOT_TABLES = 16,          // 8
    BOOT_ROOT_ENTRIES = 17,    // 16
    BOOT_SECTORS_16 = 19,
    BOOT_MEDIA = 21,
    BOOT_TABLE_SECTORS_16 = 22,
    BOOT_TRACK_SECTORS = 24,
    BOOT_HEADS = 26,
    BOOT_HIDDEN = 28, // 32
    BOOT_SECTORS_32 = 32,
    BOOT_TABLE_SECTORS_32 = 36, // from here on FAT32
    BOOT_ROOT_CLUSTER = 44,
    BOOT_INFORMATION = 48, // 16: sector
    BOOT_BACKUP = 50,      // 16: sector
    BOOT_TAIL_16 = 36,     // drive number, state, signature, serial number, label, type
    BOOT_TAIL_32 = 64,
    BOOT_SIGNATURE = 510,
};

// Places from BOOT_TAIL_16 or BOOT_TAIL_32 on
enum boot_tail : size_t {
    TAIL_DRIVE = 0,
    TAIL_STATE = 1, // bit 0: in use
    TAIL_SIGNATURE = 2,
    TAIL_SERIAL = 3,
    TAIL_LABEL = 7,
    TAIL_TYPE = 18,
};

enum information_field : size_t {
    INFORMATION_SIGNATURE = 484, // 0x61417272
    INFORMATION_FREE = 488,
    INFORMATION_NEXT = 492,
};

enum entry_field : size_t {
    ENTRY_NAME = 0, // 11 characters
    ENTRY_ATTRIBUTES = 11,
    ENTRY_CASE = 12, // 8: the base is in lower case, 16: the extension
    ENTRY_CREATED_TIME = 14,
    ENTRY_CREATED_DATE = 16,
    ENTRY_ACCESSED_DATE = 18,
    ENTRY_CLUSTER_HIGH = 20,
    ENTRY_TIME = 22,
    ENTRY_DATE = 24,
    ENTRY_CLUSTER = 26,
    ENTRY_SIZE = 28,
    PIECE_CHECKSUM = 13,
};
inline constexpr uint8_t ENTRY_END = 0;
inline constexpr uint8_t ENTRY_DELETED = 0xE5;
inline constexpr uint8_t ATTRIBUTES_PIECE = 0x0F; // a piece of a long name

struct geometry {
    int bits = 0; // 12, 16 or 32
    uint32_t sectors = 0;
    uint32_t table_start = 0; // sector
    uint32_t tables = 0;
    uint32_t table_sectors = 0;
    uint32_t root_start = 0; // FAT12 and FAT16
    uint32_t root_entries = 0;
    uint32_t root_cluster = 0; // FAT32; else 0
    uint32_t information = 0;  // sector with the free count; 0: none
    uint32_t data_start = 0;
    uint32_t cluster_sectors = 0;
    uint32_t last_cluster = 0;
    uint8_t media = 0;
    bool in_use = false; // by the boot sector

    uint32_t cluster_size() const { return cluster_sectors * SECTOR; }
    uint32_t clusters_for(uint64_t bytes) const {
        return uint32_t((bytes + cluster_size() - 1) / cluster_size());
    }
    bool is_cluster(uint32_t cluster) const { return cluster >= 2 && cluster <= last_cluster; }
    int64_t cluster_place(uint32_t cluster) const {
        return (int64_t(data_start) + int64_t(cluster - 2) * cluster_sectors) * SECTOR;
    }
    size_t tail_place() const { return bits == 32 ? size_t(BOOT_TAIL_32) : size_t(BOOT_TAIL_16); }
    size_t state_place() const { return tail_place() + TAIL_STATE; }
};

struct cluster_run {
    uint32_t first = 0;
    uint32_t count = 0;
    uint32_t end() const { return first + count; }
};

// 0, or EBADFORMAT for a volume that is none or doesn't fit the device.
int read_geometry(std::span<const uint8_t, SECTOR> boot, int64_t device_size, geometry& volume);

using entry_bytes = std::array<uint8_t, ENTRY>;
entry_bytes new_entry(int attributes, int64_t time); // without a name and clusters
uint32_t mode_of_attributes(uint8_t attributes);
uint8_t attributes_of_mode(uint32_t mode);

uint32_t entry_cluster(const uint8_t* entry);
void set_entry_cluster(uint8_t* entry, uint32_t cluster);

// Date and time fields of an entry. The time is seconds since 1970 UTC.
struct stamp {
    uint16_t date = 0;
    uint16_t time = 0;
};
stamp make_stamp(int64_t time);
int64_t stamp_time(stamp value);

} // namespace fat
