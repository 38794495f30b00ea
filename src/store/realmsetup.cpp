#include "store/realmsetup.h"

#include "base/path.h"
#include "base/text.h"
#include "drives/allocation.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "os/log.h"
#include "store/realmentry.h"
#include "store/realms.h"
#include "store/rotation.h"
#include "store/totals.h"
#include "store/vidctrl.h"
#include "store/writing.h"

#include <algorithm>

std::recursive_mutex realm_setup;
notice<> missing_drive_given_up("missing drive given up");

namespace {

constexpr int64_t MIB = 1 << 20;

// Who needs a file size of his own says so; else it follows from the drive's.
realm_config size_realm(const std::string& mount, int file_size, int disk_offset, domain_number domain) {
    constexpr struct {
        int64_t gib; // up to this
        int file_size;
    } sizes[] = {{60, 10'485'760}, {120, 52'428'800}, {250, 104'857'600}, {INT64_MAX, 209'715'200}};
    const int64_t mib = fs_get_total_size(mount.c_str()) / MIB;
    log_printf(LOG_DEBUG, "FSIMAGEP: calculating reservation space for %s: %dMB total (%dGB)\n",
               mount.c_str(), int(mib), int(mib / 1024));
    const auto* size = std::begin(sizes);
    while (size->gib < mib / 1024) {
        ++size;
    }
    realm_config config;
    config.filesize =
        file_size > 0 ? std::clamp(file_size, sizes[0].file_size, std::end(sizes)[-1].file_size) / 512 * 512
                      : size->file_size;
    config.part_offset = int(std::clamp<int64_t>(disk_offset > 0 ? disk_offset : mib / 100 * 16, 160, 16384));
    config.record_domain = domain;
    return config;
}

// The configuration of a realm that has none yet: that of the recordings that are there, or a new one.
bool make_config(const std::string& path, realm_config& config) {
    log_printf(LOG_DEBUG, "FSIMAGEP: Detecting realm configuration for realm: %s\n", path.c_str());
    control_data control;
    const control_state found = read_control(path, control);
    if (control.header.filesize > 0) {
        config = {};
        config.filesize = control.header.filesize;
        config.part_offset = 3200;
        log_printf(LOG_DEBUG, "FSIMAGEP: created realm configuration file on %s based on existing video\n",
                   path.c_str());
    } else if (found != control_state::missing) {
        log_printf(LOG_DEBUG, "FSIMAGEP: found existing video on %s but failed to create realm\n",
                   path.c_str());
        return false;
    }
    return write_realm_config(path, config);
}

void print_realm(const realm& shown) {
    std::lock_guard guard(store_lock);
    const realm_config& config = shown.config;
    const std::pair<const char*, std::string> texts[] = {
        {"path", shown.path}, {"drive_name", shown.drive_name}, {"phys_drive", shown.phys_drive}};
    const std::pair<const char*, int> numbers[] = {
        {"nfiles", config.nfiles},
        {"filesize", config.filesize},
        {"part_offset", config.part_offset},
        {"daymask", config.daymask},
        {"monthmask", config.monthmask},
        {"last_write", shown.last_write},
        {"buffered_write", config.buffered_write},
        {"cluster_offset", config.cluster_offset},
        {"read_only", config.read_only},
        {"disabled", shown.disabled},
        {"record_domain", int(config.record_domain)},
    };
    log_printf(LOG_DEBUG, "FSIMAGEP:\t[%s Realm]\n", config.self_configured ? "Self Configured" : "Normal");
    for (const auto& [name, text] : texts) {
        log_printf(LOG_DEBUG, "FSIMAGEP:\t %s \t\t: %s\n", name, text.c_str());
    }
    for (const auto& [name, number] : numbers) {
        log_printf(LOG_DEBUG, "FSIMAGEP:\t %s \t\t: %d\n", name, number);
    }
}

// Takes it out of use, so that its files can be read anew.
realm_pointer pause_realm(const std::string& path) {
    const realm_pointer found = find_realm(path);
    if (found) {
        fs_leave_realm(found);
        disable_realm(found, STORE_SWITCHED_OFF);
    }
    return found;
}

bool load_with(const std::string& path, const realm_config& config) {
    const realm_pointer added = add_realm(path);
    if (!added) {
        return false;
    }
    {
        std::lock_guard guard(store_lock);
        added->config = config;
    }
    const bool loaded = fs_load_realm(added);
    print_realm(*added);
    return loaded;
}

} // namespace

int fs_add_full_realm(const std::string& path, int file_size, int disk_offset, domain_number domain) {
    std::lock_guard guard(realm_setup);
    if (pause_realm(path)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: realm %s already exists, attempt reconfiguration\n", path.c_str());
    }
    realm_config config;
    if (read_realm_config(path, config)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: using existing realm configuration file on %s\n", path.c_str());
    } else {
        config = size_realm(path_root(path), file_size, disk_offset, domain);
        if (!make_config(path, config)) {
            return 0;
        }
    }
    if (!load_with(path, config)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: failed realm creation for %s\n", path.c_str());
        return 0;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: added new web assigned realm %d:%s\n", fs_find_realm(path),
               path.c_str());
    return 1;
}

bool fs_configure_realm(const std::string& path, realm_config config) {
    std::lock_guard guard(realm_setup);
    control_data control;
    if (!read_realm_config(path, config) && read_control(path, control) == control_state::missing) {
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: no vidctrl.dat on realm %s and no realm configuration, disabled realm\n",
                   path.c_str());
        const realm_pointer added = add_realm(path);
        if (added) {
            disable_realm(added, STORE_NO_CONTROL_FILE);
        }
        return false;
    }
    return load_with(path, config);
}

int fs_blank_realm(const std::string& path) {
    std::lock_guard guard(realm_setup);
    log_printf(LOG_DEBUG, "FSIMAGEP: blanking video realm for: %s\n", path.c_str());
    const realm_pointer found = pause_realm(path);
    if (found) {
        remove_realm(found);
    }
    return found != nullptr;
}

int fs_find_realm(const std::string& path) {
    const realm_pointer found = find_realm(path);
    return found ? found->number : -1;
}

bool fs_is_realm_drive(const std::string& drive) {
    const std::vector<realm_pointer> used = used_realms();
    return std::ranges::any_of(used, [&](const realm_pointer& entry) {
        return !entry->disabled && equal_without_case(entry->mount, drive);
    });
}

void fs_give_up_drive(const std::string& mount) {
    if (drv_alloc_get(mount) & DRIVE_FOR_VIDEO && fs_get_mounts(mount).empty()) {
        missing_drive_given_up.tell();
    }
}

int fs_reinitialise_realm(const std::string& path) {
    const realm_pointer found = find_realm(path);
    log_printf(LOG_DEBUG,
               found && !found->disabled ? "FSIMAGEP: reinitialise %s\n"
                                         : "FSIMAGEP: reinitialise %s failed, not mounted\n",
               path.c_str());
    if (!found || found->disabled) {
        return -1;
    }
    std::vector<std::pair<int, partition_record>> lost;
    {
        std::lock_guard guard(store_lock);
        for (size_t file = 0; file < found->partitions.size(); ++file) {
            partition_state& state = found->partitions[file];
            if (!state.record.busy && state.record.start_time != 0) {
                lost.emplace_back(int(file), state.record);
                state = {};
                state.saved = false;
            }
        }
    }
    const bool saved = save_realm(found);
    for (const auto& [file, record] : lost) {
        report_reuse(found, file, record);
    }
    count_partitions();
    return saved ? 0 : -1;
}
