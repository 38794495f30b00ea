/*
 * Turns a disk into an empty FAT12, FAT16 or FAT32 volume. format() opens the device and hands it
 * to a formatter, whose run() inspects it, has plan_format() choose the cluster size, table size
 * and kind, then clears and writes the structures. What inspect() gathers and the plan stay in the
 * object, and the boot sector and tables are built from them, so that order is fixed. The boot
 * sector is cleared first and written last. Errors travel as positive numbers, and say() reports
 * progress.
 */
#include "fs/fat/format.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "base/random.h"
#include "disks/device.h"
#include "disks/transfer.h"
#include "fs/fat/layout.h"
#include "fs/filesys.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <cstdarg>

namespace fat {

namespace {

// Divided by 512 this gives 0xFFFEFFFF, so sector numbers fit in 32 bits; inspect() cuts larger
// devices down to it.
constexpr int64_t MAX_CAPACITY = 0x1FFFDFFFE00;
constexpr uint32_t MOST_CLUSTERS_12 = 4084;
constexpr uint32_t MOST_CLUSTERS_16 = 65524;
constexpr uint32_t BACKUP_BOOT = 6;
constexpr char LABEL[] = "KWV000_000 ";

using sector = std::array<uint8_t, SECTOR>;

struct format_row {
    uint32_t cluster_sectors;
    uint32_t root_entries;
    uint32_t most_sectors;
};
// Ascending by most_sectors, since plan_format() takes the first row that fits. The last row takes
// any 32-bit number, so the search can't miss.
constexpr format_row format_table[] = {
    {1, 32, 1024},      {1, 112, 2048},      {1, 224, 4096},      {1, 512, 532480},
    {8, 512, 16777216}, {16, 512, 33554432}, {32, 512, 67108864}, {64, 512, UINT32_MAX},
};

uint32_t divide_up(uint32_t value, uint32_t by) {
    return (value + by - 1) / by;
}

format_plan plan_wide(uint32_t sectors, uint32_t tables, uint32_t cluster_sectors) {
    format_plan plan{32, cluster_sectors, 32, tables, 0, 0, 0};
    // A table sector holds 128 entries of four bytes, so it serves 128 clusters and costs one
    // sector in each table. The result is raised to the next multiple of 8, even from a multiple.
    // With 1048576 sectors, two tables and clusters of 8, 1049592 / 1026 gives 1022, raised to
    // 1024; 2080 sectors are used and 130812 clusters remain.
    uint64_t table = (sectors + UINT64_C(127) * cluster_sectors) / (tables + UINT64_C(128) * cluster_sectors);
    plan.table_sectors = uint32_t(table + 8) / 8 * 8;
    uint64_t used = uint64_t(tables) * plan.table_sectors + plan.reserved;
    plan.clusters = used < sectors ? uint32_t((sectors - used) / cluster_sectors) : 0;
    return plan;
}

// Tries FAT16 first and turns to FAT12 if few enough clusters come out. With 2880 sectors, two
// tables and 224 root entries, 15 fixed sectors leave 2865 rough clusters. 12 sectors per table
// give 2841 clusters, so it becomes FAT12, and laid out again with 9 sectors per table it has
// 2847.
format_plan plan_narrow(uint32_t sectors, uint32_t tables, format_row row) {
    format_plan plan{16, row.cluster_sectors, 1, tables, 0, row.root_entries, 0};
    uint32_t fixed = plan.reserved + row.root_entries / ENTRIES_PER_SECTOR;
    if (sectors <= fixed)
        return plan;
    uint32_t rough = (sectors - fixed) / row.cluster_sectors;
    auto lay_out = [&](uint32_t table_sectors) {
        plan.table_sectors = table_sectors;
        uint32_t used = fixed + tables * table_sectors;
        plan.clusters = used < sectors ? (sectors - used) / row.cluster_sectors : 0;
    };
    lay_out(divide_up(rough, 256));
    if (plan.clusters > MOST_CLUSTERS_12)
        return plan;
    // Just below the limit the tables stay as large as FAT16 would have them: with smaller ones there would
    // be too many clusters for FAT12.
    plan.bits = 12;
    // A sector holds 341 whole entries of 12 bits. With two tables the bound is 4109: for 4108 and
    // one-sector clusters, 13 sectors per table leave 4082 clusters, still FAT12.
    if (rough < MOST_CLUSTERS_12 + 1 + 12 * tables)
        lay_out(divide_up(rough, 341));
    return plan;
}

class formatter {
  public:
    explicit formatter(open_device& target) : device(target) {}
    int run();

