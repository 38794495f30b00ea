#include "base/bytes.h"
#include "base/errors.h"
#include "disks/partition_table.h"
#include "os/log.h"

#include <algorithm>
#include <array>

namespace {

constexpr int64_t BLOCK = 512;
constexpr int SLOTS = 4;
constexpr size_t TABLE = 446;
constexpr size_t SIGNATURE = 510;
constexpr int64_t ALIGNED_FROM = 0x40000; // blocks: larger disks have partitions on whole 16 KiB
constexpr int64_t ALIGNMENT = 32;

// Offsets in an entry of 16 bytes
enum mbr_field : size_t { STATE = 0, CHS_FIRST = 1, TYPE = 4, CHS_LAST = 5, LBA_FIRST = 8, LBA_COUNT = 12 };

using block = std::array<uint8_t, BLOCK>;

// Starts a PC from the active partition: moves itself to 0x600, finds the entry with state 0x80, reads the
// partition's first sector to 0x7C00 (by LBA, else by CHS) and jumps there, or prints what is wrong.
constexpr uint8_t boot_program[] = {
    0xfa, 0x31, 0xc0, 0x8e, 0xd0, 0xbc, 0x00, 0x7c, 0x8e, 0xd8, 0x8e, 0xc0, 0xfb, 0xfc, 0x89, 0xe6, 0xbf,
    0x00, 0x06, 0xb9, 0x00, 0x01, 0xf3, 0xa5, 0xea, 0x1d, 0x06, 0x00, 0x00, 0xbf, 0xbe, 0x07, 0xb1, 0x04,
    0x80, 0x3d, 0x80, 0x74, 0x0a, 0x83, 0xc7, 0x10, 0xe2, 0xf6, 0xbe, 0x86, 0x06, 0xeb, 0x44, 0x66, 0x6a,
    0x00, 0x66, 0xff, 0x75, 0x08, 0x06, 0x54, 0x89, 0xe5, 0xc7, 0x46, 0x00, 0x00, 0x7c, 0x6a, 0x01, 0x6a,
    0x10, 0x89, 0xe6, 0xb4, 0x42, 0xcd, 0x13, 0x73, 0x13, 0xb8, 0x01, 0x02, 0xbb, 0x00, 0x7c, 0x8a, 0x75,
    0x01, 0x8b, 0x4d, 0x02, 0xcd, 0x13, 0xbe, 0x9e, 0x06, 0x72, 0x15, 0xbe, 0xbd, 0x06, 0x81, 0x3e, 0xfe,
    0x7d, 0x55, 0xaa, 0x75, 0x0a, 0x89, 0xfe, 0xbc, 0x00, 0x7c, 0xea, 0x00, 0x7c, 0x00, 0x00, 0xac, 0x84,
    0xc0, 0x74, 0x09, 0xb4, 0x0e, 0xbb, 0x07, 0x00, 0xcd, 0x10, 0xeb, 0xf2, 0xf4, 0xeb, 0xfd, 0x49, 0x6e,
    0x76, 0x61, 0x6c, 0x69, 0x64, 0x20, 0x70, 0x61, 0x72, 0x74, 0x69, 0x74, 0x69, 0x6f, 0x6e, 0x20, 0x74,
    0x61, 0x62, 0x6c, 0x65, 0x00, 0x45, 0x72, 0x72, 0x6f, 0x72, 0x20, 0x6c, 0x6f, 0x61, 0x64, 0x69, 0x6e,
    0x67, 0x20, 0x6f, 0x70, 0x65, 0x72, 0x61, 0x74, 0x69, 0x6e, 0x67, 0x20, 0x73, 0x79, 0x73, 0x74, 0x65,
    0x6d, 0x00, 0x4d, 0x69, 0x73, 0x73, 0x69, 0x6e, 0x67, 0x20, 0x6f, 0x70, 0x65, 0x72, 0x61, 0x74, 0x69,
    0x6e, 0x67, 0x20, 0x73, 0x79, 0x73, 0x74, 0x65, 0x6d, 0x00};
static_assert(sizeof boot_program <= 218);

struct mbr_partition {
    uint8_t state;
    uint8_t type;
    int64_t first;
    int64_t count;
};

mbr_partition read_entry(const uint8_t* entry) {
    return {entry[STATE], entry[TYPE], load<uint32_t>(entry + LBA_FIRST), load<uint32_t>(entry + LBA_COUNT)};
}

bool is_empty(const uint8_t* entry, mbr_field but, size_t size) {
    for (size_t i = 0; i < 16; ++i)
        if ((i < but || i >= but + size) && entry[i] != 0)
            return false;
    return true;
}

void find_hole(int64_t lowest, partition_info& info) {
    info.hole = lowest < 2 ? device_window{} : device_window{BLOCK, BLOCK * (lowest - 1)};
    if (lowest < 2)
        log_printf(LOG_DEBUG, "PART_LEG: no partition hole\n\r");
    else
        log_printf(LOG_DEBUG, "PART_LEG: partition hole start LBA %d, size %lld blocks\n\r", 1,
                   static_cast<long long>(lowest - 1));
}

// Places one partition behind the previous one and writes its entry.
int build_partition_info(const partition_disk& disk, const partition_entry& wanted, int number, int64_t& end,
                         uint8_t* entry) {
    int64_t capacity = std::min<int64_t>(disk.blocks(), UINT32_MAX);
    int64_t track = std::max(disk.geometry.sectors_per_track, 1u);
    int64_t start = disk.blocks_for(wanted.start);
    if (wanted.start < 0) {
        start = (end / track + 1) * track;
        if (capacity >= ALIGNED_FROM)
            start = (start + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    }
    if (start <= end || start >= capacity) {
        log_printf(LOG_DEBUG, "PART_LEG: build_partition_info, part_num %d, start block %lld invalid\n",
                   number, static_cast<long long>(start));
        return sys::ebadformat;
    }
    int64_t count = wanted.size < 0 ? (capacity - start) / track * track : disk.blocks_for(wanted.size);
    if (count <= 0 || count > capacity - start) {
        log_printf(LOG_DEBUG, "PART_LEG: build_partition_info, part_num %d, size_blocks %lld invalid\n",
                   number, static_cast<long long>(count));
        return sys::ebadformat;
    }
    int64_t absolute = disk.absolute_start / BLOCK + start;
    entry[STATE] = wanted.flags == PARTITION_ACTIVE ? 0x80 : 0;
    entry[TYPE] = uint8_t(wanted.type < 0 ? PARTITION_FAT32 : wanted.type);
    lba_to_chs(absolute, disk.geometry, entry + CHS_FIRST);
    lba_to_chs(absolute + count - 1, disk.geometry, entry + CHS_LAST);
    store(entry + LBA_FIRST, uint32_t(start));
    store(entry + LBA_COUNT, uint32_t(count));
    end = start + count;
    return 0;
}

// A GUID partition table from before would be found first.
void forget_gpt(const partition_disk& disk) {
    for (int64_t at : {int64_t(1), disk.blocks() - 1}) {
        block header;
        if (disk.read(at, header.data(), header.size()) == 0 &&
            std::equal(GPT_SIGNATURE, GPT_SIGNATURE + 8, header.begin()))
            disk.write(at, block{}.data(), BLOCK);
    }
}

int check_entry(const uint8_t* entry, int64_t capacity) {
    mbr_partition partition = read_entry(entry);
    int error = 0;
    auto refuse = [&](const char* reason) {
        log_printf(LOG_DEBUG, "PART_LEG: %s\n", reason);
        error = sys::ebadformat;
    };
    if (partition.count == 0 && !is_empty(entry, LBA_COUNT, 4))
        refuse("Invalid format for zero sized partition");
    if (partition.type == 0 && !is_empty(entry, TYPE, 1))
        refuse("Invalid format for partition type zero");
    if (partition.state != 0 && partition.state != 0x80)
        refuse("Invalid partition state value");
    if (partition.first >= capacity)
        refuse("Invalid LBA start for drive capacity");
    if (partition.first + partition.count > capacity)
        refuse("Invalid LBA size for drive capacity");
    if (partition.first == 0 && partition.count != 0)
        refuse("Invalid partition start at block zero");
    return error;
}

void warn_of_chs(const partition_disk& disk, const uint8_t* entry, int number) {
    mbr_partition partition = read_entry(entry);
    int64_t last = disk.absolute_start / BLOCK + partition.first + partition.count - 1;
    if (last < chs_to_lba(entry + CHS_FIRST, disk.geometry))
        log_printf(LOG_DEBUG, "PART_LEG: Partition %d - WARNING: CHS start value out of valid range\n",
                   number);
    if (last < chs_to_lba(entry + CHS_LAST, disk.geometry))
        log_printf(LOG_DEBUG, "PART_LEG: Partition %d - WARNING: CHS end value out of valid range\n", number);
}

void log_entry(const partition_disk& disk, const uint8_t* entry, int number) {
    mbr_partition partition = read_entry(entry);
    log_printf(LOG_DEBUG,
               "PART_LEG: partition %d, state %X, CHS start %lld, type %X, CHS end %lld, LBA start %u, LBA "
               "size %u\n\r",
               number, partition.state, static_cast<long long>(chs_to_lba(entry + CHS_FIRST, disk.geometry)),
               partition.type, static_cast<long long>(chs_to_lba(entry + CHS_LAST, disk.geometry)),
               unsigned(partition.first), unsigned(partition.count));
}

void tell_partition(const partition_disk& disk, const mbr_partition& partition, partition_entry& told) {
    told.start = BLOCK * partition.first;
    told.absolute_start = partition.first == 0 ? 0 : told.start + disk.absolute_start;
    told.size = BLOCK * partition.count;
    told.type = partition.type;
    told.flags = partition.state;
}

} // namespace

void lba_to_chs(int64_t block, const disk_geometry& geometry, uint8_t* chs) {
    int64_t sectors = std::clamp(geometry.sectors_per_track, 1u, 63u);
    int64_t heads = std::clamp(geometry.heads, 1u, 255u);
    if (block > 1023 * heads * sectors) {
        std::fill_n(chs, 3, uint8_t(0xFF));
        return;
    }
    int64_t cylinder = block / (heads * sectors);
    chs[0] = uint8_t(block % (heads * sectors) / sectors);
    chs[1] = uint8_t((block % sectors + 1) | (cylinder >> 8 << 6));
    chs[2] = uint8_t(cylinder);
}

int64_t chs_to_lba(const uint8_t* chs, const disk_geometry& geometry) {
    int64_t cylinder = chs[2] | (chs[1] & 0xC0) << 2;
    int64_t sector = chs[1] & 0x3F;
    if (chs[0] == 0 || cylinder == 0 || sector == 0)
        return 0;
    return (cylinder * geometry.heads + chs[0]) * geometry.sectors_per_track + sector - 1;
}

int make_legacy_partitions(open_device& device, partition_info& info) {
    log_printf(LOG_DEBUG, "PART_LEG: make_legacy_partitions, devname = %s\n", device.name());
    partition_disk disk{device};
    if (int error = disk.inspect("PART_LEG: make_legacy_partitions", MEDIA_BLOCK_WRITABLE))
        return error;
    if (disk.block_size != BLOCK)
        return sys::ebadformat;
    log_printf(LOG_DEBUG, "PART_LEG: build_partition_info, capacity_blocks = %lld\n",
               static_cast<long long>(disk.blocks()));

    block mbr{};
    std::copy(std::begin(boot_program), std::end(boot_program), mbr.begin());
    store(&mbr[SIGNATURE], uint16_t(0xAA55));
    int count = std::min({SLOTS, int(info.entries.size()), info.last_index + 1});
    int64_t end = 0;
    int64_t lowest = 0;
    for (int i = 0; i < count; ++i) {
        const partition_entry& wanted = info.entries[size_t(i)];
        uint8_t* entry = &mbr[TABLE + size_t(i) * 16];
        if (wanted.size == 0)
            continue;
        if (int error = build_partition_info(disk, wanted, i, end, entry))
            return error;
        if (lowest == 0)
            lowest = load<uint32_t>(entry + LBA_FIRST);
    }
    int error = disk.write(0, mbr.data(), BLOCK);
    find_hole(lowest, info);
    if (!error)
        forget_gpt(disk);
    log_printf(LOG_DEBUG, "PART_LEG: make_legacy_partitions, status = %d\n", error);
    return error;
}

int load_legacy_partitions(open_device& device, partition_info& info) {
    partition_disk disk{device};
    if (int error = disk.inspect("PART_LEG: load_legacy_partitions", MEDIA_BLOCK_READABLE))
        return error;
    if (disk.block_size != BLOCK)
        return sys::ebadformat;
    block mbr;
    if (int error = disk.read(0, mbr.data(), BLOCK))
        return error;
    if (load<uint16_t>(&mbr[SIGNATURE]) != 0xAA55) {
        log_printf(LOG_DEBUG, "PART_LEG: Partition table signature invalid, sig[0] = %X, sig[1] = %X\n",
                   mbr[SIGNATURE], mbr[SIGNATURE + 1]);
        return sys::ebadformat;
    }

    int result = 0;
    int64_t total = 0;
    int64_t lowest = 0;
    for (int i = 0; i < SLOTS; ++i) {
        const uint8_t* entry = &mbr[TABLE + size_t(i) * 16];
        mbr_partition partition = read_entry(entry);
        log_entry(disk, entry, i);
        if (int error = check_entry(entry, disk.blocks()))
            result = error;
        if (partition.count != 0) {
            warn_of_chs(disk, entry, i);
            total += partition.count;
            lowest = lowest == 0 ? partition.first : std::min(lowest, partition.first);
            info.last_index = i;
        }
        if (size_t(i) < info.entries.size())
            tell_partition(disk, partition, info.entries[size_t(i)]);
    }
    if (total == 0) {
        log_printf(LOG_DEBUG, "PART_LEG: Invalid partition table, total size of partitions is zero\n");
        return sys::ebadformat;
    }
    if (total > disk.blocks()) {
        log_printf(
            LOG_DEBUG,
            "PART_LEG: Invalid partition table, partitions total size of %lld exceeds drive capacity of "
            "%lld\n",
            static_cast<long long>(total), static_cast<long long>(disk.blocks()));
        return sys::ebadformat;
    }
    info.kind = PARTITIONS_MBR;
    info.table_slots = SLOTS;
    find_hole(lowest, info);
    return result;
}
