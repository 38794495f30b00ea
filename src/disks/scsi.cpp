/*
 * Finds the logical units behind a transport and gives each a driver, and translates drive answers
 * for those drivers. lun_discover asks unit after unit who it is, fills its scsi_unit and hands it
 * to the disk driver or to the registered disc drive installer. Commands then pass through
 * scsi_send_command, which holds the device's lock while the transport works. The lock is
 * recursive because a driver may hold it already, around a whole sequence of commands. A disc
 * drive installer must be registered before discovery, or type 5 units stay without a driver.
 */
#include "disks/scsi.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "board/chips/scsicodes.h"
#include "disks/device.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <string_view>

namespace {

std::atomic<scsi_install> install_disc_drive = nullptr;

// Inquiry texts are padded at the end, so trailing blanks and NULs are cut: "DISK    " becomes
// "DISK", and a field of nothing but padding becomes an empty string.
std::string text_at(const uint8_t* bytes, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(bytes), size);
    // The length 2 is needed: without it the view would end before the NUL and only blanks would
    // be trimmed.
    const size_t end = text.find_last_not_of(std::string_view(" \0", 2));
    return std::string(text.substr(0, end == text.npos ? 0 : end + 1));
}

bool identify_unit(scsi_device& device, int lun) {
    uint8_t reply[36] = {};
    scsi_request inquiry = {
        .block = {SCSI_INQUIRY, 0, 0, 0, sizeof reply}, .count = sizeof reply, .lun = lun, .buffer = reply};
    scsi_request ready = {.block = {SCSI_TEST_UNIT_READY}, .lun = lun};
    // The inquiry must succeed, but the ready test only has to reach the unit. A check condition,
    // as from a drive without a medium, is below 0x100 and still counts as found.
    if (scsi_send_command(device, inquiry) != 0 || inquiry.status != SCSI_GOOD ||
        scsi_send_command(device, ready) != 0 || ready.status >= 0x100) {
        return false;
    }
    scsi_unit& unit = device.units[size_t(lun)];
    unit.found = true;
    unit.type = reply[0] & 0x1F;
    unit.removable = reply[1] & 0x80;
    unit.vendor = text_at(reply + 8, 8);
    unit.product = text_at(reply + 16, 16);
    unit.revision = text_at(reply + 32, 4);
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, lun %d, vendor %s, product %s, %s media\n", lun,
               unit.vendor.c_str(), unit.product.c_str(), unit.removable ? "removable" : "fixed");
    return true;
}

int install_unit(const std::shared_ptr<scsi_device>& device, int lun) {
    const int type = device->units[size_t(lun)].type;
    if (type == 0) {
        return scsi_disk_install(device, lun);
    }
    // Loaded once, so that the pointer tested is also the one called, even if another is
    // registered meanwhile.
    const scsi_install install = install_disc_drive;
    return type == 5 && install ? install(device, lun) : int(sys::enodev);
}

struct status_row {
    int status;
    int error;
};
constexpr status_row errors[] = {
    {DRIVE_OK, 0},
    {DRIVE_GONE, sys::enxio},
    {DRIVE_BUSY, sys::eagain},
    {DRIVE_BAD_PARAMETER, sys::einval},
    {DRIVE_PROTECTED, sys::eacces},
    {DRIVE_BECOMING_READY, sys::eagain},
    {DRIVE_MEDIUM_REMOVED, sys::enomedium},
    {DRIVE_NEW_MEDIUM, sys::emediachanged},
    {-14, sys::enomedium},
    {DRIVE_NO_MEDIUM, sys::enomedium},
    {DRIVE_BAD_FORMAT, sys::ebadformat},
    {-20, sys::emediarequest},
    {DRIVE_DEFERRED, sys::eagain},
    {-23, sys::eagain},
    {DRIVE_MEDIUM_FULL, sys::eacces},
};

struct sense_row {
    uint8_t code;
    drive_status status;
};
// Only codes whose meaning needs no action and no qualifier. Code 0x30 is decided in
// scsi_sense_status, and codes missing here are left to the driver.
constexpr sense_row senses[] = {
    {0x02, DRIVE_FAULT},
    {0x17, DRIVE_OK},
    {0x18, DRIVE_OK},
    {0x20, DRIVE_BAD_COMMAND},
    {0x21, DRIVE_BAD_PARAMETER},
    {0x22, DRIVE_BAD_COMMAND},
    {0x24, DRIVE_BAD_PARAMETER},
    {0x25, DRIVE_SILENT},
    {0x26, DRIVE_BAD_PARAMETER},
    {0x31, DRIVE_BAD_FORMAT},
};

} // namespace

