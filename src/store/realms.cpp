/*
 * Holds the table of realms with the lock that guards it, and carries changes of partitions to the
 * control files. A change is made under store_lock and marks its partition as not saved;
 * save_realm later gathers the marked ones and writes them with the lock released.
 */
#include "store/realms.h"

#include "base/path.h"
#include "base/text.h"
#include "store/vidctrl.h"

#include <algorithm>

std::mutex store_lock;
std::array<realm_pointer, MAX_REALMS> realms;

// Protection, order and the complete flag aren't touched.
void partition_state::take(const partition_span& span) {
    record.start_time = span.first_time;
    record.end_time = span.last_time;
    record.entries = span.entries;
    record.camera_mask = span.cameras;
    visible = span.entries > 0;
    unread = false;
}

realm::realm(int entry, const std::string& folder) : number(entry), path(folder), mount(path_root(folder)) {}

// Takes no lock, so the caller has to keep the table from changing meanwhile.
void for_each_partition(domain_selector domains, const std::function<void(realm&, int file)>& call) {
    for (const realm_pointer& entry : realms) {
        if (!entry || entry->disabled || !selects(domains, index_of(entry->config.record_domain))) {
            continue;
        }
        for (size_t file = 0; file < entry->partitions.size(); ++file) {
            call(*entry, int(file));
        }
    }
}

partition_state* partition_of(const realm_pointer& of, int file) {
    // A negative file becomes a huge size_t and gives null as well. The pointer ends when the
    // partitions are cleared or replaced.
    return size_t(file) < of->partitions.size() ? &of->partitions[size_t(file)] : nullptr;
}

std::vector<realm_pointer> used_realms() {
    std::lock_guard guard(store_lock);
    std::vector<realm_pointer> used;
    std::ranges::copy_if(realms, std::back_inserter(used),
                         [](const realm_pointer& entry) { return entry != nullptr; });
    return used;
}

void change_partition(const realm_pointer& of, int file,
                      const std::function<void(partition_state&)>& change) {
    // The change runs under store_lock and must not call what takes it again, such as find_realm.
    std::lock_guard guard(store_lock);
    if (partition_state* state = partition_of(of, file)) {
        change(*state);
        state->saved = false;
    }
}

bool save_realm(const realm_pointer& saved) {
    // Held until the end, so that two saves of one realm can't write their states in the wrong
    // order. It is taken before store_lock.
    std::lock_guard files_guard(saved->files);
    control_header header;
    std::vector<control_line> lines;
    {
        std::lock_guard guard(store_lock);
        const auto& partitions = saved->partitions;
        for (size_t file = 0; file < partitions.size(); ++file) {
            if (!partitions[file].saved) {
                lines.push_back({int(file), partitions[file].record, partitions[file].order});
                lines.back().record.entries *= partitions[file].complete;
                // Set before the writing, so that a change made meanwhile clears it again and is
                // saved next time.
                saved->partitions[file].saved = true;
            }
        }
        header = {int(partitions.size()), saved->config.filesize, saved->writing, saved->last_write};
        // With a line there is at least one partition to index; without lines the header isn't
        // written.
        header.entries = lines.empty() ? 0 : partitions[size_t(saved->writing)].record.entries;
    }
    if (lines.empty() || update_control(saved->path, header, lines)) {
        return true;
    }
    std::lock_guard guard(store_lock);
    for (const control_line& line : lines) {
        // The realm may have been disabled during the writing, which empties its partitions.
        if (size_t(line.file) < saved->partitions.size()) {
            saved->partitions[size_t(line.file)].saved = false;
        }
    }
    return false;
}

bool save_realms() {
    bool all = true;
    for (const realm_pointer& entry : used_realms()) {
        // save_realm stands first, so that one failure doesn't keep the other realms from being
        // saved.
        all = save_realm(entry) && all;
    }
    return all;
}

realm_pointer find_realm(const std::string& path) {
    std::lock_guard guard(store_lock);
    const auto entry = std::ranges::find_if(
        realms, [&](const realm_pointer& known) { return known && equal_without_case(known->path, path); });
    return entry == realms.end() ? nullptr : *entry;
}
