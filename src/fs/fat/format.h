#pragma once

// Lays an empty FAT volume on a disk or partition.

#include <cstdint>
#include <string>

namespace fat {

struct format_plan {
    int bits = 0; // 12, 16 or 32
    uint32_t cluster_sectors = 0;
    uint32_t reserved = 0;
    uint32_t tables = 0;
    uint32_t table_sectors = 0;
    uint32_t root_entries = 0;
    uint32_t clusters = 0;
};
format_plan plan_format(uint32_t sectors, uint32_t tables);

int format(const std::string& device); // 0 or an error number

// Progress: to the console on which somebody formats, else into the log
void say(const char* format, ...) __attribute__((format(printf, 1, 2)));

} // namespace fat
