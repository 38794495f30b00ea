#pragma once

// The SCSI device manager: turns a transport that carries command blocks into logical units, and installs a
// driver for each: disks here, disc drives by whoever registers for them.

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

struct scsi_request {
    std::array<uint8_t, 16> block{};
    int length = 6;    // of the block
    int32_t count = 0; // bytes: positive to the caller, negative to the unit
    int timeout_ms = 10000;
    int lun = 0;
    void* buffer = nullptr;
    int32_t actual = 0;
    uint32_t status = 0; // low byte: SCSI status; high byte: scsi_failure
};

enum scsi_status : uint32_t { SCSI_GOOD = 0, SCSI_CHECK_CONDITION = 2, SCSI_BUSY = 8 };
enum scsi_failure : uint32_t {
    SCSI_NOT_RESPONDING = 0x100,
    SCSI_TIMED_OUT = 0x300,
    SCSI_TRANSPORT_ERROR = 0x500,
    SCSI_BAD_REQUEST = 0x800,
};

struct scsi_unit {
    bool found = false;
    int type = 0; // 0 disk, 5 disc drive
    bool removable = false;
    std::string vendor, product, revision;
    std::string device;         // its name in the device table
    std::function<void()> gone; // tells the driver, before its device is removed
};

struct scsi_bus {
    uint32_t type = 0;                           // DEVICE_BUS_USB or DEVICE_BUS_SCSI
    std::function<int(scsi_request&)> transport; // 0 or an error number
    int handle = 0;
    int max_lun = 0;
    int subclass = 0; // of a USB unit; 4 and 5 take only blocks of 12 bytes
};

struct scsi_device {
    scsi_bus bus;
    std::recursive_mutex lock; // all commands of one transport come one at a time
    std::array<scsi_unit, 16> units;
};

// Probes every unit. ENODEV when none could be installed.
int lun_discover(const scsi_bus& bus, std::shared_ptr<scsi_device>& device);
void scsi_detach(const std::shared_ptr<scsi_device>& device);
int scsi_send_command(scsi_device& device, scsi_request& request);

using scsi_install = int (*)(const std::shared_ptr<scsi_device>& device, int lun);
void scsi_disc_drives_set(scsi_install install);
int scsi_disk_install(const std::shared_ptr<scsi_device>& device, int lun);

// A disk driver's status, 0 or negative, as an error number.
int map_device_error(int status);
