/*
 * Serves a disk image as a block device for one bay of the unit. host_disk_install wraps the image
 * in a host_disk and enters it in the device table with the type its bay calls for. Reads and
 * writes wake the disk, pass through the counters to the image and end in checked, which turns a
 * failure into an error number and remembers it for the SMART status query. The driver's own
 * changing flags are atomics, with no lock around them.
 */
#include "disks/hostdisk.h"

#include "base/errors.h"
#include "disks/diskstats.h"
#include "disks/drivemgr.h"

#include <algorithm>

namespace {

constexpr size_t BLOCK = 512;

struct bay_row {
    const char* name;
    uint32_t type;
    std::string_view product;
};

// A bay that is neither card nor flash gets the hard disk row. The rows are static, so the
// reference stays valid.
const bay_row& row_of(disk_bay bay) {
    static constexpr bay_row hard_disk = {"DH", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, "HARD DISK"};
    static constexpr bay_row card = {"DM", DEVICE_ANY_DISK | DEVICE_REMOVABLE | DEVICE_BUS_CARD,
                                     "MEMORY CARD"};
    static constexpr bay_row flash = {"DF", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_FLASH, "FLASH"};
    return bay == disk_bay::card ? card : bay == disk_bay::flash ? flash : hard_disk;
}

// Rows are 12 bytes long and begin at byte 2, so row 3 starts at 2 + 36 = 38. Numbers go in with
// the low byte first, and bytes that aren't written keep the zeros the caller put there.
void add_attribute(smart_data& smart, int row, uint8_t id, uint16_t flags, uint8_t value, uint32_t raw) {
    uint8_t* attribute = smart.data.data() + 2 + row * 12;
    attribute[0] = id;
    attribute[1] = uint8_t(flags);
    attribute[2] = uint8_t(flags >> 8);
    // The current and the worst value; no history is kept, so they are equal.
    attribute[3] = attribute[4] = value;
    for (int i = 0; i < 4; ++i) {
        attribute[5 + i] = uint8_t(raw >> (8 * i));
    }
}

class host_disk : public device_driver {
  public:
    host_disk(disk_bay where, int number, std::shared_ptr<disk_image> image)
        : bay(where), unit(number), disk(std::move(image)) {}

    // Errors are positive here and in close, but negative from read, write and ioctl.
    int open() override { return disk->is_present() ? 0 : int(sys::enxio); }
    // A disk that has gone can't be synced, so closing it succeeds.
    int close() override { return disk->is_present() && !disk->sync() ? int(sys::eio) : 0; }

    // Moves whole blocks only: position 1000 becomes 512 and size 1300 becomes 1024.
    int64_t read(int64_t position, void* buffer, size_t size, int) override {
        wake();
        return checked(counters.count(false, [&] {
            return disk->read(position / int64_t(BLOCK) * int64_t(BLOCK), buffer, size / BLOCK * BLOCK);
        }));
    }

    int64_t write(int64_t position, const void* data, size_t size, int) override {
        wake();
        return checked(counters.count(true, [&] {
            return disk->write(position / int64_t(BLOCK) * int64_t(BLOCK), data, size / BLOCK * BLOCK);
        }));
    }

    int64_t ioctl(uint32_t command, void* argument) override {
        if (!disk->is_present()) {
            return -sys::enxio;
        }
        switch (command) {
        case IOC_CHECK_ALIVE:
        case IOC_DRIVE_CONDITION_5:
        case IOC_DRIVE_CONDITION_6:
            return 0;
        case IOC_SYNC_CACHE:
            return disk->sync() ? 0 : -sys::eio;
        case IOC_STANDBY:
            // Only the flag changes; the next transfer or IOC_WAKE counts a new start.
            awake = false;
            return 0;
        case IOC_WAKE:
            wake();
            return 0;
        case IOC_POWER_STATE:
            return awake;
        case IOC_GET_MEDIAINFO:
            return tell_media(*static_cast<media_information*>(argument));
        case IOC_GET_DRIVEINFO:
            return tell_drive(*static_cast<drive_information*>(argument));
        case IOC_GET_STATISTICS:
            *static_cast<disk_statistics*>(argument) = counters.read();
            return 0;
        case IOC_DRIVE_TEMPERATURE:
            return has_smart() ? disk->temperature.load() : -sys::enosupp;
        case IOC_SMART_STATUS:
            // A failing hard disk answers first, and then has_failed isn't asked, so a remembered
            // transfer error stays for a later query.
            return has_smart() && disk->failing ? -sys::einval : has_failed() ? -sys::eio : 0;
        case IOC_READ_SMART:
            return has_smart() ? tell_smart(*static_cast<smart_data*>(argument)) : -sys::enotsup; // so far
        }
        return -sys::enotsup;
    }

