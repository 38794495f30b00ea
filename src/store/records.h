#pragma once

// What a partition file holds, byte for byte. Every section begins on a sector; all numbers are
// little-endian, times are seconds since 1970 UTC. There are no checksums: readers go by the magic numbers.
//
//   0                partition_header, section_entry for each section, zeros
//   512              data_header, zeros
//   1024             the blocks, back to back, in the order written
//   behind them      text, database and XML: section_header, zeros, content
//   end of the file  index_header, zeros, one entry for each block

#include "base/mask64.h"

#include <cstddef>
#include <cstdint>

inline constexpr uint32_t SECTOR_SIZE = 512;
constexpr uint64_t whole_sectors(uint64_t size) {
    return (size + SECTOR_SIZE - 1) / SECTOR_SIZE * SECTOR_SIZE;
}

enum section_type : uint32_t {
    SECTION_DATA = 1,
    SECTION_INDEX = 2,
    SECTION_TEXT = 3,
    SECTION_DATABASE = 4,
    SECTION_XML = 5,
};
inline constexpr uint32_t SECTION_TYPES = 5;

enum partition_magic : uint32_t {
    PARTITION_MAGIC_NO = 0x00524150, // "PAR"
    DATA_MAGIC_NO = 0x00544144,      // "DAT"
    INDEX_MAGIC_NO = 0x00584449,     // "IDX"
    TEXT_MAGIC_NO = 0x00545854,      // "TXT"
    DATABASE_MAGIC_NO = 0x00464244,  // "DBF"
    XML_MAGIC_NO = 0x00494E44,       // "DNI"
};

struct partition_header {
    uint32_t magic;
    uint32_t reserved;
    int32_t first_time; // of the first block written
    int32_t last_time;
    uint32_t reserved2;
    uint32_t padding; // zeros behind the section table
    uint32_t sections;
};
static_assert(sizeof(partition_header) == 28 && offsetof(partition_header, sections) == 24);

struct section_entry {
    uint32_t type;
    uint32_t offset; // in the file; 0 for an empty section
    uint32_t size;
};
static_assert(sizeof(section_entry) == 12);

inline constexpr uint32_t BLOCK_KINDS = 13;

struct data_header {
    uint32_t magic;
    uint32_t blocks;
    uint32_t reserved;
    int32_t first_time;
    int32_t last_time;
    uint32_t kinds; // all kind numbers, combined by OR
    uint32_t padding;
    uint32_t masks;
    mask64 cameras[BLOCK_KINDS]; // that wrote blocks of this kind
};
static_assert(sizeof(data_header) == 136 && offsetof(data_header, cameras) == 32);

struct section_header { // of text, database and XML
    uint32_t magic;
    uint32_t length; // of the content
    uint32_t reserved[2];
    uint32_t padding;
};
static_assert(sizeof(section_header) == 20);

struct index_header {
    uint32_t magic;
    uint32_t entries;
    uint32_t entry_size;
    uint32_t reserved;
    uint32_t type; // 1 to 5: the layout of the entries
    uint32_t padding;
};
static_assert(sizeof(index_header) == 24);

inline constexpr uint32_t WRITTEN_INDEX_TYPE = 5;

struct index_entry { // of this type

    uint32_t offset; // of the block, from the start of the data section
    uint32_t length;
    int32_t time;
    uint32_t camera; // from 0
    uint32_t flags;  // index_flag
    int16_t utc_offset;
    uint16_t activity[16];
    uint16_t reserved;
    uint32_t frame;
    uint16_t ms;
    uint16_t reserved2;
};
static_assert(sizeof(index_entry) == 64 && offsetof(index_entry, activity) == 22 &&
              offsetof(index_entry, frame) == 56 && offsetof(index_entry, ms) == 60);

enum index_flag : uint32_t {
    INDEX_ALARM_TEXT = 1,
    INDEX_AUDIO = 2,
    INDEX_NEW_TEXT = 8,
    INDEX_MP4_I = 0x20,
    INDEX_MP4_P = 0x40,
    INDEX_LAYOUT = 0x80,
    INDEX_RECORD_MODE = 0x700, // 0 normal, 1 alarm, 2 pre-trigger
    INDEX_PRETRIGGER = 0x1800, // 1 begins, 2 ends
    INDEX_KEY = 0x2000,        // other codecs
    INDEX_PREDICTED = 0x4000,
    INDEX_EVENT = 0x10000,
    INDEX_XML = 0x20000,
};

// Blocks are told apart by their first word: that of a picture (pictures/picture.h), of sound
// (pictures/audioblock.h), or this one.
inline constexpr uint32_t LAYOUT_VERSION = 0xFEDCBA98;

struct layout_header {
    uint32_t version;
    uint32_t number; // from 1
    int32_t time;
    uint32_t ms;
    uint32_t size; // of what follows
};
static_assert(sizeof(layout_header) == 20);
