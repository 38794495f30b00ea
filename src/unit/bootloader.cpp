#include "unit/bootloader.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "board/chips/flash.h"
#include "hub/command.h"
#include "hub/config.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <algorithm>
#include <vector>

namespace {

constexpr const char* PARTITION = "RedBoot";

void set_when_different(const std::string& key, const std::string& value, const std::string& line) {
    std::string current;
    if (!boot_setting_get(key, current) || current != value) {
        log_printf(LOG_DEBUG, "%s", line.c_str());
        boot_setting_set(key, value);
    }
}

bool read_image(const std::string& path, std::vector<uint8_t>& image) {
    log_printf(LOG_DEBUG, "REDBOOT: attempting to open Redboot image %s\n", path.c_str());
    console_printf("Attempting to open Redboot image %s\r\n", path.c_str());
    sys::file_status status;
    const int file = sys::stat(path.c_str(), &status) == 0 ? sys::open(path.c_str(), sys::open_read) : -1;
    if (file < 0) {
        const int error = sys::error();
        log_printf(LOG_DEBUG, "REDBOOT: stat of %s returned %s (%d)\n", path.c_str(), sys::error_text(error),
                   error);
        console_printf("Failed to open Redboot image (%s)\r\n", sys::error_text(error));
        return false;
    }
    image.resize(size_t(status.size));
    size_t filled = 0;
    ssize_t count = 1;
    while (filled < image.size() && count > 0) {
        count = sys::read(file, image.data() + filled, image.size() - filled);
        filled += size_t(std::max<ssize_t>(count, 0));
    }
    sys::close(file);
    log_printf(LOG_DEBUG, "REDBOOT: read Redboot image into RAM (%zu bytes)\n", filled);
    return filled == image.size() && filled > 0;
}

void flashload_command(tn_session& session) {
    std::string drive = tn_cmd_arguments(session);
    drive = drive.substr(0, drive.find_first_of(" \r\n"));
    if (drive.empty()) {
        console_printf(" <drive> updates FLASH from <drive>/bin/redboot_xxx.bin\r\n");
        return;
    }
    console_printf("Starting programming. Continue?");
    FILE* input = OS_THREAD_STDIN_GET();
    const int answer = input ? fgetc(input) : EOF;
    console_printf("\r\n");
    if (answer == 'y' || answer == 'Y') {
        redboot_upgrade(drive.c_str());
    }
}

} // namespace

const boot_information& redboot_read_boot_info() {
    static const boot_information information = {"Boot loader version 1.0 ecos ancestry. Capabilities: 0x0",
                                                 1, 0, 0};
    log_printf(LOG_DEBUG, "REDBOOT: %s\n", information.version.c_str());
    log_printf(LOG_DEBUG, "REDBOOT: Capabilities string found: 0x%X\n", information.capabilities);
    log_printf(LOG_DEBUG, "REDBOOT: Version number %d.%d\n", information.major_version,
               information.minor_version);
    config.boot_version = information.version;
    log_printf(LOG_DEBUG, "REDBOOT: config.boot_version %s\n", config.boot_version.c_str());
    return information;
}

void redboot_set_bootp(bool on) {
    set_when_different("bootp", on ? "true" : "false",
                       strprintf("REDBOOT: setting bootP %s\n", on ? "ON" : "OFF"));
}

void redboot_set_config_ip(const char* key, const uint8_t address[4]) {
    const std::string text = ip4_text(load_be<uint32_t>(address));
    std::string current = "0.0.0.0";
    boot_setting_get(key, current);
    set_when_different(
        key, text,
        strprintf("REDBOOT: updating RedBoot settings from %s to %s\n", current.c_str(), text.c_str()));
}

void redboot_set_debug_port(int port, uint32_t baud) {
    if (port < 1 || port > SERIAL_PORTS) {
        log_printf(LOG_DEBUG, "REDBOOT: Redboot port COM%d invalid\n", port);
        return;
    }
    set_when_different("debug_port", std::to_string(port),
                       strprintf("REDBOOT: setting debug port COM%d\n", port));
    set_when_different("console_baud_rate", std::to_string(baud),
                       strprintf("REDBOOT: setting debug port COM%d baudrate %u\n", port, baud));
}

int redboot_write_partition(const void* image, size_t size) {
    const size_t room = size_t(flash_size(PARTITION));
    log_printf(LOG_DEBUG, "REDBOOT: Partition %s, start 0x%p, size 0x%zx\n", PARTITION, nullptr, room);
    if (size > room) {
        log_printf(LOG_DEBUG, "REDBOOT: New image size (%zu) exceeds partition size (%zu)\n", size, room);
        console_printf("New image size (%zu) exceeds partition size (%zu)\r\n", size, room);
        return -1;
    }
    std::vector<uint8_t> contents(room, 0xFF);
    std::copy_n(static_cast<const uint8_t*>(image), size, contents.begin());
    return flash_write(PARTITION, 0, contents) ? 0 : -1;
}

int redboot_upgrade(const char* drive) {
    std::vector<uint8_t> image;
    if (!read_image(strprintf("/%s/%.3s.bin", drive, config.product_name.c_str()), image)) {
        return -1;
    }
    console_printf("This will overwrite the Redboot image in flash. DO NOT remove\r\n"
                   "the power or reset the system during this process. If this process\r\n"
                   "is interrupted the system will have to be returned for upgrade\r\n\n");
    if (redboot_write_partition(image.data(), image.size()) != 0) {
        log_printf(LOG_DEBUG, "REDBOOT: failed to program RedBoot image\n");
        console_printf(".....Failed to update RedBoot image...\n");
        return -1;
    }
    console_printf(".....Finished\n");
    return 0;
}

void redboot_command_init() {
    tn_cmd_add("FLASHLOAD", flashload_command, " <drive> updates FLASH from <drive>/bin/redboot_xxx.bin\r\n");
}
