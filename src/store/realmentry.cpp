/*
 * Brings realms into the shared table, loads them from their drives and takes them out again.
 * Loading reads the control file and, where that is lost or damaged, restores its records from the
 * kept order, the kept protection and the partition headers, or builds the realm. Disk work is
 * done on local copies without store_lock; the result is then put into the realm in one step under
 * the lock. A load that fails ends in disable_realm, which puts a fresh, empty entry with the
 * reason into the same slot.
 */
#include "store/realmentry.h"

#include "base/path.h"
#include "disks/device.h"
#include "fs/fileapi.h"
#include "hub/userlog.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "store/realmbuild.h"
#include "store/rotation.h"
#include "store/totals.h"
#include "store/vidctrl.h"
#include "unit/eventlog.h"
#include "unit/steadytime.h"

#include <algorithm>

namespace {

// Ten minutes.
constexpr int64_t RETRY_MS = 600'000;

// Recordings of units that kept no order of writing take their places by their times.
void number_recordings(const std::string& path, std::vector<partition_state>& partitions) {
    std::vector<uint32_t> known;
    read_order(path, known);
    // Grown with zeros or cut to the number of partitions. A different length alone makes order
    // differ from known and so gets it written again.
    std::vector<uint32_t> order = known;
    order.resize(partitions.size());
    for (size_t i = 0; i < partitions.size(); ++i) {
        const uint32_t time = uint32_t(partitions[i].record.start_time);
        // Exactly one of the two is zero. A recording from 900 without a number gets 900, and a
        // partition without a recording loses its old number. Where both are set the number stays,
        // even if it differs from the time.
        if ((time == 0) != (order[i] == 0)) {
            order[i] = time;
        }
        partitions[i].order = order[i];
    }
    if (order != known) {
        write_order(path, order);
    }
}

// The copy of what is protected is whole again after each start, also for recordings of units that kept none.
void copy_protection(const std::string& path, const std::vector<partition_state>& partitions) {
    // Partitions without protection keep an empty entry, so that the position in the list is still
    // the file number. The order number is kept beside the protection because restore_control uses
    // it to tell whether the protection belongs to the recording now in that file. It must
    // therefore be settled by number_recordings first.
    std::vector<kept_protection> protection(partitions.size());
    for (size_t i = 0; i < partitions.size(); ++i) {
        if (partitions[i].record.protect != PROTECT_NEVER) {
            protection[i] = {partitions[i].order, partitions[i].record.protect};
        }
    }
    if (protection != read_protection(path)) {
        write_protection(path, protection);
    }
}

std::vector<partition_state> partitions_of(const std::string& path, const control_data& control) {
    std::vector<partition_state> partitions(control.records.size());
    const int32_t now = steady_time();
    for (size_t i = 0; i < partitions.size(); ++i) {
        partition_state& partition = partitions[i];
        partition.record = control.records[i];
        // Three cases: without a start time a partition is complete and empty; with a start time
        // and entries it is complete and visible; with a start time but 0 entries it is unread and
        // its content is still to be looked for. save_realm writes 0 entries for an incomplete
        // partition, which leads to the third case after a restart.
        partition.visible = partition.record.start_time != 0 && partition.record.entries > 0;
        partition.complete = partition.record.start_time == 0 || partition.visible;
        partition.unread = !partition.complete;
        int32_t& protect = partition.record.protect;
        // Values up to PROTECT_RESERVED are marks and not times, so they don't run out. This comes
        // before copy_protection, which would otherwise keep a protection that is over.
        if (protect > PROTECT_RESERVED && protect < now) {
            protect = PROTECT_CLEARED;
        }
    }
    number_recordings(path, partitions);
    copy_protection(path, partitions);
    return partitions;
}

// Fills the lost lines of a control file from the headers of the partitions with a running number. False
// when the numbers are lost too.
bool restore_control(const std::string& realm, control_data& control) {
    std::vector<uint32_t> order;
    // An empty list counts as lost too, as 0 zeros equal its length of 0.
    const bool order_is_lost =
        !read_order(realm, order) || std::ranges::count(order, 0u) == std::ssize(order);
    if (order_is_lost) { // their own times tell it
        order.clear();
        sys::file_status status;
        // Goes on until the first file that isn't there, so the length of order is the number of
        // files in an unbroken row from 0.
        for (int file = 0; sys::stat(partition_path(realm, file).c_str(), &status) == 0; ++file) {
            partition_span span;
            const bool was_begun = partition_read_span(partition_path(realm, file), span) == 0;
            // A partition that was begun but shows no entries gets the present time. It serves
            // below as the upper end of the times that its content may have.
            order.push_back(!was_begun ? 0 : uint32_t(span.entries > 0 ? span.last_time : steady_time()));
        }
        if (order.empty()) {
            return false;
        }
    }
    const bool header_is_lost = control.header.filesize == 0;
    if (header_is_lost) {
        sys::file_status first;
        // Partition files have one size, so the first one tells it. If it can't be found the size
        // stays 0 and the function returns false at its end.
        control.header.filesize =
            sys::stat(partition_path(realm, 0).c_str(), &first) == 0 ? int(first.size) : 0;
    }
    // The number of records can't be relied on when there are none, or when the header is lost and
    // the order has another length. Then the order decides it, and each record is treated as lost.
    if (control.records.empty() || (header_is_lost && control.records.size() != order.size())) {
        control.header.nfiles = int(order.size());
        control.records.assign(order.size(), {});
        control.lost.clear();
        for (int file = 0; file < control.header.nfiles; ++file) {
            control.lost.push_back(file);
        }
    }
    std::vector<kept_protection> protection = read_protection(realm);
    // A shorter or missing copy is filled up with empty entries, so that the index below stays in
    // range.
    protection.resize(control.records.size());
    for (const int file : control.lost) {
        partition_record& record = control.records[size_t(file)];
        record = {};
        // 0 means that nothing was recorded in the file; its record then stays empty.
        const int32_t begun = size_t(file) < order.size() ? int32_t(order[size_t(file)]) : 0;
        partition_span span;
        if (begun != 0 && partition_read_span(partition_path(realm, file), span) == 0 && span.entries > 0) {
            record = {span.first_time, span.last_time, PROTECT_NEVER, span.entries, span.cameras, 0};
        } else if (begun != 0) { // what is in it is looked for, of any time up to its number
            // With entries left at 0, partitions_of marks the partition as unread.
            record.start_time = 1;
            record.end_time = begun;
        }
        if (const kept_protection& kept = protection[size_t(file)];
            begun != 0 && (order_is_lost || int32_t(kept.order) == begun)) {
            record.protect = kept.until;
        }
    }
    control.lost.clear();
    control.old_style = false;
    return control.header.filesize > 0;
}

// Must come before the records are resized and before copy_protection writes a new copy, as it
// compares the length of the old copy with the number of records.
void tell_damage(const std::string& realm, const control_data& control) {
    const bool has_copy = read_protection(realm).size() == control.records.size();
    errlog_printf("Recording: the list in %s was damaged%s", realm.c_str(),
                  has_copy ? " and is made again from the recordings"
                           : ", some recordings may no longer be protected");
}

bool build_realm(const std::string& path, realm_config& config, control_data& control) {
    if (fs_realm_create(path, config) != 0) {
        return false;
    }
    control = {};
    // The header is still empty here, so a filesize of 0 makes restore_control treat it as lost.
    // Its result isn't needed: without usable records the ones added below are empty, and the
    // header is set from the files just made.
    restore_control(path, control); // when only the control file was lost
    if (std::ranges::any_of(control.records, &partition_record::start_time)) {
        tell_damage(path, control);
    }
    control.header = {config.nfiles, config.filesize};
    control.records.resize(size_t(config.nfiles));
    return create_control(path, control);
}

// A damaged sector of a folder has lost the names of many files. Their places are free, and hold what they
// held. Somebody may have deleted single ones.
void find_lost_files(const std::string& path, realm_config config, const control_data& control) {
    // The configuration is a copy, so the count and size taken from the control file don't reach
    // the caller.
    constexpr int NAMES = 7; // at least, in a sector
    config.nfiles = control.header.nfiles;
    config.filesize = control.header.filesize;
    int missing = 0;
    for (int file = 0; file < config.nfiles && missing < std::min(NAMES, config.nfiles); ++file) {
        sys::file_status status;
        // Counts files missing in a row, and one that is there sets it back to 0. Six in a row out
        // of 100 change nothing; seven do. In a realm of 4 files all 4 must be missing.
        missing = sys::stat(partition_path(path, file).c_str(), &status) == 0 ? 0 : missing + 1;
    }
    if (missing > 0 && missing == std::min(NAMES, config.nfiles) && !config.read_only) {
        errlog_printf("Recording: files in %s were lost and are made again in their places", path.c_str());
        fs_realm_create(path, config);
    }
}

// What the realm's files say, made or mended where that is needed and can be done.
store_status get_control(const realm& of, realm_config& config, control_data& control) {
    const control_state state = read_control(of.path, control);
    log_printf(LOG_DEBUG, "FSIMAGEP: read_master_index_data returned %d\n", -int(state));
    const char* text = "Build realm %d (%s)";
    switch (state) {
    case control_state::good:
        find_lost_files(of.path, config, control);
        return STORE_OK;
    case control_state::unreadable:
        // Nothing is built over a control file that is there but can't be read.
        return STORE_NO_CONTROL_FILE;
    case control_state::missing:
        break;
    case control_state::damaged:
        // Comes before any repair, so with this setting a damaged realm is left as it is.
        if (auto_disable_video) {
            log_printf(LOG_DEBUG, "FSIMAGEP: realm %s is corrupted, disable\n", of.path.c_str());
            return STORE_CORRUPT_CONTROL;
        }
        if (restore_control(of.path, control)) {
            log_printf(LOG_DEBUG, "FSIMAGEP: Rebuilding Video control file\n");
            tell_damage(of.path, control);
            create_control(of.path, control); // a disk that takes no writes shows its recordings all the same
            return STORE_OK;
        }
        if (!auto_rebuild_video) {
            return STORE_CORRUPT_CONTROL;
        }
        text = "Rebuild realm %d (%s)";
    }
    // Reached when the control file is missing, or is damaged and can't be restored while
    // rebuilding is allowed. Partition files of the right size keep their content even then.
    user_log(user_log_category::system, nullptr, text, of.number, of.path.c_str());
    return build_realm(of.path, config, control) ? STORE_OK : STORE_NO_CONTROL_FILE;
}

} // namespace

