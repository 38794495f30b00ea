#include "drives/diskmonitor.h"

#include "disks/device.h"
#include "disks/quirks.h"
#include "drives/formatdrive.h"
#include "fs/mounts.h"
#include "os/thread.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

notice<> drives_changed("drives changed");

namespace {

struct request {
    std::string device;
    bool mount;
};

std::mutex lock;
std::condition_variable changed;
std::deque<request> requests;
bool working = false;
std::atomic<usb_path_chooser> choose_usb_path = nullptr;

// Runs while the device table tells its monitors, so it only queues.
void device_changed(const fs_device_info& device, bool present) {
    uint32_t bus = device.type & DEVICE_BUS_MASK;
    if (device.parent.empty() && bus != DEVICE_BUS_RAM && bus != DEVICE_BUS_FLASH) {
        usb_mon_post_event(device.name, present);
    }
}

void mount_disk(const std::string& device) {
    std::string path = drive_path(device);
    if (const usb_path_chooser choose = choose_usb_path; choose && device.starts_with("DU")) {
        path = choose(device, path);
    }
    if (!path.empty() && mount_device(device, path) == 0) {
        device_quirks_load(path);
    }
}

void mount_anew(const std::string& volume) {
    if (std::string disk; fs_get_phys_devname(volume.c_str(), disk) == 0) {
        usb_mon_post_event(disk, false);
        usb_mon_post_event(disk, true);
    }
}

void monitor_disks() {
    std::unique_lock guard(lock);
    for (;;) {
        changed.wait(guard, [] { return !requests.empty(); });
        request next = std::move(requests.front());
        requests.pop_front();
        working = true;
        guard.unlock();
        if (next.mount) {
            mount_disk(next.device);
        } else {
            unmount_device(next.device);
        }
        drives_changed.tell();
        guard.lock();
        working = false;
        changed.notify_all();
    }
}

} // namespace

void disk_monitor_start() {
    zqthread_create("DISK_MON", monitor_disks);
    fs_device_monitor(device_changed, DEVICE_ANY_DISK, true);
    volume_mended.listen(mount_anew);
}

bool disk_monitor_wait(int ms) {
    std::unique_lock guard(lock);
    return changed.wait_for(guard, std::chrono::milliseconds(ms),
                            [] { return requests.empty() && !working; });
}

void usb_mon_post_event(const std::string& device, bool mount) {
    std::lock_guard guard(lock);
    requests.push_back({device, mount});
    changed.notify_all();
}

void usb_path_hook_set(usb_path_chooser choose) {
    choose_usb_path = choose;
}
