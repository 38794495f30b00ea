#include "disks/ramdisk.h"

#include "base/errors.h"
#include "disks/device.h"
#include "os/log.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <shared_mutex>

namespace {

constexpr size_t BLOCK = 512;
constexpr uint32_t TYPE = DEVICE_BLOCK | DEVICE_BUS_RAM | DEVICE_FIXED | DEVICE_CLASS_DISK | 3;

class ram_disk : public device_driver {
  public:
    ram_disk() { set_pages({32, 2 * BLOCK}); }

    int64_t read(int64_t position, void* buffer, size_t size, int) override {
        std::shared_lock guard(lock);
        auto [first, length] = blocks_at(position, size);
        memcpy(buffer, memory.data() + first, length);
        return int64_t(length);
    }

    int64_t write(int64_t position, const void* data, size_t size, int) override {
        std::shared_lock guard(lock);
        auto [first, length] = blocks_at(position, size);
        if (data) {
            memcpy(memory.data() + first, data, length);
        } else {
            memset(memory.data() + first, 0, length);
        }
        return int64_t(length);
    }

    int64_t ioctl(uint32_t command, void* argument) override {
        switch (command) {
        case IOC_CHECK_ALIVE: {
            std::shared_lock guard(lock);
            return memory.empty() ? -sys::enxio : 0;
        }
        case IOC_SYNC_CACHE:
        case IOC_STANDBY:
        case IOC_WAKE:
            return 0;
        case IOC_SET_RAM_PAGES:
            return set_pages(*static_cast<ram_pages*>(argument));
        case IOC_GET_MEDIAINFO:
            return tell_media(*static_cast<media_information*>(argument));
        case IOC_GET_DRIVEINFO:
            *static_cast<drive_information*>(argument) = {TYPE, 0, "KWV", "GEN3 RAMDISK", "1.0", "0000"};
            return 0;
        }
        return -sys::enotsup;
    }

    void blank() {
        std::unique_lock guard(lock);
        ++changes;
        std::fill(memory.begin(), memory.end(), 0);
    }

  private:
    std::pair<size_t, size_t> blocks_at(int64_t position, size_t size) const {
        size_t first = std::min(size_t(position) / BLOCK * BLOCK, memory.size());
        return {first, std::min(size, memory.size() - first) / BLOCK * BLOCK};
    }

    int64_t set_pages(const ram_pages& wanted) {
        size_t blocks_in_page = (size_t(std::max(wanted.size, 0)) + BLOCK - 1) / BLOCK;
        size_t size = size_t(std::max(wanted.count, 0)) * blocks_in_page * BLOCK;
        std::unique_lock guard(lock);
        ++changes;
        memory = {};
        try {
            memory.resize(size);
        } catch (const std::bad_alloc&) {
            return -sys::enomem;
        }
        return 0;
    }

    int64_t tell_media(media_information& media) const {
        std::shared_lock guard(lock);
        media = {int64_t(memory.size()), BLOCK, MEDIA_BLOCK_READABLE | MEDIA_BLOCK_WRITABLE, changes};
        media.flags |= memory.empty() ? 0 : uint32_t(MEDIA_LOADED);
        return 0;
    }

    mutable std::shared_mutex lock;
    std::vector<uint8_t> memory;
    uint16_t changes = 0;
};

int install(int disk_number) {
    static std::shared_ptr<ram_disk> installed;
    if (disk_number != 0) {
        return sys::einval;
    }
    if (installed) {
        installed->blank();
        return 0;
    }
    auto disk = std::make_shared<ram_disk>();
    int error = fs_device_install("DR0", TYPE, 0, disk);
    if (error) {
        log_printf(LOG_DEBUG, "RAM_DISK: ram_disk_install, disk_num %d - fs_device_install fail\r\n",
                   disk_number);
    } else {
        installed = disk;
    }
    return error;
}

} // namespace

int ram_disk_install(int disk_number) {
    log_printf(LOG_DEBUG, "RAM_DISK: ram_disk_install, disk_num %d\r\n", disk_number);
    int status = install(disk_number);
    log_printf(LOG_DEBUG, " - status %d\n", status);
    return status;
}