  private:
    bool has_smart() const {
        // A hard disk has SMART data only once its image has something to tell.
        return bay == disk_bay::hard_disk &&
               (disk->temperature != 0 || disk->failing || disk->unreadable_sectors() > 0);
    }

    void wake() {
        // The exchange lets just one of several simultaneous callers count the start.
        if (!awake.exchange(true)) {
            ++starts;
        }
    }

    // Once, or until the sectors that can't be read have been written again
    bool has_failed() { return failed && (disk->unreadable_sectors() > 0 || failed.exchange(false)); }

    // A failed transfer shows in the next health check, which follows at once. No other disk would help where
    // this machine has no room for an image.
    int64_t checked(int64_t done) {
        if (done >= 0 || done == disk_image::HOST_IS_FULL) {
            return done >= 0 ? done : -sys::enospc;
        }
        // Set before the check is requested, or that check could run without seeing it.
        failed = true;
        drive_mgr_check_now();
        return disk->is_present() ? -sys::eio : -sys::enxio;
    }

    int64_t tell_media(media_information& media) const {
        media = {disk->size(), BLOCK, MEDIA_LOADED | MEDIA_BLOCK_READABLE | MEDIA_BLOCK_WRITABLE, 1};
        media.flags |= bay == disk_bay::card ? uint32_t(MEDIA_REMOVABLE) : 0;
        return 0;
    }

    int64_t tell_drive(drive_information& drive) const {
        drive = {row_of(bay).type, uint32_t(unit), "KWV", "", "1.0", "0000"};
        // copy adds no terminating zero; stopping one byte short keeps the zero that the
        // assignment above left at the end.
        row_of(bay).product.copy(drive.product, sizeof drive.product - 1);
        return 0;
    }

    int64_t tell_smart(smart_data& smart) const {
        smart = {};
        smart.data[0] = 16;
        add_attribute(smart, 0, 5, 0x33, 100, disk->failing ? 80 : 0); // reallocated sectors
        add_attribute(smart, 1, 9, 0x32, 100, uint32_t(counters.age().count()));
        add_attribute(smart, 2, 12, 0x32, 100, starts);
        // Without a temperature row 3 stays empty, and the pending sectors keep row 4.
        if (const int degrees = disk->temperature) {
            // The value falls as the disk warms: 40 degrees give 110, and 160 would give -10,
            // which is raised to 1.
            add_attribute(smart, 3, 194, 0x22, uint8_t(std::clamp(150 - degrees, 1, 200)), uint32_t(degrees));
        }
        add_attribute(smart, 4, 197, 0x12, 100, uint32_t(disk->unreadable_sectors())); // pending
        uint8_t sum = 0;
        for (size_t i = 0; i < 511; ++i) {
            sum = uint8_t(sum + smart.data[i]);
        }
        // Must come last: it makes all 512 bytes add up to 0 modulo 256, so a sum of 0x30 is
        // stored as 0xD0.
        smart.data[511] = uint8_t(-sum);
        return 0;
    }

    const disk_bay bay;
    const int unit;
    const std::shared_ptr<disk_image> disk;
    disk_counters counters;
    std::atomic<bool> awake = true;
    std::atomic<bool> failed = false;
    // Begins at 1 because the disk is created awake.
    std::atomic<uint32_t> starts = 1;
};

} // namespace

std::string host_disk_name(disk_bay bay, int number) {
    return row_of(bay).name + std::to_string(number);
}

int host_disk_install(const std::string& name, disk_bay bay, int number, std::shared_ptr<disk_image> disk) {
    return fs_device_install(name.c_str(), row_of(bay).type, uint16_t(number),
                             std::make_shared<host_disk>(bay, number, std::move(disk)));
}
