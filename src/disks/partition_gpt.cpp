/*
 * Reads, repairs and writes GUID partition tables. Loading checks the protective master boot
 * record, reads and compares both copies of the table, and turns the entries into partition_info.
 * Making goes the other way: it builds header and array in memory, places the partitions in order,
 * and then writes the backup copy, the primary copy and the protective record. Positions are in
 * blocks on the disk and in bytes in partition_info. The repair depends on the order of writing,
 * so the two must be changed together.
 */
#include "base/bytes.h"
#include "base/errors.h"
#include "disks/partition_table.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

namespace {

// What is written; the loader takes the size from the header instead.
constexpr uint32_t ENTRY_SIZE = 128;
constexpr int USUAL_ENTRIES = 128;
// Limits how much memory a header read from disk can ask for: 256 KiB, or 2048 entries of 128
// bytes.
constexpr uint64_t MOST_ARRAY_BYTES = 0x40000;
// An entry of 128 bytes has room for 36 units after offset 56, so the last one stays zero.
constexpr size_t MOST_NAME = 35;
constexpr int64_t ALIGNMENT = 0x10000;
constexpr int64_t MOST_AUTOMATIC = 0x1FFFFFF0000; // 2 TiB less 64 KiB, what FAT32 can use

// Byte offsets into the header. HEADER_FIELDS is the end of the last field and so the smallest
// size a header may state.
enum header_field : size_t {
    REVISION = 8,
    HEADER_SIZE = 12,
    HEADER_CRC = 16,
    MY_LBA = 24,
    ALTERNATE_LBA = 32,
    FIRST_USABLE = 40,
    LAST_USABLE = 48,
    DISK_GUID = 56,
    ARRAY_LBA = 72,
    ENTRIES = 80,
    SIZE_OF_ENTRY = 84,
    ARRAY_CRC = 88,
    HEADER_FIELDS = 92,
};

enum gpt_entry_field : size_t { TYPE = 0, GUID = 16, FIRST = 32, LAST = 40, ATTRIBUTES = 48, NAME = 56 };

// The first of four 16-byte partition records, and the signature that ends the first 512 bytes.
enum pmbr_field : size_t { PMBR_ENTRY = 446, PMBR_SIGNATURE = 510 };

using type_guid = std::array<uint8_t, 16>;

// Kept in the byte order of the disk, so that raw entries can be compared with it directly.
constexpr type_guid basic_data = {0xA2, 0xA0, 0xD0, 0xEB, 0xE5, 0xB9, 0x33, 0x44,
                                  0x87, 0xC0, 0x68, 0xB6, 0xB7, 0x26, 0x99, 0xC7};
constexpr type_guid reserved = {0x16, 0xE3, 0xC9, 0xE3, 0x5C, 0x0B, 0xB8, 0x4D,
                                0x81, 0x7D, 0xF9, 0x2D, 0xF0, 0x02, 0x15, 0xAE};

using bytes = std::vector<uint8_t>;

// Each entry is what a byte leaves after eight steps of the reflected CRC-32. For 128, seven
// shifts bring the bit down to 1, and the eighth gives 0xEDB88320.
constexpr std::array<uint32_t, 256> make_crc_table() {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
        table[i] = value;
    }
    return table;
}

// The usual CRC-32, which begins with all bits set and is inverted at the end; no data gives 0.
uint32_t gpt_crc32(const uint8_t* data, size_t size) {
    static constexpr auto table = make_crc_table();
    uint32_t crc = ~0u;
    for (size_t i = 0; i < size; ++i)
        crc = table[uint8_t(crc ^ data[i])] ^ crc >> 8;
    return ~crc;
}

// One copy of the table. The array is padded to whole blocks for the transfer, while array_bytes
// tells the exact length that the checksum covers.
struct gpt {
    bytes header; // one block
    bytes array;  // whole blocks

    // The type given must have the width of the field, because the offset says nothing of it.
    template <typename number> number get(header_field at) const { return load<number>(&header[at]); }
    template <typename number> void set(header_field at, number value) { store(&header[at], value); }
    // Widened before multiplying, since two 32-bit numbers from the disk could overflow.
    uint64_t array_bytes() const { return uint64_t(get<uint32_t>(ENTRIES)) * get<uint32_t>(SIZE_OF_ENTRY); }
    // The header's length serves as the block size, so it must have been set before.
    int64_t array_blocks() const { return int64_t(array.size() / header.size()); }

