#pragma once

// The SCSI device manager: turns a transport that carries command blocks into logical units, and installs a
// driver for each: disks here, disc drives by whoever registers for them.

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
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

// What the drivers of disks and disc drives have to tell of a command
enum drive_status : int {
    DRIVE_OK = 0,
    DRIVE_GONE = -1,
    DRIVE_BUSY = -2,
    DRIVE_SILENT = -3,
    DRIVE_RESET = -4,
    DRIVE_FAULT = -5,
    DRIVE_BAD_PARAMETER = -6,
    DRIVE_OTHER_SENSE = -7,
    DRIVE_BAD_COMMAND = -8,
    DRIVE_PROTECTED = -9,
    DRIVE_BECOMING_READY = -11,
    DRIVE_MEDIUM_REMOVED = -12,
    DRIVE_NEW_MEDIUM = -13,
    DRIVE_NO_MEDIUM = -15,
    DRIVE_MEDIUM_ERROR = -16,
    DRIVE_BAD_FORMAT = -17,
    DRIVE_READ_ERROR = -18,
    DRIVE_WRITE_ERROR = -19,
    DRIVE_DEFERRED = -21,
    DRIVE_MEDIUM_FULL = -24,
};
int map_device_error(int status); // as an error number
bool drive_is_dead(int status);

// By the additional sense code and its qualifier; nothing where the driver has to do something.
std::optional<drive_status> scsi_sense_status(uint8_t code, uint8_t qualifier);
// Why a drive refuses a command. It is logged, too: the tag names the driver.
drive_status scsi_refusal(const char* tag, const std::string& drive, const scsi_request& refused,
                          const uint8_t* sense);
