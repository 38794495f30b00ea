#pragma once

// A folder in memory: its bytes as they are on disk, and an index of its names. The volume loads it, writes
// the sectors that changed, and gives it room to grow.

#include "fs/fat/layout.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace fat {

using short_name = std::array<char, 11>;

class folder {
  public:
    uint32_t cluster = 0;          // its first one; 0: the fixed root of FAT12 and FAT16
    std::vector<cluster_run> runs; // none for the fixed root
    std::vector<uint8_t> bytes;
    std::vector<uint64_t> changed; // sectors, one bit each
    uint64_t used = 0;             // when, for the cache
    int handles = 0;               // that list it

    // Slots are entries of 32 bytes. A file is known by the slot of its short entry.
    void build_index();
    int find(std::string_view name) const; // -1: there is none
    int find_twin(int slot) const;         // another file of the same name; -1: there is none
    int next(int slot) const;              // the file at or behind a slot; -1 at the end
    int slots_in_use() const { return end; }
    std::string name(int slot) const;
    uint8_t* entry(int slot) { return bytes.data() + size_t(slot) * ENTRY; }
    const uint8_t* entry(int slot) const { return bytes.data() + size_t(slot) * ENTRY; }

    // Adds a name with a copy of an entry's other fields. -1: the folder must grow first.
    int insert(std::string_view name, const uint8_t* fields);
    void erase(int slot);
    void restore(int first, const std::vector<uint8_t>& old); // what erase() took
    void write_dots(const uint8_t* fields, uint32_t parent);  // "." and ".." of a new folder
    void set_parent(uint32_t parent);
    bool is_empty() const;                            // but for "." and ".."
    int first_slot(int slot) const;                   // where the long name begins
    bool in_one_sector(int slot) const;               // the whole file with its long name
    int insert_over(int slot, std::string_view name); // renames in place; -1: other sectors would change
    void grow(cluster_run run, uint32_t cluster_size);
    void touch(int slot) {
        changed[size_t(slot) / ENTRIES_PER_SECTOR / 64] |= 1ull << (slot / ENTRIES_PER_SECTOR % 64);
    }
    size_t memory() const { return bytes.size() + index.size() * 40; }

  private:
    int slots() const { return int(bytes.size() / ENTRY); }
    int find_room(int count);
    void write_name(int first, std::string_view name, const short_name& alias, const uint8_t* fields);
    short_name make_alias(std::string_view name);
    bool has_alias(const short_name& alias) const;
    void add_to_index(int slot);
    void remove_from_index(int slot);

    std::unordered_multimap<uint32_t, int> index; // hash of the name, and of the alias
    std::unordered_map<std::string, int> tails;   // by base and extension: no lower "~n" is free
    std::array<int, 22> room{};                   // by number of slots: none free before
    int end = 0;                                  // slots in use, the deleted ones included
};

bool is_valid_name(std::string_view name);

} // namespace fat
