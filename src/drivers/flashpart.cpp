#include "drivers/flashpart.h"

#include "board/chips/flash.h"
#include "os/log.h"

namespace {

// The partition's size if it holds length bytes, else -1.
int64_t fitting_size(const char* name, size_t length, const char* operation) {
    const int64_t size = flash_size(name);
    if (size < 0) {
        log_printf(LOG_DEBUG, "FLASH: FIS partition \"%s\" not found on device \"%s\"\n", name,
                   "/dev/flash2");
        return -1;
    }
    if (int64_t(length) > size) {
        log_printf(LOG_DEBUG, "FLASH: %s size too large for partition %s (%zu vs %d)\n", operation, name,
                   length, int(size));
        return -1;
    }
    return size;
}

} // namespace

int flash_part_read(const char* name, void* buffer, size_t length) {
    const int64_t size = fitting_size(name, length, "Read");
    if (size < 0) {
        return -1;
    }
    if (!flash_read(name, 0, {static_cast<uint8_t*>(buffer), length})) {
        log_printf(LOG_DEBUG, "FLASH: Error reading partition %s, base %p, size %d\n", name, nullptr,
                   int(size));
        return -1;
    }
    return int(length);
}

int flash_part_write(const char* name, const void* data, size_t length) {
    const int64_t size = fitting_size(name, length, "Write");
    if (size < 0) {
        return -1;
    }
    if (!flash_write(name, 0, {static_cast<const uint8_t*>(data), length})) {
        log_printf(LOG_DEBUG, "FLASH: Error erasing partition %s, base %p, size %d for write\n", name,
                   nullptr, int(size));
        return -1;
    }
    return int(length);
}

int flash_part_unlock(const char* name) {
    return int(fitting_size(name, 0, "Unlock"));
}

int flash_part_lock(const char* name) {
    return fitting_size(name, 0, "Lock") < 0 ? -1 : 0;
}
