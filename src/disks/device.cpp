#include "disks/device.h"

#include "base/errors.h"
#include "base/text.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <map>
#include <mutex>

namespace {

constexpr size_t MAX_DEVICES = 256;
constexpr size_t MAX_NAME = 31;

struct monitor {
    fs_device_callback callback;
    uint32_t type_mask;
};

} // namespace

struct device_entry {
    std::string name;
    uint32_t type = 0;
    uint16_t unit = 0;
    std::shared_ptr<device_driver> driver;
    std::shared_ptr<device_entry> parent;
    std::atomic<bool> removed = false;

    std::mutex opening; // held while the driver opens or closes
    int open_count = 0;

    std::mutex window_lock;
    device_window window = {0, -1}; // a size below 0: to the end of the disk

    device_window current_window() {
        std::lock_guard guard(window_lock);
        return window;
    }
    fs_device_info info() {
        std::lock_guard guard(opening);
        return {name, parent ? parent->name : "", type, unit, open_count};
    }
};

namespace {

std::mutex table_lock;
std::map<std::string, std::shared_ptr<device_entry>, less_without_case> table;

std::recursive_mutex monitors_lock; // held while they are called
std::vector<monitor> monitors;

std::shared_ptr<device_entry> find_device(std::string_view name) {
    std::lock_guard guard(table_lock);
    auto found = table.find(name);
    return found == table.end() ? nullptr : found->second;
}

bool type_matches(uint32_t type, uint32_t mask) {
    for (uint32_t field : {0xF0000000u, 0x0FF00000u, 0x000F0000u, 0x0000FF00u, 0x000000FFu}) {
        if ((mask & field) != 0 && (mask & field) != (type & field)) {
            return false;
        }
    }
    return true;
}

void tell_monitors(const fs_device_info& device, bool present) {
    std::lock_guard guard(monitors_lock);
    for (size_t i = monitors.size(); i-- > 0;) {
        if (type_matches(device.type, monitors[i].type_mask)) {
            monitors[i].callback(device, present);
        }
    }
}

int add_entry(std::shared_ptr<device_entry> entry) {
    {
        std::lock_guard guard(table_lock);
        if (table.size() >= MAX_DEVICES) {
            log_printf(LOG_DEBUG, "FS_FSDEV: fs_device_install, alloc dte fail, %s\n", entry->name.c_str());
            return sys::enfile;
        }
        if (!table.emplace(entry->name, entry).second) {
            return sys::eexist;
        }
    }
    tell_monitors(entry->info(), true);
    return 0;
}

int open_entry(device_entry& entry) {
    if (entry.removed) {
        return sys::enodev;
    }
    std::lock_guard guard(entry.opening);
    if (entry.open_count == 0) {
        if (int error = entry.parent ? open_entry(*entry.parent) : entry.driver->open()) {
            return error;
        }
    }
    ++entry.open_count;
    return 0;
}

int close_entry(device_entry& entry) {
    std::lock_guard guard(entry.opening);
    if (--entry.open_count > 0) {
        return 0;
    }
    return entry.parent ? close_entry(*entry.parent) : entry.driver->close();
}

int check_usable(const device_entry* entry) {
    return !entry ? int(sys::enxio) : entry->removed ? int(sys::eacces) : 0;
}

// Cuts a transfer to the window and turns its position into the disk's.
int place_transfer(device_entry* entry, int64_t& position, size_t& size) {
    if (int error = check_usable(entry)) {
        return error;
    }
    if ((entry->type & 0xFF00) == DEVICE_CLASS_DISC) {
        return 0; // the pre-gap of a disc lies before its first block
    }
    if (position < 0) {
        return sys::einval;
    }
    if (!device_is_disk(entry->type)) {
        return 0;
    }
    device_window window = entry->current_window();
    if (window.size >= 0) {
        size = size_t(std::min<uint64_t>(size, uint64_t(std::max<int64_t>(0, window.size - position))));
    }
    position += window.start;
    return 0;
}

int64_t media_information_of(device_entry& entry, media_information& media) {
    int64_t result = entry.driver->ioctl(IOC_GET_MEDIAINFO, &media);
    media.loaded = (media.flags & MEDIA_LOADED) != 0;
    device_window window = entry.current_window();
    if (result >= 0 && window.size >= 0) {
        media.capacity = std::min(window.size, std::max<int64_t>(0, media.capacity - window.start));
    }
    return result;
}

int64_t get_window(device_entry& entry, device_window& window) {
    media_information media;
    if (int64_t result = media_information_of(entry, media); result < 0) {
        return result;
    }
    window = {entry.current_window().start, media.capacity};
    return 0;
}

int64_t set_window(device_entry& entry, device_window window) {
    if (!entry.parent) {
        return -sys::eacces;
    }
    if (window.start != 0 || window.size > 0) {
        media_information media;
        if (int64_t result = entry.driver->ioctl(IOC_GET_MEDIAINFO, &media); result < 0) {
            return result;
        }
        if (window.start < 0 || window.start >= media.capacity || window.size <= 0 ||
            window.size > media.capacity - window.start) {
            return -sys::einval;
        }
    }
    std::lock_guard guard(entry.window_lock);
    entry.window = window;
    return 0;
}

void derive_geometry(uint64_t blocks, disk_geometry& geometry) {
    struct row {
        uint64_t below;
        uint32_t sectors_per_track;
        uint32_t heads;
    };
    static constexpr row rows[] = {
        {512, 2, 1},         {2048, 4, 2},        {8096, 16, 2},        {1'032'192, 63, 16},
        {2'064'384, 63, 32}, {4'128'768, 63, 64}, {8'257'536, 63, 128}, {UINT64_MAX, 63, 255},
    };
    const row* match = rows;
    while (blocks >= match->below) {
        ++match;
    }
    geometry.sectors = int64_t(blocks);
    geometry.heads = match->heads;
    geometry.sectors_per_track = match->sectors_per_track;
    geometry.cylinders =
        uint32_t(std::min<uint64_t>(1024, blocks / (match->heads * match->sectors_per_track)));
}

} // namespace