// Whoever still has a partition of it open keeps the old record, which no longer counts.
void disable_realm(const realm_pointer& disabled, store_status reason) {
    {
        // The latest end time is gathered before the partitions are cleared, since the new entry
        // takes it over.
        std::lock_guard guard(store_lock);
        for (const partition_state& partition : disabled->partitions) {
            disabled->last_time = std::max(disabled->last_time, partition.record.end_time);
        }
        disabled->partitions.clear();
        disabled->disabled = true;
        realm_pointer& entry = realms[size_t(disabled->number)];
        // The slot may hold another realm by now, or none; that one must not be replaced. After
        // the exchange the caller's pointer is no longer the one in the table.
        if (entry == disabled) {
            entry = std::make_shared<realm>(disabled->number, disabled->path);
            entry->config = disabled->config;
            entry->reason = reason;
            entry->last_time = disabled->last_time;
            entry->avoid_until = int64_t(timerfn_now64()) + RETRY_MS;
        }
    }
    count_partitions();
}

void retry_realm(const realm_pointer& disabled) {
    std::lock_guard guard(store_lock);
    // Works on the object that is passed, so it should be the entry found in the table and not one
    // that disable_realm has replaced.
    disabled->avoid_until = 0;
}

void remove_realm(const realm_pointer& removed) {
    {
        std::lock_guard guard(store_lock);
        // Frees the number for add_realm. Holders of the pointer keep the object alive.
        realms[size_t(removed->number)] = nullptr;
    }
    count_partitions();
}