    // The order matters: the header's checksum covers the positions and the array's checksum, so
    // it comes last, and it is taken while its own field is zero.
    void seal(int64_t my_lba, int64_t alternate, int64_t array_lba) {
        set(MY_LBA, my_lba);
        set(ALTERNATE_LBA, alternate);
        set(ARRAY_LBA, array_lba);
        set(ARRAY_CRC, gpt_crc32(array.data(), size_t(array_bytes())));
        set(HEADER_CRC, uint32_t(0));
        set(HEADER_CRC, gpt_crc32(header.data(), get<uint32_t>(HEADER_SIZE)));
    }
};

// The array first, so that a header never stands for half a table.
int write_gpt_header(const partition_disk& disk, gpt table, bool primary) {
    int64_t last = disk.blocks() - 1;
    // The primary array follows its header at block 1; the backup array ends just before its
    // header in the last block. With 1000 blocks and an array of 32, the backup array starts at
    // 967 and its header is at 999.
    int64_t array_lba = primary ? 2 : last - table.array_blocks();
    // Seals this function's own copy of the table, so one table can be written to both places with
    // the right positions in each.
    table.seal(primary ? 1 : last, primary ? last : 1, array_lba);
    if (int error = disk.write(array_lba, table.array.data(), table.array.size()))
        return error;
    return disk.write(primary ? 1 : last, table.header.data(), table.header.size());
}

// Covers the disk with a single record of type 0xEE, so programs that know only master boot
// records find no free space. The block is built from zeros, so whatever block 0 held before is
// replaced.
int write_protective_mbr(const partition_disk& disk) {
    bytes block(disk.block_size);
    uint8_t* entry = &block[PMBR_ENTRY];
    lba_to_chs(1, disk.geometry, entry + 1);
    entry[4] = 0xEE;
    lba_to_chs(disk.blocks() - 1, disk.geometry, entry + 5);
    store(entry + 8, uint32_t(1));
    // The field has 32 bits, so larger disks get the highest number it can hold.
    store(entry + 12, uint32_t(std::min<int64_t>(disk.blocks() - 1, UINT32_MAX)));
    store(&block[PMBR_SIGNATURE], uint16_t(0xAA55));
    return disk.write(0, block.data(), block.size());
}

int check_protective_mbr(const partition_disk& disk) {
    bytes block(disk.block_size);
    // A failed first read is tried once more, and only the second error counts.
    if (disk.read(0, block.data(), block.size()) != 0)
        if (int error = disk.read(0, block.data(), block.size()))
            return error;
    if (load<uint16_t>(&block[PMBR_SIGNATURE]) != 0xAA55) {
        log_printf(LOG_DEBUG, "PART_GPT: Protective MBR signature invalid, sig[0] = %X, sig[1] = %X\n",
                   block[PMBR_SIGNATURE], block[PMBR_SIGNATURE + 1]);
        return sys::ebadformat;
    }
    const uint8_t* entry = &block[PMBR_ENTRY];
    uint32_t first = load<uint32_t>(entry + 8);
    uint32_t count = load<uint32_t>(entry + 12);
    uint32_t expected = uint32_t(std::min<int64_t>(disk.blocks() - 1, UINT32_MAX));
    // Some systems always write the largest count.
    if (entry[4] != 0xEE || entry[0] != 0 || first != 1 || (count != expected && count != UINT32_MAX)) {
        log_printf(LOG_DEBUG,
                   "PART_GPT: PMBR partition invalid, state %d type 0x%X start_lba %u size_lba %u\n",
                   entry[0], entry[4], first, count);
        log_printf(LOG_DEBUG, "PART_GPT: (expected %d 0x%X 1 %lld)\n", 0, 0xEE,
                   static_cast<long long>(expected));
        return sys::ebadformat;
    }
    // The types of the other three records, 16 bytes apart. If one is in use, the disk isn't taken
    // for a GUID disk, and read_table goes on to the legacy loader.
    if (entry[20] != 0 || entry[36] != 0 || entry[52] != 0) {
        log_printf(LOG_DEBUG, "PART_GPT: Invalid entries in PMBR, type[1] 0x%X type[2] 0x%X type[3] 0x%X\n",
                   entry[20], entry[36], entry[52]);
        return sys::ebadformat;
    }
    return 0;
}

