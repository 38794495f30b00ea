#include "drives/diskmonitor.h"

#include "disks/device.h"
#include "disks/quirks.h"
#include "drives/formatdrive.h"
#include "os/os.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

namespace {

struct request {
    std::string device;
    bool mount;
};

std::mutex lock;
std::condition_variable changed;
std::deque<request> requests;
bool working = false;
usb_mount_hooks usb_hooks;
std::vector<void (*)()> change_hooks;

// Runs while the device table tells its monitors, so it only queues.
void device_changed(const fs_device_info& device, bool present) {
    uint32_t bus = device.type & DEVICE_BUS_MASK;
    if (device.parent.empty() && bus != DEVICE_BUS_RAM && bus != DEVICE_BUS_FLASH) {
        usb_mon_post_event(device.name, present);
    }
}

bool is_usb(const std::string& device) {
    return device.starts_with("DU");
}

std::string usb_path(const std::string& device, const usb_mount_hooks& hooks) {
    std::string usual = drive_path(device);
    partition_info info;
    if (hooks.partitions && read_partitions(device, info) == 0) {
        hooks.partitions(device, info);
    }
    return hooks.choose_path ? hooks.choose_path(device, usual) : usual;
}

void mount_disk(const std::string& device, const usb_mount_hooks& hooks) {
    std::string path = is_usb(device) ? usb_path(device, hooks) : drive_path(device);
    if (path.empty() || mount_device(device, path) != 0) {
        return;
    }
    device_quirks_load(path);
    if (is_usb(device) && hooks.mounted) {
        hooks.mounted(device, path);
    }
}

void unmount_disk(const std::string& device, const usb_mount_hooks& hooks) {
    unmount_device(device);
    if (is_usb(device) && hooks.unmounted) {
        hooks.unmounted(device);
    }
}

void monitor_disks(uintptr_t, uintptr_t) {
    std::unique_lock guard(lock);
    for (;;) {
        changed.wait(guard, [] { return !requests.empty(); });
        request next = std::move(requests.front());
        requests.pop_front();
        working = true;
        usb_mount_hooks hooks = usb_hooks;
        auto told = change_hooks;
        guard.unlock();
        next.mount ? mount_disk(next.device, hooks) : unmount_disk(next.device, hooks);
        for (auto hook : told) {
            hook();
        }
        guard.lock();
        working = false;
        changed.notify_all();
    }
}

} // namespace

void disk_monitor_start() {
    static OS_THREAD thread;
    OS_THREAD_CREATE(&thread, "DISK_MON", monitor_disks, 0, 0, 65536, 10);
    fs_device_monitor(device_changed, DEVICE_ANY_DISK, true);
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

void usb_mount_hooks_set(const usb_mount_hooks& hooks) {
    std::lock_guard guard(lock);
    usb_hooks = hooks;
}

void drives_changed_hook_add(void (*hook)()) {
    std::lock_guard guard(lock);
    change_hooks.push_back(hook);
}
