#include "disks/usbdisks.h"

#include "base/errors.h"
#include "board/chips/scsitarget.h"
#include "disks/device.h"
#include "disks/scsi.h"

#include <cstdlib>
#include <map>
#include <mutex>

namespace {

std::mutex lock;
std::map<disk_image*, std::shared_ptr<scsi_device>> attached;

int carry(scsi_target& target, scsi_request& request) {
    if (request.count != 0 && !request.buffer) {
        return sys::einval;
    }
    size_t moved = 0;
    std::span data(static_cast<uint8_t*>(request.buffer), size_t(std::abs(request.count)));
    const auto result = target.command({request.block.data(), size_t(request.length)}, data, moved);
    request.actual = int32_t(moved);
    if (result == scsi_target::gone) {
        request.status = SCSI_TRANSPORT_ERROR;
        return sys::enxio;
    }
    request.status = uint32_t(result);
    return 0;
}

} // namespace

int usb_disk_attach(const std::shared_ptr<disk_image>& disk) {
    auto target = std::make_shared<scsi_target>(disk);
    scsi_bus bus;
    bus.type = DEVICE_BUS_USB;
    bus.subclass = 6;
    bus.transport = [target](scsi_request& request) { return carry(*target, request); };
    std::shared_ptr<scsi_device> device;
    if (int error = lun_discover(bus, device)) {
        return error;
    }
    std::lock_guard guard(lock);
    attached[disk.get()] = device;
    return 0;
}

void usb_disk_detach(const std::shared_ptr<disk_image>& disk) {
    std::shared_ptr<scsi_device> device;
    {
        std::lock_guard guard(lock);
        auto found = attached.find(disk.get());
        if (found == attached.end()) {
            return;
        }
        device = std::move(found->second);
        attached.erase(found);
    }
    scsi_detach(device);
}
