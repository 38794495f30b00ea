#pragma once

// The boot loader: its version, its settings and its image in flash.

#include <cstddef>
#include <cstdint>
#include <string>

struct boot_information {
    std::string version;
    int major_version = 0;
    int minor_version = 0;
    uint32_t capabilities = 0;
};
const boot_information& redboot_read_boot_info();

void redboot_set_bootp(bool on);
void redboot_set_config_ip(const char* key, const uint8_t address[4]);
void redboot_set_debug_port(int port, uint32_t baud);

int redboot_write_partition(const void* image, size_t size); // 0, or -1
int redboot_upgrade(const char* drive);                      // from the drive's image file
void redboot_command_init();                                 // the console command FLASHLOAD
