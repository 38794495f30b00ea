/*
 * Turns the partition table of a disk into lettered devices, each limited by a window to its
 * partition. load_partitions reads the table, then goes through all the letters, giving a window
 * to those with a usable partition and taking it from the rest. unload_partitions takes the
 * windows away but leaves the devices in place. It and drop_window call each other, because a
 * partition can hold a table of its own.
 */
#include "disks/partition.h"

#include "base/errors.h"
#include "disks/partition_table.h"
#include "os/log.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t MAX_NAME = 30; // leaves room for the letter

// The checks run from name to medium, and the first that fails decides the error. Unloading leaves
// out the alive check, so windows can also be dropped on a disk that no longer answers.
int open_disk(const char* caller, const std::string& name, open_device& device, bool check_alive) {
    if (name.empty()) {
        log_printf(LOG_DEBUG, "PART_MGR: %s, EINVAL\n", caller);
        return sys::einval;
    }
    if (name.size() > MAX_NAME) {
        log_printf(LOG_DEBUG, "PART_MGR: %s, ENAMETOOLONG\n", caller);
        return sys::enametoolong;
    }
    if (int error = device.open(name))
        return error;
    if (!device_is_disk(device.type())) {
        log_printf(LOG_DEBUG, "PART_MGR: %s, ENOTBLK, devtype = 0x%X\n", caller, device.type());
        return sys::enotblk;
    }
    if (check_alive && device.ioctl(IOC_CHECK_ALIVE) < 0) {
        log_printf(LOG_DEBUG, "PART_MGR: %s, check alive fail\n", caller);
        return sys::eio;
    }
    return 0;
}

// Two partitions on the same blocks would destroy each other.
bool has_overlap(const partition_info& info) {
    std::vector<std::pair<int64_t, int64_t>> spans;
    for (const partition_entry& entry : info.entries)
        if (entry.size > 0)
            spans.emplace_back(entry.start, entry.start + entry.size);
    // Once sorted by start, comparing neighbours is enough. Spans 0 to 100 and 100 to 200 only
    // touch and pass; 0 to 100 and 99 to 150 overlap.
    std::sort(spans.begin(), spans.end());
    return std::adjacent_find(spans.begin(), spans.end(),
                              [](auto& a, auto& b) { return b.first < a.second; }) != spans.end();
}

int read_table(open_device& device, partition_info& info) {
    info = {};
    // The GUID table is tried first, since its protective record would otherwise be read as a
    // master boot record. If neither loads, the caller gets the legacy loader's error.
    int error = load_gpt_partitions(device, info);
    if (error) {
        info = {};
        error = load_legacy_partitions(device, info);
    }
    return !error && has_overlap(info) ? int(sys::ebadformat) : error;
}

std::string partition_name(const std::string& disk, int index) {
    return disk + char('A' + index);
}

int drop_window(const std::string& name) {
    open_device device;
    // A device that doesn't exist has no window to lose, which counts as success.
    if (int error = device.open(name))
        return error == sys::enodev ? 0 : error;
    device_window none;
    int64_t result = device.ioctl(IOC_SET_WINDOW, &none);
    device.close();
    // DH0A may have been loaded as a disk itself and have DH0AA. The descent ends at names without
    // a device or at the length limit.
    int error = name.size() < MAX_NAME ? unload_partitions(name) : 0;
    return result < 0 ? int(-result) : error;
}

int configure_partition(const std::string& disk, partition_entry& entry) {
    // An extended partition, the protective entry of a GUID table, and 255, which the GUID loader
    // gives to types it doesn't know.
    constexpr int no_device_types[] = {0x0F, 0xEE, 0xFF};
    // Taken out of the entry at once, so that entry.device stays empty unless the device could be
    // opened.
    std::string name = std::exchange(entry.device, "");
    if (entry.size == 0 ||
        std::count(std::begin(no_device_types), std::end(no_device_types), entry.type) != 0)
        return drop_window(name);
    open_device device;
    int error = device.open(name);
    // The first time, the disk's own device is duplicated under the partition's name; later loads
    // reuse it and only move the window.
    if (error == sys::enodev) {
        error = fs_device_duplicate(name.c_str(), disk.c_str());
        if (!error)
            error = device.open(name);
    }
    if (error)
        return error;
    entry.device = name;
    // Counted from the start of the physical disk, which differs from entry.start when the table
    // itself lies inside a partition.
    device_window window{entry.absolute_start, entry.size};
    int64_t result = device.ioctl(IOC_SET_WINDOW, &window);
    return result < 0 ? int(-result) : 0;
}

int configure_virtual_devices(const std::string& disk, partition_info& info) {
    log_printf(LOG_DEBUG, "PART_MGR: configure_virtual_devices, devname = %s\n", disk.c_str());
    int result = 0;
    for (int i = 0; i < MAX_PARTITIONS; ++i) { // all: the table before may have had more
        partition_entry& entry = info.entries[size_t(i)];
        entry.device = partition_name(disk, i);
        int error = configure_partition(disk, entry);
        // Keeps the first error, yet the remaining letters are still configured.
        result = result ? result : error;
    }
    return result;
}

} // namespace

// Makes no devices, but may write to the disk: the GUID loader mends a damaged copy of the table.
int read_partitions(const std::string& name, partition_info& info) {
    log_printf(LOG_DEBUG, "PART_MGR: Reading partition table for device %s\n", name.c_str());
    open_device device;
    int error = open_disk("read_partitions", name, device, true);
    return error ? error : read_table(device, info);
}

// Leaves the lettered devices as they are; load_partitions brings them in line with the new table.
int make_partitions(const std::string& name, partition_info& info) {
    open_device device;
    int error = open_disk("make_partitions", name, device, true);
    if (!error)
        error = info.kind == PARTITIONS_MBR   ? make_legacy_partitions(device, info)
                : info.kind == PARTITIONS_GPT ? make_gpt_partitions(device, info)
                                              : int(sys::einval);
    log_printf(LOG_DEBUG, "PART_MGR: make_partitions, status = %d\n", error);
    return error;
}

int load_partitions(const std::string& name, partition_info& info) {
    log_printf(LOG_DEBUG, "PART_MGR: Loading partition table for device %s\n", name.c_str());
    open_device device;
    if (int error = open_disk("load_partitions", name, device, true))
        return error;
    if (int error = read_table(device, info)) {
        // The old windows no longer rest on a readable table. The caller gets the read error,
        // whatever comes of the unloading.
        unload_partitions(name);
        return error;
    }
    return configure_virtual_devices(name, info);
}

int unload_partitions(const std::string& name) {
    open_device device;
    if (int error = open_disk("unload_partitions", name, device, false))
        return error;
    int result = 0;
    for (int i = 0; i < MAX_PARTITIONS; ++i) {
        int error = drop_window(partition_name(name, i));
        result = result ? result : error;
    }
    return result;
}