  private:
    int inspect();
    int write(uint32_t at, const void* data, uint32_t sectors = 1);
    int sync();
    int clear(uint32_t first, uint32_t count);
    int clear_with_progress(uint32_t first, uint32_t count);
    int lay_out_wide();
    int lay_out_narrow();
    int start_tables();
    sector make_boot_sector() const;

    open_device& device;
    uint32_t sectors = 0;
    uint32_t hidden = 0;
    uint32_t serial = 0;
    disk_geometry geometry;
    format_plan plan;
};

// Runs before the first write, so a medium refused here keeps its content.
int formatter::inspect() {
    if (int64_t result = device.ioctl(IOC_CHECK_ALIVE); result < 0) {
        log_printf(LOG_ERROR, "FORMAT: _rtfs_format, IOC_CHECK_ALIVE failed\n");
        return int(-result);
    }
    media_information media;
    if (device.ioctl(IOC_GET_MEDIAINFO, &media) < 0) {
        log_printf(LOG_ERROR, "FORMAT: _rtfs_format, IOC_GET_MEDIAINFO failed\n");
        return sys::enomedium;
    }
    if ((media.flags & MEDIA_LOADED) == 0) {
        log_printf(LOG_ERROR, "FORMAT: _rtfs_format, ENOMEDIUM\n");
        return sys::enomedium;
    }
    if (media.flags & MEDIA_WRITE_PROTECTED) {
        log_printf(LOG_ERROR, "FORMAT: _rtfs_format, EACCES\n");
        return sys::eacces;
    }
    if (media.block_size != SECTOR || media.capacity <= 0 || (media.flags & MEDIA_BLOCK_WRITABLE) == 0) {
        log_printf(LOG_ERROR, "FORMAT: _rtfs_format, EBADFORMAT\n");
        return sys::ebadformat;
    }
    sectors = uint32_t(std::min(media.capacity, MAX_CAPACITY) / SECTOR);
    // A device that can't tell its window is no error: hidden stays 0.
    device_window window;
    if (device.ioctl(IOC_GET_WINDOW, &window) >= 0)
        hidden = uint32_t(std::min<int64_t>(window.start / SECTOR, UINT32_MAX));
    return fs_disk_geometry(device, geometry);
}

int formatter::write(uint32_t at, const void* data, uint32_t count) {
    return write_all(device, int64_t(at) * SECTOR, data, size_t(count) * SECTOR);
}

int formatter::sync() {
    return int(-std::min<int64_t>(device.ioctl(IOC_SYNC_CACHE), 0));
}

int formatter::clear(uint32_t first, uint32_t count) {
    return clear_all(device, int64_t(first) * SECTOR, uint64_t(count) * SECTOR);
}

int formatter::clear_with_progress(uint32_t first, uint32_t count) {
    struct row {
        uint32_t below;
        uint32_t pieces;
    };
    constexpr row rows[] = {{40960, 1}, {81920, 2}, {204800, 5}, {409600, 10}, {UINT32_MAX, 20}};
    // The search stops before the last row, which therefore also serves a count that no row
    // exceeds. 100000 sectors fall below 204800 and go in 5 pieces of 20000, reported as 20 to 100
    // %.
    uint32_t pieces = std::find_if(rows, std::end(rows) - 1, [&](row r) { return count < r.below; })->pieces;

    say("FORMAT: Initialising file allocation table\r\n");
    for (uint32_t piece = 0; piece < pieces; ++piece) {
        uint32_t from = count / pieces * piece;
        uint32_t to = piece + 1 == pieces ? count : from + count / pieces;
        if (int error = clear(first + from, to - from)) {
            say("FORMAT: Error while initialising FAT, status %d, %s\r\n", error, sys::error_text(error));
            return error;
        }
        if (pieces > 1)
            say("FORMAT: %u %%\r\n", 100 / pieces * (piece + 1));
    }
    say("FORMAT: Completed\r\n");
    return 0;
}

sector formatter::make_boot_sector() const {
    sector boot{};
    bool wide = plan.bits == 32;
    const uint8_t jump[2][3] = {{0xEB, 0x34, 0x90}, {0xE9, 0, 0}};
    std::copy_n(jump[wide], 3, boot.begin());
    std::copy_n("KWV2004 ", 8, &boot[BOOT_OEM_NAME]);
    store(&boot[BOOT_SECTOR_SIZE], uint16_t(SECTOR));
    boot[BOOT_CLUSTER_SECTORS] = uint8_t(plan.cluster_sectors);
    store(&boot[BOOT_RESERVED], uint16_t(plan.reserved));
    boot[BOOT_TABLES] = uint8_t(plan.tables);
    store(&boot[BOOT_ROOT_ENTRIES], uint16_t(plan.root_entries));
    // The 16-bit field stays 0 for larger volumes, which sends read_geometry() to the 32-bit one.
    if (sectors <= 0xFFFF)
        store(&boot[BOOT_SECTORS_16], uint16_t(sectors));
    else
        store(&boot[BOOT_SECTORS_32], sectors);
    boot[BOOT_MEDIA] = geometry.media;
    store(&boot[BOOT_TRACK_SECTORS], uint16_t(geometry.sectors_per_track));
    store(&boot[BOOT_HEADS], uint16_t(geometry.heads));
    store(&boot[BOOT_HIDDEN], hidden);
    // Here the 16-bit table size stays 0, by which read_geometry() knows FAT32.
    if (wide) {
        store(&boot[BOOT_TABLE_SECTORS_32], plan.table_sectors);
        store(&boot[BOOT_ROOT_CLUSTER], uint32_t(2));
        store(&boot[BOOT_INFORMATION], uint16_t(1));
        store(&boot[BOOT_BACKUP], uint16_t(BACKUP_BOOT));
    } else {
        store(&boot[BOOT_TABLE_SECTORS_16], uint16_t(plan.table_sectors));
    }
    uint8_t* tail = &boot[wide ? BOOT_TAIL_32 : BOOT_TAIL_16];
    tail[TAIL_DRIVE] = 0x80;
    tail[TAIL_SIGNATURE] = 0x29;
    store(tail + TAIL_SERIAL, serial);
    std::copy_n(LABEL, 11, tail + TAIL_LABEL);
    std::copy_n(wide ? "FAT32   " : plan.bits == 16 ? "FAT16   " : "FAT12   ", 8, tail + TAIL_TYPE);
    if (!wide) { // stops a PC that starts from it
        constexpr uint8_t halt[] = {0xFA, 0xF4, 0xEB, 0xFD};
        std::copy(std::begin(halt), std::end(halt), tail + TAIL_TYPE + 8);
    }
    store(&boot[BOOT_SIGNATURE], uint16_t(0xAA55));
    return boot;
}

// Needs the tables and the root cleared before, as it writes only the first sector of each.
int formatter::start_tables() {
    sector first{};
    if (plan.bits == 32) {
        // Entries 0 and 1 stand for no cluster; entry 2 is the root folder, a chain of one
        // cluster.
        for (size_t entry : {0, 4, 8})
            store(&first[entry], LAST);
    } else {
        std::fill_n(first.begin(), plan.bits == 16 ? 4 : 3, uint8_t(0xFF));
    }
    // Must follow the fill, as it replaces just the low byte of entry 0.
    first[0] = geometry.media;
    for (uint32_t table = 0; table < plan.tables; ++table)
        if (int error = write(plan.reserved + table * plan.table_sectors, first.data()))
            return error;

    sector root{}; // tells the label once more, as checkers expect
    stamp time = make_stamp(time_current_secs());
    std::copy_n(LABEL, 11, root.begin());
    root[ENTRY_ATTRIBUTES] = FILE_LABEL;
    store(&root[ENTRY_TIME], time.time);
    store(&root[ENTRY_DATE], time.date);
    // The sector behind the tables begins the fixed root of FAT12 and FAT16, and in FAT32 it
    // begins cluster 2, so one sum serves both.
    return write(plan.reserved + plan.tables * plan.table_sectors, root.data());
}

int formatter::lay_out_wide() {
    say("FORMAT: oemname %s, secpalloc %u, secreserved %u, numfats %u, fmttype %d, secpfat %u\r\n",
        "KWV2004 ", plan.cluster_sectors, plan.reserved, plan.tables, 2, plan.table_sectors);
    say("FORMAT: numroot %u, mediadesc %d, secptrk %u, numhead %u, numcyl %u, physical_drive_no %d\r\n",
        plan.root_entries, geometry.media, geometry.sectors_per_track, geometry.heads, geometry.cylinders,
        0x80);
    say("FORMAT: drive_size %u, secroot %u, numhidden %u\r\n", sectors, 0u, hidden);
    say("FORMAT: binary_volume_label = %8.8X, text_volume_label = %s\r\n", serial, "KWV000_000");

    sector information{};
    store(&information[0], uint32_t(0x41615252));
    store(&information[INFORMATION_SIGNATURE], uint32_t(0x61417272));
    store(&information[INFORMATION_FREE], UINT32_MAX);
    store(&information[INFORMATION_NEXT], uint32_t(2));
    store(&information[BOOT_SIGNATURE], uint16_t(0xAA55));

    if (int error = clear(1, plan.reserved - 1))
        return error;
    for (uint32_t at : {1u, BACKUP_BOOT + 1}) {
        if (int error = write(at, information.data())) {
            log_printf(LOG_ERROR, "FORMAT: mkfs32, write of fs info sector failed\n");
            return error;
        }
    }
    if (int error = write(BACKUP_BOOT, make_boot_sector().data()))
        return error;
    // Clears one cluster more than the tables: the root folder, which must start out empty.
    if (int error =
            clear_with_progress(plan.reserved, plan.tables * plan.table_sectors + plan.cluster_sectors))
        return error;
    if (int error = start_tables())
        return error;
    // The root takes one cluster, so 130812 clusters leave 130811 free. Until here the count was
    // UINT32_MAX, for unknown, and the copy behind the backup boot sector keeps that.
    store(&information[INFORMATION_FREE], plan.clusters - 1);
    return write(1, information.data());
}

int formatter::lay_out_narrow() {
    uint32_t root_sectors = plan.root_entries / ENTRIES_PER_SECTOR;
    if (int error = clear_with_progress(1, plan.tables * plan.table_sectors + root_sectors))
        return error;
    return start_tables();
}

int formatter::run() {
    if (int error = inspect())
        return error;
    uint32_t bus = device.type() & DEVICE_BUS_MASK;
    plan = plan_format(sectors, bus == DEVICE_BUS_RAM || bus == DEVICE_BUS_MASK ? 1 : 2);
    if (plan.clusters == 0)
        return sys::einval;
    serial = lfsr_rand32() ^ uint32_t(time_current_secs());
    // Without its boot sector nobody takes a volume that is half done, or half gone, for a whole one.
    int error = clear(0, 1);
    // From here on a step runs only while error is 0. This sync gets the cleared boot sector onto
    // the medium before the tables change.
    error = error ? error : sync();
    error = error ? error : plan.bits == 32 ? lay_out_wide() : lay_out_narrow();
    // Tables and root must be on the medium before a boot sector leads readers to them.
    error = error ? error : sync();
    error = error ? error : write(0, make_boot_sector().data());
    // Runs after a failure too, but the first error is the one returned.
    const int synced = sync();
    return error ? error : synced;
}

} // namespace

// The stream of threads without one of their own is a serial port, at which cameras may hang.
void say(const char* format, ...) {
    const OS_THREAD* thread = OS_THREAD_CURRENT_POINTER();
    FILE* console = thread ? thread->standard_output : nullptr;
    va_list arguments;
    va_start(arguments, format);
    if (console) {
        std::vfprintf(console, format, arguments);
        std::fflush(console);
    } else {
        log_vprintf(LOG_DEBUG, format, arguments);
    }
    va_end(arguments);
}

// The kind follows from the number of clusters alone, as every reader counts them.
format_plan plan_format(uint32_t sectors, uint32_t tables) {
    format_row row = *std::find_if(format_table, std::end(format_table),
                                   [&](format_row r) { return sectors <= r.most_sectors; });
    // The FAT32 plan comes first and is kept only if it has too many clusters for FAT16.
    format_plan plan = plan_wide(sectors, tables, row.cluster_sectors);
    if (plan.clusters > MOST_CLUSTERS_16)
        return plan;
    plan = plan_narrow(sectors, tables, row);
    // The narrow plan reserves less and has smaller tables, so it can pass the limit where the
    // wide one didn't. With 66576 sectors, two tables and one-sector clusters, the wide plan has
    // 65504 clusters but the narrow one 66023. Doubling the cluster size brings that to 33141.
    while (plan.clusters > MOST_CLUSTERS_16) {
        row.cluster_sectors *= 2;
        plan = plan_narrow(sectors, tables, row);
    }
    return plan;
}

int format(const std::string& name) {
    open_device device;
    if (int error = device.open(name))
        return error;
    return device_is_disk(device.type()) ? formatter(device).run() : int(sys::enotblk);
}

} // namespace fat
