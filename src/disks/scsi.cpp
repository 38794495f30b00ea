#include "disks/scsi.h"

#include "base/errors.h"
#include "board/chips/scsicodes.h"
#include "disks/device.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <string_view>

namespace {

std::atomic<scsi_install> install_disc_drive = nullptr;

std::string text_at(const uint8_t* bytes, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(bytes), size);
    const size_t end = text.find_last_not_of(std::string_view(" \0", 2));
    return std::string(text.substr(0, end == text.npos ? 0 : end + 1));
}

bool identify_unit(scsi_device& device, int lun) {
    uint8_t reply[36] = {};
    scsi_request inquiry = {
        .block = {SCSI_INQUIRY, 0, 0, 0, sizeof reply}, .count = sizeof reply, .lun = lun, .buffer = reply};
    scsi_request ready = {.block = {SCSI_TEST_UNIT_READY}, .lun = lun};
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
    const scsi_install install = install_disc_drive;
    return type == 5 && install ? install(device, lun) : int(sys::enodev);
}

struct status_row {
    int status;
    int error;
};
constexpr status_row disk_statuses[] = {
    {0, 0},
    {-1, sys::enxio},
    {-2, sys::eagain},
    {-6, sys::einval},
    {-9, sys::eacces},
    {-11, sys::eagain},
    {-12, sys::enomedium},
    {-13, sys::emediachanged},
    {-14, sys::enomedium},
    {-15, sys::enomedium},
    {-17, sys::ebadformat},
    {-20, sys::emediarequest},
    {-21, sys::eagain},
    {-23, sys::eagain},
    {-24, sys::eacces},
};

} // namespace

int lun_discover(const scsi_bus& bus, std::shared_ptr<scsi_device>& result) {
    if (!bus.transport || bus.max_lun < 0 || bus.max_lun > 15) {
        return sys::einval;
    }
    auto device = std::make_shared<scsi_device>();
    device->bus = bus;
    bool installed = false;
    for (int lun = 0; lun <= bus.max_lun; ++lun) {
        installed |= identify_unit(*device, lun) && install_unit(device, lun) == 0;
    }
    if (!installed) {
        return sys::enodev;
    }
    result = device;
    return 0;
}

void scsi_detach(const std::shared_ptr<scsi_device>& device) {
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
        request.length = 12;
    }
    std::lock_guard guard(device.lock);
    return device.bus.transport(request);
}

void scsi_disc_drives_set(scsi_install install) {
    install_disc_drive = install;
}

int map_device_error(int status) {
    auto row = std::find_if(std::begin(disk_statuses), std::end(disk_statuses),
                            [&](const status_row& known) { return known.status == status; });
    return row == std::end(disk_statuses) ? int(sys::eio) : row->error;
}
