#pragma once

// The tree behind an image, as its builder fills it and its burner reads it.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

inline constexpr uint32_t ISO_BLOCK = 2048;
inline constexpr uint32_t ISO_TABLES = 18; // the first block of the path tables
inline constexpr uint32_t ISO_PADDING = 16;
inline constexpr uint32_t ISO_PRE_GAP = 150; // blocks before the first one of a CD

constexpr uint32_t iso_blocks(uint64_t bytes) {
    return uint32_t((bytes + ISO_BLOCK - 1) / ISO_BLOCK);
}

struct iso_node {
    std::string name; // as the disc has it: "FILE.TXT;1"; the root's is a zero byte
    bool is_folder = false;
    uint32_t size = 0;
    int64_t time = 0;
    uint32_t extent = 0; // its first block, once the volume is placed

    // A file's
    std::string source;
    bool is_temporary = false;

    // A folder's
    iso_node* parent = nullptr;                      // the root is its own
    int number = 0;                                  // in the path table
    std::vector<std::unique_ptr<iso_node>> children; // in the order of their names

    uint32_t blocks() const { return iso_blocks(size); }
};

struct iso_image {
    std::string volume;
    uint32_t capacity = 0; // blocks
    std::string temp_drive;
    iso_node root;
    int files = 0;
    int folders = 0;
    uint32_t table_bytes = 0; // of one path table
    uint32_t data_blocks = 0; // of folders and files

    uint32_t table_blocks() const { return 2 * iso_blocks(table_bytes); }
    uint32_t used() const { return ISO_TABLES + table_blocks() + data_blocks + ISO_PADDING; }
};

uint32_t iso_record_size(const iso_node& node);

// Every folder, in the order of the path table; every file in the order in which the disc has it
std::vector<iso_node*> iso_folders(iso_image& image);
std::vector<iso_node*> iso_files(iso_image& image);

void iso_place_volume(iso_image& image); // gives all their blocks
