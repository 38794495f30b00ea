/*
 * Translates between the fields of a FAT volume on disk and values in memory. read_geometry()
 * checks a boot sector against the device size and derives the sector places and cluster limits
 * from it. The other functions serve single folder entries: attributes to and from mode bits,
 * split cluster numbers, and packed dates. Nothing here accesses a device or keeps state.
 */
#include "fs/fat/layout.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "fs/filesys.h"

#include <algorithm>
#include <bit>
#include <chrono>

namespace fat {

int read_geometry(std::span<const uint8_t, SECTOR> boot, int64_t device_size, geometry& volume) {
    const uint8_t* field = boot.data();
    uint32_t reserved = load<uint16_t>(field + BOOT_RESERVED);
    volume.tables = field[BOOT_TABLES];
    volume.cluster_sectors = field[BOOT_CLUSTER_SECTORS];
    volume.media = field[BOOT_MEDIA];
    // The single-bit test also refuses 0, by which the code below would divide. On failure the
    // geometry may be partly filled, so callers can't use it.
    if (load<uint16_t>(field + BOOT_SIGNATURE) != 0xAA55 ||
        load<uint16_t>(field + BOOT_SECTOR_SIZE) != SECTOR || !std::has_single_bit(volume.cluster_sectors) ||
        reserved == 0 || volume.tables == 0 || volume.tables > 4)
        return sys::ebadformat;

    volume.sectors = load<uint16_t>(field + BOOT_SECTORS_16);
    if (volume.sectors == 0)
        volume.sectors = load<uint32_t>(field + BOOT_SECTORS_32);
    volume.table_sectors = load<uint16_t>(field + BOOT_TABLE_SECTORS_16);
    bool wide = volume.table_sectors == 0;
    if (wide)
        volume.table_sectors = load<uint32_t>(field + BOOT_TABLE_SECTORS_32);

    volume.table_start = reserved;
    volume.root_entries = load<uint16_t>(field + BOOT_ROOT_ENTRIES);
    uint32_t root_sectors = (volume.root_entries + ENTRIES_PER_SECTOR - 1) / ENTRIES_PER_SECTOR;
    // In 64 bits, because up to four tables of a 32-bit size can exceed 32 bits.
    uint64_t root_start = reserved + uint64_t(volume.tables) * volume.table_sectors;
    uint64_t data_start = root_start + root_sectors;
    // Room for at least one cluster is required. This also proves that both starts fit in 32 bits
    // and that the subtraction below can't wrap.
    if (volume.table_sectors == 0 || int64_t(volume.sectors) * SECTOR > device_size ||
        data_start + volume.cluster_sectors > volume.sectors)
        return sys::ebadformat;
    volume.root_start = uint32_t(root_start);
    volume.data_start = uint32_t(data_start);

    uint32_t clusters = (volume.sectors - volume.data_start) / volume.cluster_sectors;
    volume.bits = wide ? 32 : clusters < 4085 ? 12 : 16;
    uint64_t places = uint64_t(volume.table_sectors) * SECTOR * 8 / volume.bits;
    uint64_t limit = volume.bits == 32 ? 0x0FFFFFF6 : volume.bits == 16 ? 0xFFF6 : 0xFF6;
    // Clusters are numbered from 2, so the last is their count plus 1, unless the table has fewer
    // places or the number would reach the reserved values. For 2847 clusters and 9 table sectors
    // of FAT12, the least of 2848, 3071 and 4086 is 2848.
    volume.last_cluster = uint32_t(std::min({uint64_t(clusters) + 1, places - 1, limit}));

    if (wide) {
        volume.root_cluster = load<uint32_t>(field + BOOT_ROOT_CLUSTER);
        volume.information = load<uint16_t>(field + BOOT_INFORMATION);
        if (volume.information >= reserved)
            volume.information = 0;
        if (volume.root_entries != 0 || !volume.is_cluster(volume.root_cluster))
            return sys::ebadformat;
    } else if (volume.root_entries == 0) {
        return sys::ebadformat;
    }
    // The place of the state byte depends on bits, so this can't come earlier.
    volume.in_use = (field[volume.state_place()] & 1) != 0;
    return 0;
}

entry_bytes new_entry(int attributes, int64_t time) {
    entry_bytes fields{};
    stamp now = make_stamp(time);
    fields[ENTRY_ATTRIBUTES] = uint8_t(attributes);
    for (auto at : {ENTRY_CREATED_TIME, ENTRY_TIME})
        store(&fields[at], now.time);
    for (auto at : {ENTRY_CREATED_DATE, ENTRY_ACCESSED_DATE, ENTRY_DATE})
        store(&fields[at], now.date);
    return fields;
}

uint32_t mode_of_attributes(uint8_t attributes) {
    uint32_t mode = sys::mode_all_permissions;
    // Each attribute takes away mode bits whose absence attributes_of_mode() tests for. The mask
    // 0x70000 for FILE_SYSTEM has no bit in common with the 0x1F80000 tested there.
    if (attributes & FILE_READ_ONLY)
        mode &= ~0x920000u;
    if (attributes & FILE_HIDDEN)
        mode &= ~0x1240000u;
    if (attributes & FILE_SYSTEM)
        mode &= 0x70000u;
    return mode | (attributes & FILE_DIRECTORY ? sys::mode_directory : sys::mode_regular);
}

uint8_t attributes_of_mode(uint32_t mode) {
    int attributes = 0;
    if ((mode & sys::mode_all_permissions) == 0) // the caller doesn't care
        return 0;
    if ((mode & 0x920000) == 0)
        attributes |= FILE_READ_ONLY;
    if ((mode & 0x1240000) == 0)
        attributes |= FILE_HIDDEN;
    if ((mode & 0x1F80000) == 0)
        attributes |= FILE_SYSTEM;
    return uint8_t(attributes);
}

uint32_t entry_cluster(const uint8_t* entry) {
    return uint32_t(load<uint16_t>(entry + ENTRY_CLUSTER_HIGH)) << 16 | load<uint16_t>(entry + ENTRY_CLUSTER);
}

void set_entry_cluster(uint8_t* entry, uint32_t cluster) {
    store(entry + ENTRY_CLUSTER_HIGH, uint16_t(cluster >> 16));
    store(entry + ENTRY_CLUSTER, uint16_t(cluster));
}

stamp make_stamp(int64_t time) {
    using namespace std::chrono;
    // The format knows the years 1980 to 2107.
    time = std::clamp<int64_t>(time, 315532800, 4354819199);
    sys_seconds moment{seconds(time)};
    sys_days day = floor<days>(moment);
    year_month_day date{day};
    hh_mm_ss clock{moment - day};
    // 5 March 2024 becomes 44 * 512 + 3 * 32 + 5 = 22629, and 13:45:31 becomes 13 * 2048 + 45 * 32
    // + 15 = 28079. Seconds are halved, so 31 comes back as 30.
    return {
        uint16_t((int(date.year()) - 1980) * 512 + unsigned(date.month()) * 32 + unsigned(date.day())),
        uint16_t(clock.hours().count() * 2048 + clock.minutes().count() * 32 + clock.seconds().count() / 2)};
}

int64_t stamp_time(stamp value) {
    using namespace std::chrono;
    // An empty date field has month 0 and day 0, which count as 1 January 1980. Months above 12
    // become 12, and a day behind the month's end runs on into the next month.
    sys_days day =
        year_month_day{year(1980 + value.date / 512), month(std::clamp(value.date / 32 % 16, 1, 12)),
                       std::chrono::day(std::max(value.date % 32, 1))};
    return duration_cast<seconds>(day.time_since_epoch()).count() + value.time / 2048 * 3600 +
           value.time / 32 % 64 * 60 + value.time % 32 * 2;
}

} // namespace fat