// Why a header can't be believed, or null.
const char* find_header_fault(const partition_disk& disk, gpt& table, int64_t at) {
    uint32_t size = table.get<uint32_t>(HEADER_SIZE);
    if (!std::equal(GPT_SIGNATURE, GPT_SIGNATURE + 8, table.header.begin()))
        return "Incorrect header signature";
    // Must precede the checksum, which runs over this many bytes of the single block that was
    // read.
    if (size < HEADER_FIELDS || size > disk.block_size)
        return "Incorrect header size";
    // A header has to name the block it was read from, so a copy from elsewhere isn't accepted.
    if (table.get<int64_t>(MY_LBA) != at)
        return "Incorrect header MyLBA";
    uint32_t crc = table.get<uint32_t>(HEADER_CRC);
    // The checksum was made with this field at zero. It is put back afterwards, so the header
    // stays as it was read.
    table.set(HEADER_CRC, uint32_t(0));
    uint32_t actual = gpt_crc32(table.header.data(), size);
    table.set(HEADER_CRC, crc);
    if (actual != crc)
        return "Incorrect header CRC";

    uint32_t entry_size = table.get<uint32_t>(SIZE_OF_ENTRY);
    // At least 72 bytes leave 16 for the name, so read_entry can subtract NAME without wrapping.
    // The limit on the array has to hold before its blocks are counted and allocated.
    if (entry_size < 72 || entry_size % 8 != 0 || entry_size > disk.block_size ||
        table.get<uint32_t>(ENTRIES) == 0 || table.array_bytes() > MOST_ARRAY_BYTES)
        return "Invalid PT entry size or invalid entry count";
    uint64_t blocks = uint64_t(disk.blocks_for(int64_t(table.array_bytes())));
    uint64_t total = uint64_t(disk.blocks());
    uint64_t first = table.get<uint64_t>(FIRST_USABLE);
    uint64_t last = table.get<uint64_t>(LAST_USABLE);
    // Both arrays, both headers, the protective record and one usable block need 2 * blocks + 4.
    // Testing that first keeps the unsigned subtractions from wrapping. With 1000 blocks and
    // arrays of 32, the usable range must lie within 34 to 966.
    if (total < 2 * blocks + 4 || first < blocks + 2 || last > total - blocks - 2 || first >= last)
        return "Header gives invalid first or last usable LBA";
    uint64_t array = table.get<uint64_t>(ARRAY_LBA);
    // The whole array must fit between the header at block 1 and the last block.
    if (array < 2 || array > total - 1 - blocks)
        return "Header gives LBA for table entries";
    // Sized only after the checks; read_gpt_header then fills it.
    table.array.resize(size_t(blocks) * disk.block_size);
    return nullptr;
}

// After an error the table may be partly filled, so callers must look at the result before using
// it.
int read_gpt_header(const partition_disk& disk, int64_t at, gpt& table) {
    table.header.resize(disk.block_size);
    if (int error = disk.read(at, table.header.data(), table.header.size()))
        return error;
    if (const char* fault = find_header_fault(disk, table, at)) {
        log_printf(LOG_DEBUG, "PART_GPT: %s\n", fault);
        return sys::ebadformat;
    }
    int64_t array_lba = table.get<int64_t>(ARRAY_LBA);
    if (int error = disk.read(array_lba, table.array.data(), table.array.size())) {
        log_printf(LOG_DEBUG, "PART_GPT: Failed to read partition data (%zu bytes from block %lld\n",
                   table.array.size(), static_cast<long long>(array_lba));
        return error;
    }
    // Leaves out the padding that fills the last block.
    uint32_t crc = gpt_crc32(table.array.data(), size_t(table.array_bytes()));
    if (crc != table.get<uint32_t>(ARRAY_CRC)) {
        log_printf(LOG_DEBUG, "PART_GPT: Incorrect entry array CRC 0x%X, should be 0x%X\n", crc,
                   table.get<uint32_t>(ARRAY_CRC));
        return sys::ebadformat;
    }
    return 0;
}