int64_t device_driver::ioctl(uint32_t, void*) {
    return -sys::enotsup;
}

int fs_device_install(const char* name, uint32_t type, uint16_t unit, std::shared_ptr<device_driver> driver) {
    if (!name || !*name || std::string_view(name).size() > MAX_NAME || !driver) {
        return sys::einval;
    }
    auto entry = std::make_shared<device_entry>();
    entry->name = name;
    entry->type = type;
    entry->unit = unit;
    entry->driver = std::move(driver);
    return add_entry(std::move(entry));
}

int fs_device_duplicate(const char* new_name, const char* existing) {
    if (!new_name || !*new_name || std::string_view(new_name).size() > MAX_NAME || !existing) {
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_device_duplicate, EINVAL\n");
        return sys::einval;
    }
    auto parent = find_device(existing);
    if (!parent) {
        return sys::enodev;
    }
    auto entry = std::make_shared<device_entry>();
    entry->name = new_name;
    entry->type = parent->type;
    entry->unit = parent->unit;
    entry->driver = parent->driver;
    entry->window = parent->current_window();
    entry->parent = std::move(parent);
    return add_entry(std::move(entry));
}

int fs_device_remove(const char* name) {
    std::vector<std::shared_ptr<device_entry>> gone;
    {
        std::lock_guard guard(table_lock);
        auto found = table.find(std::string_view(name ? name : ""));
        if (found == table.end()) {
            return sys::enodev;
        }
        gone.push_back(found->second);
        for (size_t i = 0; i < gone.size(); ++i) {
            for (auto& [_, entry] : table) {
                if (entry->parent == gone[i]) {
                    gone.push_back(entry);
                }
            }
        }
        for (auto& entry : gone) {
            entry->removed = true;
            table.erase(entry->name);
        }
    }
    for (size_t i = gone.size(); i-- > 0;) { // partitions before their disk
        tell_monitors(gone[i]->info(), false);
    }
    return 0;
}

open_device& open_device::operator=(open_device&& other) noexcept {
    if (this != &other) {
        close();
        entry = std::move(other.entry);
    }
    return *this;
}

int open_device::open(std::string_view name) {
    close();
    auto found = find_device(name);
    if (!found) {
        return sys::enodev;
    }
    if (int error = open_entry(*found)) {
        return error;
    }
    entry = std::move(found);
    return 0;
}

int open_device::close() {
    if (!entry) {
        return 0;
    }
    auto closing = std::move(entry);
    entry = nullptr;
    return close_entry(*closing);
}

const char* open_device::name() const {
    return entry ? entry->name.c_str() : "";
}

uint32_t open_device::type() const {
    return entry ? entry->type : 0;
}