int lun_discover(const scsi_bus& bus, std::shared_ptr<scsi_device>& result) {
    // The upper limit keeps lun inside the 16 entries of units.
    if (!bus.transport || bus.max_lun < 0 || bus.max_lun > 15) {
        return sys::einval;
    }
    auto device = std::make_shared<scsi_device>();
    device->bus = bus;
    bool installed = false;
    for (int lun = 0; lun <= bus.max_lun; ++lun) {
        // One success is enough, but the loop goes on so that later units get their drivers too.
        // The result is assigned only after a success.
        installed |= identify_unit(*device, lun) && install_unit(device, lun) == 0;
    }
    if (!installed) {
        return sys::enodev;
    }
    result = device;
    return 0;
}

void scsi_detach(const std::shared_ptr<scsi_device>& device) {
    // Counts from 15 down to 0; the decrement sits in the test because size_t can't go below zero.
    // Units without a driver have neither a callback nor a name and are passed over.
    for (size_t lun = device->units.size(); lun-- > 0;) {
        scsi_unit& unit = device->units[lun];
        if (unit.gone) {
            unit.gone();
        }
        if (!unit.device.empty()) {
            fs_device_remove(unit.device.c_str());
        }
    }
}

int scsi_send_command(scsi_device& device, scsi_request& request) {
    if (request.lun < 0 || request.lun > device.bus.max_lun) {
        request.status = SCSI_BAD_REQUEST;
        return sys::enxio;
    }
    if (device.bus.subclass == 4 || device.bus.subclass == 5) {
        // The block is a zeroed array of 16 bytes, so a command of 6 or 10 bytes is simply
        // followed by zeros.
        request.length = 12;
    }
    std::lock_guard guard(device.lock);
    return device.bus.transport(request);
}

void scsi_disc_drives_set(scsi_install install) {
    install_disc_drive = install;
}

int map_device_error(int status) {
    const auto row = std::ranges::find(errors, status, &status_row::status);
    // A status without a row, such as DRIVE_SILENT, becomes EIO.
    return row == std::end(errors) ? int(sys::eio) : row->error;
}

bool drive_is_dead(int status) {
    return status == DRIVE_GONE || status == DRIVE_BUSY || status == DRIVE_SILENT || status == DRIVE_FAULT;
}

std::optional<drive_status> scsi_sense_status(uint8_t code, uint8_t qualifier) {
    if (code == 0x30) {
        return qualifier == 0 ? DRIVE_MEDIUM_ERROR : DRIVE_BAD_FORMAT;
    }
    const auto row = std::ranges::find(senses, code, &sense_row::code);
    return row == std::end(senses) ? std::nullopt : std::optional(row->status);
}

drive_status scsi_refusal(const char* tag, const std::string& drive, const scsi_request& refused,
                          const uint8_t* sense) {
    log_printf(LOG_DEBUG, "%s: Invalid request to %s, command code = 0x%X\n", tag, drive.c_str(),
               refused.block[0]);
    const uint8_t code = sense[12];
    // Bit 7 of byte 15 says that bytes 16 and 17 point at the offending byte, and bit 6 that it
    // lies in the command block. With 0xC0, 0, 4 the log says "Command byte 4" and the result is
    // DRIVE_BAD_COMMAND. Without the pointer the sense code decides. The sense buffer must hold at
    // least 18 bytes.
    const bool tells_byte = sense[15] & 0x80;
    const bool in_parameters = tells_byte ? !(sense[15] & 0x40) : code == 0x24 || code == 0x26;
    const char* const part = in_parameters ? "Parameter" : "Command";
    if (tells_byte) {
        log_printf(LOG_DEBUG, "%s: %s byte %d is invalid\n", tag, part, load_be<uint16_t>(sense + 16));
    } else if (code == 0x27) {
        log_printf(LOG_DEBUG, "%s: Write protected\n", tag);
    } else {
        log_printf(LOG_DEBUG, "%s: %s block is invalid\n", tag, part);
    }
    return in_parameters ? DRIVE_BAD_PARAMETER : DRIVE_BAD_COMMAND;
}