// Reads both copies and mends the one that is damaged or differs.
int read_and_repair(const partition_disk& disk, gpt& table) {
    gpt backup;
    int primary_error = read_gpt_header(disk, 1, table);
    int backup_error = read_gpt_header(disk, disk.blocks() - 1, backup);
    if (primary_error && backup_error)
        return backup_error;
    // The primary is good, so the backup is written anew from it. Loading goes on even if that
    // write fails, as the table in memory is complete.
    if (backup_error) {
        write_gpt_header(disk, table, false);
        return 0;
    }
    // If both copies are valid but differ, the backup wins: make_gpt_partitions writes it first,
    // so after an interrupted change it is the newer one. The same path replaces a damaged
    // primary.
    bool equal = !primary_error && table.get<uint32_t>(ENTRIES) == backup.get<uint32_t>(ENTRIES) &&
                 table.get<uint32_t>(SIZE_OF_ENTRY) == backup.get<uint32_t>(SIZE_OF_ENTRY) &&
                 table.array == backup.array;
    if (!equal) {
        table = backup;
        write_gpt_header(disk, table, true);
    }
    return 0;
}

// Takes blocks and gives bytes. A lowest of 0 means there are no partitions, which is told as no
// hole. With 512-byte blocks, first usable 34 and lowest 128, the hole starts at 17408 and has 94
// blocks, or 48128 bytes.
void find_hole(const partition_disk& disk, int64_t first_usable, int64_t lowest, partition_info& info) {
    info.hole = {};
    if (lowest <= first_usable) {
        log_printf(LOG_DEBUG, "PART_GPT: no partition hole\n\r");
        return;
    }
    info.hole = {first_usable * disk.block_size, (lowest - first_usable) * disk.block_size};
    log_printf(LOG_DEBUG, "PART_GPT: partition hole start LBA %lld, size %lld blocks\n\r",
               static_cast<long long>(first_usable), static_cast<long long>(lowest - first_usable));
}

// Keeps ASCII and turns every other 16-bit unit into a star, so a surrogate pair gives two. Ends
// at a zero unit or after MOST_NAME.
std::string name_from_disk(const uint8_t* units, size_t most) {
    std::string name;
    for (size_t i = 0; i < std::min(most, MOST_NAME); ++i) {
        uint16_t unit = load<uint16_t>(units + 2 * i);
        if (unit == 0)
            break;
        name += unit < 0x80 ? char(unit) : '*';
    }
    return name;
}

// Goes byte by byte, so a character of two bytes in UTF-8 becomes two stars. Only low bytes are
// written; the high bytes and the end of the name rely on an entry that is already zero.
void name_to_disk(const std::string& name, uint8_t* units) {
    for (size_t i = 0; i < std::min(name.size(), MOST_NAME); ++i)
        units[2 * i] = uint8_t(name[i]) < 0x80 ? uint8_t(name[i]) : '*';
}

