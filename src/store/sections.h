#pragma once

// The headers of a partition file and its smaller sections. Calls return 0, or -1 with the reason in
// sys::error().

#include "store/contiguous.h"
#include "store/records.h"

#include <span>
#include <string>

struct partition_sections {
    partition_header header{};
    data_header data{};
    section_entry of[SECTION_TYPES + 1] = {}; // by type; empty when the file has none
};

int read_sections(const contiguous_file& file, partition_sections& sections); // sys::ebadformat
int write_sections(const contiguous_file& file, std::span<const section_entry> sections,
                   const data_header& data);

// Whether there is an entry for so many blocks, and all of them can be read
bool has_whole_index(const contiguous_file& file, const partition_sections& sections, size_t blocks);

// Finds text, database and XML behind the blocks when the table of sections is damaged.
void find_contents(const contiguous_file& file, int64_t place, partition_sections& sections);

// Text, database and XML. A file without this section, or with an empty one, has no content.
int read_content(const contiguous_file& file, const partition_sections& sections, section_type type,
                 std::string& content);
int write_content(const contiguous_file& file, const section_entry& section, const std::string& content);
