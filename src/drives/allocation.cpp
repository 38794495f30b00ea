#include "drives/allocation.h"

#include "base/text.h"
#include "board/options.h"
#include "disks/hostdisk.h"
#include "disks/partition.h"
#include "drives/drives.h"
#include "drives/formatdrive.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <set>

namespace {

// Where a new unit records: its first disk, or the card when it has none
std::string first_disk() {
    const bool has_disk =
        std::ranges::any_of(options.disks, [](const auto& disk) { return !disk.second.file.empty(); });
    return has_disk ? "DH0" : host_disk_name(disk_bay::card, 0);
}

struct use_name {
    uint32_t use;
    const char* name;
};
constexpr use_name use_names[] = {{DRIVE_FOR_VIDEO, "VIDEO"}, {DRIVE_FOR_APPLICATION, "APPDRIVE"}};

// "/hdd0", or "/hdd0b" for the second volume of the disk
bool is_fixed_name(std::string_view mount) {
    const std::string_view kind = mount.substr(0, 4);
    std::string_view number = mount.substr(kind.size());
    const bool has_letter = number.size() > 1 && !is_digit(number.back());
    number.remove_suffix(has_letter);
    return (kind == "/hdd" || kind == "/mdd" || kind == "/edd") && !number.empty() && str_is_digits(number);
}

struct file_kind {
    const char* name; // in the log
    const char* path;
    size_t most_lines;
    bool (*may_name)(std::string_view mount);
};
constexpr file_kind FIXED = {"DRV", "/SAFE_UPD/appdrive/etc/drv_allocation.dat", 32, is_fixed_name};
constexpr file_kind USB = {"USB", "/SAFE_UPD/appdrive/etc/usb_allocation.dat", usb_names.size(), is_usb_name};

// One of the two files, read when it is needed first.
class allocation_file {
  public:
    explicit allocation_file(const file_kind& which) : kind(which) {}

    const std::vector<drive_allocation>& lines() {
        load();
        return list;
    }
    uint32_t uses_of(std::string_view mount);
    bool set(const std::string& mount, uint32_t uses);

    bool was_never_made() { return load() && !is_there; }
    bool replace(std::vector<drive_allocation> wanted);

  private:
    bool load();
    void read_line(std::string_view line);

    const file_kind& kind;
    std::vector<drive_allocation> list;
    bool loaded = false;
    bool is_there = false;
};

std::mutex lock; // guards the files
allocation_file fixed_drives(FIXED);
allocation_file usb_drives(USB);

allocation_file& file_of(std::string_view mount) {
    return mount.starts_with("/udd") ? usb_drives : fixed_drives;
}

// False while it can't be read. It must not be written then.
bool allocation_file::load() {
    sys::file_status status;
    if (loaded || sys::stat("/appdrive", &status) != 0) {
        return loaded;
    }
    std::string text;
    is_there = sys::stat(kind.path, &status) == 0;
    if (is_there && !read_whole_file(kind.path, text)) {
        return false;
    }
    if (!is_there) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Failed to open %s allocation data file %s\n", kind.name, kind.path);
        log_printf(LOG_DEBUG, "DRV_ALLOC: Assuming no %s storage reserved for this server\n", kind.name);
    }
    for (const std::string_view line : str_split(text, "\r\n")) {
        read_line(line);
    }
    is_there = is_there && (text.empty() || !list.empty()); // a damaged one is made anew
    loaded = true;
    return true;
}

void allocation_file::read_line(std::string_view line) {
    const auto say = [&](const char* what) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: %s config line contains %s => %.*s\n", kind.name, what,
                   int(line.size()), line.data());
    };
    std::string_view rest = line;
    const std::string mount = str_copy_lower(str_take_word(rest));
    if (mount.empty()) {
        return;
    }
    if (!kind.may_name(mount)) {
        return say("invalid or unavailable mount name");
    }
    uint32_t uses = 0;
    for (const std::string_view word : str_split(str_take_word(rest), ",")) {
        const uint32_t use = drive_use_named(word);
        if (use == 0) {
            say("one or more invalid allocation types");
        }
        uses |= use;
    }
    const auto known = std::ranges::find(list, mount, &drive_allocation::mount);
    if (known != list.end()) {
        known->uses |= uses;
    } else if (list.size() == kind.most_lines) {
        say("too many entries");
    } else if (uses != 0) {
        list.push_back({mount, uses});
    }
}

uint32_t allocation_file::uses_of(std::string_view mount) {
    const auto known = std::ranges::find(lines(), mount, &drive_allocation::mount);
    return known == list.end() ? 0 : known->uses;
}

bool allocation_file::set(const std::string& mount, uint32_t uses) {
    std::vector<drive_allocation> wanted = lines();
    const auto found = std::ranges::find(wanted, mount, &drive_allocation::mount);
    if (found != wanted.end()) {
        found->uses = uses;
    } else {
        wanted.push_back({mount, uses});
    }
    std::erase_if(wanted, [](const drive_allocation& line) { return line.uses == 0; });
    return replace(std::move(wanted));
}