// Places one partition behind the previous one, in blocks, and writes its entry.
int build_gpt_info(const partition_disk& disk, const partition_entry& wanted, int number, int64_t last_usable,
                   int64_t& end, uint8_t* entry) {
    int64_t block = disk.block_size;
    // The added block makes an automatic start lie beyond end even if end is aligned. With
    // 512-byte blocks, an end of 17408 gives byte 65536, block 128; an end of 65536 gives byte
    // 131072, block 256.
    int64_t start = wanted.start < 0 ? (end + block + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT / block
                                     : disk.blocks_for(wanted.start);
    // end is a byte position, the first one after the previous partition. Entries therefore have
    // to be in ascending order, and a start equal to end is refused too.
    if (start * block <= end || start > last_usable) {
        log_printf(LOG_DEBUG, "PART_GPT: build_gpt_info, part_num %d, start block %lld invalid\n", number,
                   static_cast<long long>(start));
        return sys::ebadformat;
    }
    // A negative size takes what is left, up to 4294967168 blocks of 512 bytes.
    int64_t count = wanted.size < 0 ? std::min(last_usable - start + 1, MOST_AUTOMATIC / block)
                                    : disk.blocks_for(wanted.size);
    if (count > last_usable - start + 1) {
        log_printf(LOG_DEBUG, "PART_GPT: build_gpt_info, part_num %d, size_blocks invalid\n", number);
        log_printf(LOG_DEBUG, "PART_GPT: start_block %lld, size_blocks %lld, LastUsableLBA %lld\n",
                   static_cast<long long>(start), static_cast<long long>(count),
                   static_cast<long long>(last_usable));
        return sys::ebadformat;
    }
    uuid id;
    // The partition gets a new identity; the one in wanted isn't used, nor is the new one told to
    // the caller.
    uuid_create(id);
    std::copy(basic_data.begin(), basic_data.end(), entry + TYPE);
    uuid_to_disk(id, std::span<uint8_t, 16>(entry + GUID, 16));
    store(entry + FIRST, start);
    // The last block belongs to the partition: start 128 with 256 blocks ends at 383.
    store(entry + LAST, start + count - 1);
    // Bit 0 of the attributes stands for the active flag, and read_entry turns it back.
    store(entry + ATTRIBUTES, wanted.attributes | (wanted.flags == PARTITION_ACTIVE ? 1 : 0));
    name_to_disk(wanted.name, entry + NAME);
    end = (start + count) * block;
    return 0;
}

// A table without partitions, for a disk that gets a new identity.
gpt start_table(const partition_disk& disk, int64_t array_blocks, partition_info& info) {
    // Both buffers start as zeros, which marks all entries as unused and pads the header.
    gpt table{bytes(disk.block_size), bytes(size_t(array_blocks) * disk.block_size)};
    std::copy_n(GPT_SIGNATURE, 8, table.header.begin());
    table.set(REVISION, uint32_t(0x00010000));
    table.set(HEADER_SIZE, uint32_t(512));
    table.set(FIRST_USABLE, array_blocks + 2);
    table.set(LAST_USABLE, disk.blocks() - 2 - array_blocks);
    table.set(ENTRIES, uint32_t(info.table_slots));
    table.set(SIZE_OF_ENTRY, ENTRY_SIZE);
    // Stored in info as well, so the caller learns the new identity of the disk.
    uuid_create(info.disk_guid);
    uuid_to_disk(info.disk_guid, std::span<uint8_t, 16>(&table.header[DISK_GUID], 16));
    return table;
}

// A type of all zeros marks an entry that isn't in use.
type_guid type_of(const uint8_t* entry) {
    type_guid type;
    std::copy_n(entry + TYPE, type.size(), type.begin());
    return type;
}

// Tells a partition that lies where the table allows.
int read_entry(const partition_disk& disk, const gpt& table, int number, partition_entry& found) {
    const uint32_t entry_size = table.get<uint32_t>(SIZE_OF_ENTRY);
    const uint8_t* entry = &table.array[size_t(number) * entry_size];
    type_guid type = type_of(entry);
    int64_t first = load<int64_t>(entry + FIRST);
    int64_t last = load<int64_t>(entry + LAST);
    // An unknown type becomes 255, for which configure_partition makes no device.
    found.type = type == basic_data || type == reserved ? PARTITION_FAT32 : 255;
    found.guid = uuid_from_disk(std::span<const uint8_t, 16>(entry + GUID, 16));
    found.attributes = load<uint64_t>(entry + ATTRIBUTES);
    found.flags = found.attributes & 1 ? PARTITION_ACTIVE : 0;
    // The units that fit behind NAME: (128 - 56) / 2 = 36 for the usual size, of which at most 35
    // are read.
    found.name = name_from_disk(entry + NAME, (entry_size - NAME) / 2);
    log_printf(LOG_DEBUG, "PART_GPT: partition %d, start LBA %lld, end LBA %lld, attr 0x%llX\n\r", number,
               static_cast<long long>(first), static_cast<long long>(last),
               static_cast<unsigned long long>(found.attributes));
    log_printf(LOG_DEBUG, "PART_GPT: part name <%s>, guid %s, type %s\n", found.name.c_str(),
               uuid_to_text(found.guid).c_str(), uuid_to_text(uuid_from_disk(type)).c_str());

    int64_t last_usable = table.get<int64_t>(LAST_USABLE);
    // Also chooses the message below. After an error found has its type and name but no position,
    // and the caller doesn't keep it.
    bool starts_well = first >= table.get<int64_t>(FIRST_USABLE) && first <= last_usable;
    if (!starts_well || last < first || last > last_usable) {
        log_printf(LOG_DEBUG, starts_well ? "PART_GPT: Invalid end LBA\n" : "PART_GPT: Invalid start LBA\n");
        return sys::ebadformat;
    }
    found.start = first * disk.block_size;
    // start counts from this device; the absolute start adds where the device itself begins on the
    // physical disk.
    found.absolute_start = found.start + disk.absolute_start;
    found.size = (last - first + 1) * disk.block_size;
    return 0;
}

} // namespace

