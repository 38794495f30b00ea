#pragma once

// USB storage: each plugged disk becomes a SCSI transport of the device manager.

#include "board/disk.h"

int usb_disk_attach(const std::shared_ptr<disk_image>& disk);
void usb_disk_detach(const std::shared_ptr<disk_image>& disk);