bool allocation_file::replace(std::vector<drive_allocation> wanted) {
    if (!load() || wanted.size() > kind.most_lines) {
        return false;
    }
    std::string text;
    for (const drive_allocation& line : wanted) {
        text += line.mount + " " + drive_uses_text(line.uses) + "\n";
    }
    fs_mktree(kind.path);
    if (!write_whole_file(kind.path, text)) {
        log_printf(LOG_ERROR, "DRV_ALLOC: Failed to open %s allocation data file %s for write\n", kind.name,
                   kind.path);
        return false;
    }
    list = std::move(wanted);
    is_there = true;
    return true;
}

bool may_allocate(const std::string& mount, uint32_t use) {
    const auto is_application = [](const drive_allocation& line) {
        return (line.uses & DRIVE_FOR_APPLICATION) != 0;
    };
    if (use == DRIVE_FOR_APPLICATION && !is_usb_name(mount)) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Cannot allocate a DRV as apprive - not supported on non-usb devices\n");
        return false;
    }
    if (use == DRIVE_FOR_APPLICATION && std::ranges::any_of(usb_drives.lines(), is_application)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: Cannot allocate a drive as apprive - already allocated\n");
        return false;
    }
    const bool is_known = is_usb_name(mount) || file_of(mount).uses_of(mount) != 0 ||
                          (is_fixed_name(mount) && check_drive_mounted(mount.substr(1)) == 0);
    if (!is_known) {
        log_printf(LOG_DEBUG,
                   "DRV_ALLOC: Failed to write allocation for %s in mount table - matching mount point not "
                   "found\n",
                   mount.c_str());
    }
    return is_known && !drive_uses_text(use).empty();
}

// The paths of all volumes of a disk, mounted or not
std::vector<drive_allocation> volumes_of(const std::string& device, uint32_t uses) {
    partition_info info;
    if (read_partitions(device, info) != 0) {
        return {{drive_path(device), uses}};
    }
    std::vector<drive_allocation> volumes;
    for (size_t i = 0; i < info.entries.size(); ++i) {
        if (info.entries[i].size > 0) {
            volumes.push_back({drive_path(device + char('A' + i)), uses});
        }
    }
    return volumes;
}

// Large volumes may be mounted long after the start.
void first_disk_mounted(const fs_mount_info&, bool mounted) {
    std::lock_guard guard(lock);
    if (mounted && fixed_drives.was_never_made()) {
        fixed_drives.replace(volumes_of(first_disk(), DRIVE_FOR_VIDEO));
    }
}

} // namespace

bool is_usb_name(std::string_view mount) {
    return std::ranges::find(usb_names, mount) != usb_names.end();
}

uint32_t drive_use_named(std::string_view word) {
    const auto found = std::ranges::find_if(
        use_names, [&](const use_name& row) { return equal_without_case(row.name, word); });
    return found == std::end(use_names) ? 0 : found->use;
}

std::string drive_uses_text(uint32_t uses) {
    std::string text;
    for (const use_name& row : use_names) {
        if (uses & row.use) {
            text += (text.empty() ? "" : ",") + std::string(row.name);
        }
    }
    return text;
}

std::vector<drive_allocation> drv_alloc_table() {
    std::set<std::string> names;
    for (const fs_mount_info& mount : fs_get_mounts()) {
        names.insert(str_copy_lower(mount.path));
    }
    std::lock_guard guard(lock);
    for (const drive_allocation& line : fixed_drives.lines()) {
        names.insert(line.mount);
    }
    std::vector<drive_allocation> table;
    for (const std::string& name : names) {
        if (is_fixed_name(name)) {
            table.push_back({name, fixed_drives.uses_of(name)});
        }
    }
    return table;
}

std::vector<drive_allocation> drv_allocations() {
    std::lock_guard guard(lock);
    std::vector<drive_allocation> all = fixed_drives.lines();
    std::ranges::copy(usb_drives.lines(), std::back_inserter(all));
    return all;
}

uint32_t drv_alloc_get(const std::string& mount) {
    std::lock_guard guard(lock);
    return file_of(mount).uses_of(mount);
}

int drv_allocate(const std::string& mount, uint32_t use) {
    std::lock_guard guard(lock);
    if (!may_allocate(mount, use)) {
        return -1;
    }
    allocation_file& file = file_of(mount);
    const uint32_t uses = file.uses_of(mount);
    const bool has_it = (uses & use) != 0;
    log_printf(LOG_DEBUG,
               has_it ? "DRV_ALLOC: Drive %s already allocated as type %d\n"
                      : "DRV_ALLOC: Allocating drive %s as type %d\n",
               mount.c_str(), int(use));
    return has_it || file.set(mount, uses | use) ? 1 : -1;
}

int drv_dealloc(const std::string& mount, uint32_t use) {
    std::lock_guard guard(lock);
    allocation_file& file = file_of(mount);
    const uint32_t uses = file.uses_of(mount);
    if ((uses & use) == 0) {
        return 1;
    }
    log_printf(LOG_DEBUG, "DRV_ALLOC: alloc type %d deallocated for %s\n", int(use), mount.c_str());
    return file.set(mount, uses & ~use) ? 1 : -1;
}

int vid_allocate(const std::string& mount) {
    return mount.empty() ? 0 : drv_allocate(mount, DRIVE_FOR_VIDEO);
}

void drv_alloc_init() {
    fs_mount_monitor(first_disk_mounted, "*", first_disk() + "*", "*", true);
}
