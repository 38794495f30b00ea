#pragma once

// The boot flash: named partitions of a fixed size, each a file in the data folder's "flash".

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

bool flash_open(std::string& problem); // makes missing partitions, blank

int64_t flash_size(const std::string& partition); // -1: no such partition
bool flash_read(const std::string& partition, size_t offset, std::span<uint8_t> data);
bool flash_write(const std::string& partition, size_t offset, std::span<const uint8_t> data); // durable
bool flash_erase(const std::string& partition, size_t length);                                // to 0xFF

// The damaged contents are kept as another file and the partition is blank again.
void flash_set_aside(const std::string& partition);

// Settings of the boot loader: a file of key=value lines. False without such a key.
bool boot_setting_get(const std::string& key, std::string& value);
bool boot_setting_set(const std::string& key, const std::string& value);
