#include "store/diskcgi.h"

#include "base/errors.h"
#include "base/format.h"
#include "base/text.h"
#include "disks/device.h"
#include "disks/drivemgr.h"
#include "drives/diskmonitor.h"
#include "drives/formatdrive.h"
#include "hub/cgi.h"
#include "store/realmsetup.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <vector>

namespace {

constexpr int PATIENCE = 60'000; // ms, for a disk to be mounted

constexpr web_argument asked[] = {{"action", "list"}, {"disk"}};

std::mutex lock;
std::set<std::string> in_preparation;

// Lasts while a disk is formatted, which only the first who wants it does.
class preparation {
  public:
    explicit preparation(const std::string& disk) : disk(disk) {
        std::lock_guard guard(lock);
        is_first = in_preparation.insert(disk).second;
    }
    ~preparation() {
        std::lock_guard guard(lock);
        if (is_first) {
            in_preparation.erase(disk);
        }
    }
    preparation(const preparation&) = delete;
    preparation& operator=(const preparation&) = delete;

    bool is_first = false;

  private:
    const std::string disk;
};

bool is_in_preparation(const std::string& disk) {
    std::lock_guard guard(lock);
    return in_preparation.contains(disk);
}

// The card has the unit's own files: whoever lost them needs more than a blank one.
std::vector<fs_device_info> find_disks() {
    std::vector<fs_device_info> disks = fs_device_list(DEVICE_ANY_DISK, true);
    std::erase_if(disks, [](const fs_device_info& disk) {
        const uint32_t bus = disk.type & DEVICE_BUS_MASK;
        return bus == DEVICE_BUS_RAM || bus == DEVICE_BUS_FLASH || bus == DEVICE_BUS_CARD;
    });
    return disks;
}

// What all known tables and file systems begin with lies in front.
const char* content_of(const open_device& disk) {
    std::vector<char> front(128 << 10);
    const int64_t size = disk.read(0, front.data(), front.size());
    return size <= 0                                                           ? "unreadable"
           : std::ranges::all_of(front, [](char value) { return value == 0; }) ? "blank"
                                                                               : "foreign";
}

const char* state_of(const std::string& name, const open_device& disk) {
    const bool all_seen = disk_monitor_wait(0); // before the disk is looked for: it may be mounted meanwhile
    return is_in_preparation(name)   ? "preparing"
           : is_device_mounted(name) ? "used"
           : !all_seen               ? "checking"
                                     : content_of(disk);
}

std::string list_disks() {
    std::string text;
    for (const fs_device_info& device : find_disks()) {
        open_device disk;
        media_information media;
        if (disk.open(device.name) != 0 || disk.ioctl(IOC_GET_MEDIAINFO, &media) < 0 ||
            !(media.flags & MEDIA_LOADED)) {
            continue;
        }
        const drive_health health = drive_mgr_health(device.name);
        text += strprintf("%s, %s, %lld, %s, %u, %d, %d\n", device.name.c_str(),
                          drive_path(device.name).c_str(), static_cast<long long>(media.capacity >> 20),
                          state_of(device.name, disk), health.state, health.percent, health.temperature);
    }
    return text;
}

bool is_there(const std::string& name) {
    return std::ranges::any_of(find_disks(), [&](const auto& disk) { return disk.name == name; });
}

// Why the disk can't be used afterwards, as a sentence; empty when it can.
std::string format_and_wait(const std::string& name) {
    const int error = format_medium(name);
    if (error == 0) {
        fs_give_up_drive(drive_path(name)); // it, or the disk before it, may have held recordings
        usb_mon_post_event(name, true);
        disk_monitor_wait(PATIENCE);
    }
    if (error == 0 && is_device_mounted(name)) {
        return "";
    }
    if (!is_there(name)) {
        return "The disk was pulled out before it was ready.";
    }
    return error ? strprintf("The disk could not be prepared: %s.", sys::error_text(error))
                 : "The disk was formatted, but the unit can't use it.";
}

std::string prepare_disk(const std::string& name) {
    if (!is_there(name)) {
        return "The disk is no longer there.";
    }
    const preparation alone(name);
    if (!alone.is_first) {
        return "The disk is being prepared already.";
    }
    if (!disk_monitor_wait(PATIENCE)) {
        return "The unit is still looking at its disks: try again in a moment.";
    }
    if (is_device_mounted(name)) {
        return "The disk is in use. Nothing on it was changed.";
    }
    const std::string trouble = format_and_wait(name);
    errlog_printf("Disk %s: %s", drive_path(name).c_str(),
                  trouble.empty() ? "formatted, what was on it is gone" : trouble.c_str());
    return trouble;
}

int disks(web_answer& to, const web_query<asked>& ask) {
    if (ask["action"] != "prepare") {
        return to.text(list_disks());
    }
    const std::string trouble = prepare_disk(str_copy_upper(ask["disk"]));
    return trouble.empty() ? to.text("1") : to.text(trouble, 503);
}

} // namespace

void disk_cgi_init() {
    web_cgi_register("disks.cgi", disks);
}