bool fs_load_realm(const realm_pointer& loaded) {
    realm_config config;
    {
        std::lock_guard guard(store_lock);
        config = loaded->config;
    }
    sys::file_status drive;
    control_data control;
    // The order matters: a realm that is switched off doesn't have its drive looked at, and
    // control files are read just when the mount point answers.
    const store_status status = config.disabled ? STORE_SWITCHED_OFF
                                : sys::stat(loaded->mount.c_str(), &drive) != 0
                                    ? STORE_NO_DRIVE
                                    : get_control(*loaded, config, control);
    if (status != STORE_OK) {
        disable_realm(loaded, status);
        return false;
    }
    // Also writes the order and protection files, before an old control file is replaced below.
    std::vector<partition_state> partitions = partitions_of(loaded->path, control);
    if (control.old_style) { // its lines have no fixed places; should this be cut off, the order is known
        log_printf(LOG_DEBUG, "FSIMAGEP: Rebuilding Video control file\n");
        if (!create_control(loaded->path, control)) {
            disable_realm(loaded, STORE_NO_CONTROL_FILE);
            return false;
        }
    }
    std::string drive_name;
    std::string phys_drive;
    fs_get_device_name(loaded->path.c_str(), drive_name);
    fs_get_phys_devname(drive_name.c_str(), phys_drive);
    log_printf(LOG_DEBUG, "FSIMAGEP: increase partition count by %d, realm: %s\n", control.header.nfiles,
               loaded->path.c_str());
    {
        std::lock_guard guard(store_lock);
        // The control file overrules the configuration in the number and size of partitions, as it
        // describes the files that were made.
        config.nfiles = control.header.nfiles;
        config.filesize = control.header.filesize;
        loaded->config = config;
        loaded->drive_name = drive_name;
        loaded->phys_drive = phys_drive;
        loaded->partitions = std::move(partitions);
        note_order(loaded->partitions);
        // The position comes from the disk and is later used as an index by save_realm. With 10
        // partitions a stored 12 becomes 9.
        loaded->writing = std::clamp(control.header.file, 0, control.header.nfiles - 1);
        loaded->last_write = control.header.last_write;
        loaded->failures = 0;
        loaded->avoid_until = 0;
        loaded->disabled = false;
        loaded->reason = STORE_OK;
    }
    count_partitions();
    return true;
}

realm_pointer add_realm(const std::string& path) {
    // find_realm takes store_lock itself, so it must be done before the guard below; a std::mutex
    // can't be locked twice by one thread.
    if (const realm_pointer known = find_realm(path)) {
        return known;
    }
    std::lock_guard guard(store_lock);
    // The first free slot is taken, and its index becomes the realm's number.
    const auto entry = std::ranges::find(realms, nullptr);
    if (entry == realms.end()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: cannot add %s, no realm available\n", path.c_str());
        return nullptr;
    }
    *entry = std::make_shared<realm>(int(entry - realms.begin()), path);
    return *entry;
}
