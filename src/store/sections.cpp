#include "store/sections.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr uint32_t MOST_SECTIONS = (SECTOR_SIZE - sizeof(partition_header)) / sizeof(section_entry);

constexpr uint32_t magic_numbers[SECTION_TYPES + 1] = {
    0, DATA_MAGIC_NO, INDEX_MAGIC_NO, TEXT_MAGIC_NO, DATABASE_MAGIC_NO, XML_MAGIC_NO};

int check_magic(const char* name, uint32_t found, uint32_t expected) {
    if (found == expected) {
        return 0;
    }
    log_printf(LOG_DEBUG, "PARTITION: Failed %s found 0x%08X, expected 0x%08X\n", name, found, expected);
    return sys::fail(sys::ebadformat);
}

bool lies_in_file(const section_entry& section, const contiguous_file& file) {
    return section.offset >= SECTOR_SIZE && int64_t(section.offset) + section.size <= file.size();
}

} // namespace

int read_sections(const contiguous_file& file, partition_sections& sections) {
    std::array<uint8_t, SECTOR_SIZE> sector;
    if (file.read(0, sector.data(), sector.size()) != 0) {
        return -1;
    }
    sections = {};
    sections.header = load<partition_header>(sector.data());
    if (check_magic("PARTITION_MAGIC_NO", sections.header.magic, PARTITION_MAGIC_NO) != 0) {
        return -1;
    }
    for (uint32_t i = std::min(sections.header.sections, MOST_SECTIONS);
         i-- > 0;) { // the first of a type counts
        const auto section =
            load<section_entry>(&sector[sizeof(partition_header) + i * sizeof(section_entry)]);
        if (section.type >= 1 && section.type <= SECTION_TYPES) {
            sections.of[section.type] =
                lies_in_file(section, file) ? section : section_entry{section.type, 0, 0};
        }
    }
    const section_entry& data = sections.of[SECTION_DATA];
    if (data.offset == 0) {
        return sys::fail(sys::ebadformat);
    }
    return file.read(data.offset, &sections.data, sizeof sections.data) != 0
               ? -1
               : check_magic("DATA_MAGIC_NO", sections.data.magic, DATA_MAGIC_NO);
}

int write_sections(const contiguous_file& file, std::span<const section_entry> sections,
                   const data_header& data) {
    std::array<uint8_t, 2 * SECTOR_SIZE> bytes{};
    partition_header header{PARTITION_MAGIC_NO,       0, data.first_time, data.last_time, 0, 0,
                            uint32_t(sections.size())};
    header.padding = uint32_t(SECTOR_SIZE - sizeof header - sections.size_bytes());
    store(bytes.data(), header);
    std::memcpy(&bytes[sizeof header], sections.data(), sections.size_bytes());
    store(&bytes[SECTOR_SIZE], data);
    return file.write(0, bytes.data(), bytes.size());
}

bool has_whole_index(const contiguous_file& file, const partition_sections& sections, size_t blocks) {
    const section_entry& section = sections.of[SECTION_INDEX];
    std::vector<uint8_t> bytes(std::max<size_t>(section.size, sizeof(index_header)));
    if (section.size == 0 || file.read(section.offset, bytes.data(), bytes.size()) != 0) {
        return false;
    }
    const auto header = load<index_header>(bytes.data());
    return header.magic == INDEX_MAGIC_NO && header.entries >= blocks;
}

void find_contents(const contiguous_file& file, int64_t place, partition_sections& sections) {
    for (const section_type type : {SECTION_TEXT, SECTION_DATABASE, SECTION_XML}) {
        section_header header;
        if (file.read(place, &header, sizeof header) != 0 || header.magic != magic_numbers[type]) {
            continue;
        }
        const uint64_t size = sizeof header + uint64_t(header.padding) + header.length;
        if (place + int64_t(size) > file.size()) {
            return;
        }
        sections.of[type] = {type, uint32_t(place), uint32_t(size)};
        place += int64_t(whole_sectors(size));
    }
}

int read_content(const contiguous_file& file, const partition_sections& sections, section_type type,
                 std::string& content) {
    content.clear();
    const section_entry& section = sections.of[type];
    section_header header;
    if (section.size < sizeof header) {
        return 0;
    }
    if (file.read(section.offset, &header, sizeof header) != 0 ||
        check_magic("section", header.magic, magic_numbers[type]) != 0) {
        return -1;
    }
    const uint64_t begin = sizeof header + uint64_t(header.padding);
    if (begin + header.length > section.size) {
        return sys::fail(sys::ebadformat);
    }
    content.resize(header.length);
    return file.read(int64_t(section.offset + begin), content.data(), content.size());
}

int write_content(const contiguous_file& file, const section_entry& section, const std::string& content) {
    std::vector<uint8_t> bytes(whole_sectors(SECTOR_SIZE + content.size()));
    store(bytes.data(), section_header{magic_numbers[section.type],
                                       uint32_t(content.size()),
                                       {},
                                       SECTOR_SIZE - sizeof(section_header)});
    std::copy(content.begin(), content.end(), bytes.begin() + SECTOR_SIZE);
    return file.write(section.offset, bytes.data(), bytes.size());
}