int64_t open_device::read(int64_t position, void* buffer, size_t size, int timeout_ms) const {
    if (int error = place_transfer(entry.get(), position, size); error || size == 0) {
        return -error;
    }
    return entry->driver->read(position, buffer, size, timeout_ms);
}

int64_t open_device::write(int64_t position, const void* data, size_t size, int timeout_ms) const {
    if (int error = place_transfer(entry.get(), position, size); error || size == 0) {
        return -error;
    }
    return entry->driver->write(position, data, size, timeout_ms);
}

int64_t open_device::ioctl(uint32_t command, void* argument) const {
    if (int error = check_usable(entry.get())) {
        return -error;
    }
    bool takes_argument = (command & 0x20000000) == 0;
    if (takes_argument && !argument) {
        return -sys::einval;
    }
    if (!device_is_disk(entry->type)) {
        return entry->driver->ioctl(command, argument);
    }
    switch (command) {
    case IOC_GET_MEDIAINFO:
        return media_information_of(*entry, *static_cast<media_information*>(argument));
    case IOC_GET_WINDOW:
        return get_window(*entry, *static_cast<device_window*>(argument));
    case IOC_SET_WINDOW:
        return set_window(*entry, *static_cast<device_window*>(argument));
    case IOC_SET_RAM_PAGES:
        if (entry->parent) {
            return -sys::eacces;
        }
        break;
    }
    return entry->driver->ioctl(command, argument);
}

int fs_disk_geometry(const open_device& device, disk_geometry& geometry) {
    if (!device_is_disk(device.type())) {
        return sys::enotblk;
    }
    if (device.ioctl(IOC_GET_GEOMETRY, &geometry) >= 0 && geometry.sectors > 0) {
        return 0;
    }
    media_information media;
    if (int64_t result = device.ioctl(IOC_GET_MEDIAINFO, &media); result < 0) {
        return int(-result);
    }
    derive_geometry(uint64_t(media.capacity) / std::max(media.block_size, 1u), geometry);
    geometry.media = media.flags & MEDIA_REMOVABLE ? 0xF0 : 0xF8;
    return 0;
}

int fs_get_phys_devname(const char* name, std::string& physical) {
    if (!name || !*name) {
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_get_phys_devname, EINVAL\n");
        return sys::einval;
    }
    auto entry = find_device(name);
    if (!entry) {
        log_printf(LOG_DEBUG, "FS_FSDEV: fs_get_phys_devname, ENODEV\n");
        return sys::enodev;
    }
    while (entry->parent) {
        entry = entry->parent;
    }
    physical = entry->name;
    return 0;
}

std::vector<fs_device_info> fs_device_list(uint32_t type_mask, bool physical_only) {
    std::vector<std::shared_ptr<device_entry>> matches;
    {
        std::lock_guard guard(table_lock);
        for (auto& [_, entry] : table) {
            if (type_matches(entry->type, type_mask) && !(physical_only && entry->parent)) {
                matches.push_back(entry);
            }
        }
    }
    std::vector<fs_device_info> list;
    for (auto& entry : matches) {
        list.push_back(entry->info());
    }
    return list;
}

int fs_device_monitor(fs_device_callback callback, uint32_t type_mask, bool add) {
    std::lock_guard guard(monitors_lock);
    if (add) {
        monitors.push_back({callback, type_mask});
        for (auto& device : fs_device_list(type_mask, false)) {
            callback(device, true);
        }
        return 0;
    }
    auto same = [&](const monitor& m) { return m.callback == callback && m.type_mask == type_mask; };
    auto found = std::find_if(monitors.rbegin(), monitors.rend(), same);
    if (found == monitors.rend()) {
        return sys::enoent;
    }
    monitors.erase(std::next(found).base());
    return 0;
}

namespace {
std::mutex units_lock;
std::array<uint64_t, 8> units_taken;
} // namespace

int fs_device_unit_alloc(int unit_class) {
    std::lock_guard guard(units_lock);
    uint64_t& taken = units_taken.at(size_t(unit_class) & 7);
    int unit = std::countr_one(taken);
    if (unit >= 64) {
        return -1;
    }
    taken |= 1ull << unit;
    return unit;
}

void fs_device_unit_free(int unit, int unit_class) {
    std::lock_guard guard(units_lock);
    if (unit >= 0 && unit < 64) {
        units_taken.at(size_t(unit_class) & 7) &= ~(1ull << unit);
    }
}