int make_gpt_partitions(open_device& device, partition_info& info) {
    log_printf(LOG_DEBUG, "PART_GPT: make_gpt_partitions, devname = %s\n", device.name());
    partition_disk disk{device};
    if (int error = disk.inspect("PART_GPT: make_gpt_partitions", MEDIA_BLOCK_WRITABLE))
        return error;
    log_printf(LOG_DEBUG, "capacity %lld, blocksize %u, abs_start %lld\n",
               static_cast<long long>(disk.capacity), disk.block_size,
               static_cast<long long>(disk.absolute_start));

    // Keeps the loop below within the entries that the caller supplied.
    info.last_index = std::min(info.last_index, int(info.entries.size()) - 1);
    // At least 128 slots: 16384 bytes, which are 32 blocks of 512, so the first usable block is
    // 34.
    info.table_slots = std::max({info.table_slots, info.last_index + 1, USUAL_ENTRIES});
    int64_t array_blocks = disk.blocks_for(int64_t(info.table_slots) * ENTRY_SIZE);
    int64_t first_usable = array_blocks + 2;
    int64_t last_usable = disk.blocks() - 2 - array_blocks;
    if (last_usable < first_usable)
        return sys::enospc;

    gpt table = start_table(disk, array_blocks, info);
    int64_t end = first_usable * disk.block_size;
    int64_t lowest = 0;
    for (int i = 0; i <= info.last_index; ++i) {
        const partition_entry& wanted = info.entries[size_t(i)];
        uint8_t* entry = &table.array[size_t(i) * ENTRY_SIZE];
        // The slot stays empty but keeps its number, so later partitions don't change their
        // letters.
        if (wanted.size == 0)
            continue;
        if (int error = build_gpt_info(disk, wanted, i, last_usable, end, entry))
            return error;
        // Partitions only go upwards, so the first one placed is also the lowest.
        if (lowest == 0)
            lowest = load<int64_t>(entry + FIRST);
    }
    find_hole(disk, first_usable, lowest, info);
    // Nothing has been written before this point, so an error in the layout leaves the disk as it
    // was. The backup goes first, which read_and_repair relies on, and the protective record last,
    // when both copies are complete.
    int error = write_gpt_header(disk, table, false);
    if (!error)
        error = write_gpt_header(disk, table, true);
    if (!error)
        error = write_protective_mbr(disk);
    log_printf(LOG_DEBUG, "PART_GPT: make_gpt_partitions, status = %d\n", error);
    return error;
}

int load_gpt_partitions(open_device& device, partition_info& info) {
    partition_disk disk{device};
    // Only a readable medium is required, although a repair may try to write.
    if (int error = disk.inspect("PART_GPT: load_gpt_partitions", MEDIA_BLOCK_READABLE))
        return error;
    if (int error = check_protective_mbr(disk))
        return error;
    gpt table;
    if (int error = read_and_repair(disk, table))
        return error;

    info.kind = PARTITIONS_GPT;
    info.disk_guid = uuid_from_disk(std::span<const uint8_t, 16>(&table.header[DISK_GUID], 16));
    info.table_slots = int(table.get<uint32_t>(ENTRIES));
    int64_t lowest = 0;
    int result = 0;
    for (int i = 0; i < info.table_slots; ++i) {
        if (type_of(&table.array[size_t(i) * table.get<uint32_t>(SIZE_OF_ENTRY)]) == type_guid{})
            continue;
        // Counts damaged entries as well, and those beyond the entries that info can hold.
        info.last_index = i;
        partition_entry found;
        if (int error = read_entry(disk, table, i, found)) {
            // The remaining entries are still read, but the error stands, and read_table then
            // discards what was found.
            result = error;
            continue;
        }
        int64_t first = found.start / disk.block_size;
        // Zero can stand for none so far, since no accepted partition starts at block 0.
        lowest = lowest == 0 ? first : std::min(lowest, first);
        // A partition beyond the last entry of info isn't kept, though it has already counted for
        // the hole.
        if (size_t(i) < info.entries.size())
            info.entries[size_t(i)] = std::move(found);
    }
    find_hole(disk, table.get<int64_t>(FIRST_USABLE), lowest, info);
    return result;
}
