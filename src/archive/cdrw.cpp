#include "archive/cdrw.h"

#include "archive/disccommands.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/path.h"
#include "os/log.h"

#include <iterator>

namespace {

constexpr const char* TEXTS[] = {
    "no error",
    "drive busy",
    "hardware or parity error",
    "attention required",
    "drive fault",
    "invalid parameter",
    "non-specific error",
    "invalid command sent to drive",
    "disk write protected",
    "invalid command code",
    "disk spin up (drive becoming ready)",
    "disk unloading",
    "disk now loaded",
    "no disk loaded",
    "medium fault",
    "bad or incompatible disk format",
    "disk read error",
    "disk write error",
    "media change request",
    "end-of-medium encountered",
    "error deferred from previous command",
    "unknown error",
};

int result_of(int64_t result) {
    return result >= 0 ? 0 : result == -sys::einval ? -7 : result == -sys::enxio ? -4 : -2;
}

} // namespace

open_device cdrw_open(const std::string& name) {
    open_device drive;
    if (drive.open(path_bare_name(name)) != 0 || (drive.type() & 0xFF00) != DEVICE_CLASS_DISC) {
        drive.close();
    }
    return drive;
}

int cdrw_check_media(const open_device& drive, disc_media& media) {
    media = {};
    media_information found;
    if (!drive) {
        return -5;
    }
    if (drive.ioctl(IOC_GET_MEDIAINFO, &found) < 0) {
        return -6;
    }
    media.is_present = found.flags & MEDIA_LOADED;
    media.is_open = media.is_present && !(found.flags & DISC_CLOSED);
    media.is_blank = found.flags & DISC_IS_BLANK;
    media.is_erasable = found.flags & DISC_ERASABLE;
    media.is_dvd = found.loaded == DISC_DVD;
    media.blocks = uint32_t(found.capacity / DISC_BLOCK);
    media.change = found.changes;
    return 0;
}

int cdrw_blank(const open_device& drive) {
    uint8_t whole = 0;
    return drive ? result_of(drive.ioctl(DISC_ERASE, &whole)) : -5;
}

int cdrw_lock_media(const open_device& drive, bool on) {
    return drive ? result_of(drive.ioctl(on ? DISC_LOCK : DISC_UNLOCK)) : -5;
}

int cdrw_eject(const open_device& drive) {
    return drive ? result_of(drive.ioctl(DISC_EJECT)) : -5;
}

const char* cdrw_status_text(int code) {
    const size_t row = code > 0 ? std::size(TEXTS) : size_t(-int64_t(code));
    return TEXTS[std::min(row, std::size(TEXTS) - 1)];
}

int cdrw_media_present(const std::string& name) {
    const open_device drive = cdrw_open(name);
    disc_media media;
    if (const int status = cdrw_check_media(drive, media)) {
        log_printf(LOG_DEBUG, "CDRW: cdrw_check_media error (%d, %s)\n", status, cdrw_status_text(status));
        return 0;
    }
    if (media.is_present && media.is_blank) {
        log_printf(LOG_DEBUG, "CDRW: CD in drive is blank (%d)\n", media.is_blank);
    }
    return media.is_present && !media.is_blank;
}

int iso_mount(const std::string& drive) {
    log_printf(LOG_DEBUG, "ISO_COMPAT: iso_mount %s\n", drive.c_str());
    const std::string device = path_bare_name(drive);
    const int result = sys::mount(device.c_str(), ("/" + device).c_str(), "iso9660");
    return result == 0 ? 0 : sys::error() == sys::eexist ? 1 : -1;
}

int iso_umount(const std::string& drive) {
    log_printf(LOG_DEBUG, "ISO_COMPAT: iso_umount %s\n", drive.c_str());
    return sys::umount(("/" + path_bare_name(drive)).c_str()) == 0 ? 0 : -1;
}
