#include "fs/fat/volume.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "fs/mounts.h"
#include "os/log.h"

#include <algorithm>
#include <bit>

namespace fat {

namespace {

using namespace std::chrono_literals;

constexpr auto AFTER_FAILURE = 1s;
constexpr auto UNTIL_QUIET = 5s; // then a drive that may be pulled is marked as not in use
constexpr auto UNTIL_MENDED = 10s;
constexpr int MAX_PASSES = 8; // that one operation waits for

// A worn sector may have lost a folder's names, though the volume was left in good order. Others' sticks stay
// as they are.
bool has_lost_names(disk& raw) {
    constexpr size_t MOST_FOLDERS = 4096;
    std::vector<uint32_t> found = {raw.volume.root_cluster};
    for (size_t at = 0; at < std::min(found.size(), MOST_FOLDERS); ++at) {
        folder looked;
        if (raw.read_folder(found[at], looked) != 0)
            continue;
        if (at > 0 && looked.entry(0)[0] != '.')
            return true;
        for (int slot = looked.next(0); slot >= 0; slot = looked.next(slot + 1))
            if (const uint8_t* entry = looked.entry(slot);
                entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY && raw.volume.is_cluster(entry_cluster(entry)))
                found.push_back(entry_cluster(entry));
    }
    return false;
}

} // namespace

int volume::mount(const std::string& device, std::shared_ptr<file_system>& result) {
    auto made = std::make_shared<volume>();
    disk& raw = made->raw;
    if (int error = raw.device.open(device))
        return error;
    int error = device_is_disk(raw.device.type()) ? raw.attach() : int(sys::enotblk);
    if (!error && !raw.volume.in_use)
        error = raw.entries.get_in_use(raw.volume.in_use);
    bool needs_check = raw.volume.in_use;
    if (!error && !needs_check)
        error = made->room.load(raw, needs_check);
    if (!error && !needs_check && !(raw.device.type() & DEVICE_REMOVABLE))
        needs_check = has_lost_names(raw);
    if (!error && needs_check && !raw.write_protected) {
        error = check_volume(raw);
        made->in_use = raw.write_error == 0;
        if (!made->in_use) { // a worn-out disk can still be read, as it is
            raw.write_protected = true;
            raw.entries.attach(raw, raw.volume);
            error = 0;
        }
    }
    if (!error && needs_check)
        error = made->room.load(raw, needs_check);
    if (error)
        return error;
    made->device_name = device;
    made->gone = false;
    made->passes.start("FAT " + device, [self = made.get()] { return self->keep_durable(); });
    if (made->in_use)
        made->expect_pass();
    else if (raw.write_error != 0)
        made->passes.run_within(UNTIL_MENDED);
    result = std::move(made);
    return 0;
}

int volume::unmount() {
    if (gone.exchange(true))
        return 0;
    passes.stop();
    std::lock_guard alone(users);
    int error = sync();
    if (!error)
        error = mark_clean(changes);
    int close_error = raw.device.close();
    return error ? error : close_error;
}

// Runs an operation that changes the volume, with the lock held; again after a pass when that makes room.
int volume::change(const std::function<int()>& operation) {
    if (raw.write_protected)
        return sys::eacces;
    for (int waited = 0;;) {
        std::unique_lock guard(lock);
        if (!in_use) {
            guard.unlock();
            if (int error = mark_in_use())
                return error;
            continue;
        }
        ++changes;
        int result = operation();
        if (result != AFTER_PASS)
            return result;
        guard.unlock();
        if (++waited > MAX_PASSES)
            return sys::enospc;
        if (int error = sync())
            return error;
    }
}

int volume::mark_in_use() {
    std::lock_guard one(marking);
    {
        std::lock_guard guard(lock);
        if (in_use)
            return 0;
        if (int error = raw.correct_media_byte())
            return error;
        if (int error = raw.write_state(true))
            return error;
    }
    if (int error = sync())
        return error;
    std::lock_guard guard(lock);
    in_use = true;
    return 0;
}

// Does nothing when somebody writes, or wrote since that count of changes; nor after the disk failed, so that
// the volume is mended when it is mounted again.
int volume::mark_clean(uint64_t seen) {
    std::unique_lock guard(lock);
    bool is_written =
        std::any_of(nodes.begin(), nodes.end(), [](auto& open) { return open.second->has_writer; });
    if (!in_use || changes != seen || (is_written && !gone) || raw.has_failed)
        return 0;
    if (int error = raw.write_information(room.free_clusters(), room.next_free()))
        return error;
    if (int error = raw.write_state(false))
        return error;
    in_use = false;
    guard.unlock();
    return raw.sync();
}

int volume::write_back() {
    int result = 0;
    auto keep_error = [&](int error) { result = result ? result : error; };
    for (auto& [_, node] : nodes)
        if (node->changed)
            keep_error(save_entry(*node));
    keep_error(folders.write());
    keep_error(raw.entries.flush());
    keep_error(raw.entries.flush_copies());
    return result;
}

int volume::sync() {
    if (raw.write_protected)
        return 0;
    space::pass work;
    int64_t number;
    {
        std::lock_guard guard(lock);
        if (int error = write_back())
            return error;
        work = room.begin_pass();
        number = ++passes_begun;
    }
    int error = raw.clear(work.cleared);
    if (!error)
        error = raw.sync();
    std::lock_guard guard(lock);
    room.end_pass(work, !error);
    if (!error)
        passes_done = std::max(passes_done, number);
    return error;
}

void volume::expect_pass(std::chrono::milliseconds delay) {
    if (raw.write_protected)
        return;
    ++changes;
    passes.run_within(delay);
}

// Mends what mount() could not. Those who read the volume are only disturbed once that has been done.
std::chrono::milliseconds volume::mend() {
    disk recovered;
    bool is_writable = recovered.device.open(device_name) == 0 && recovered.attach() == 0 &&
                       recovered.write_state(true) == 0 && recovered.sync() == 0;
    if (!is_writable || check_volume(recovered) != 0)
        return UNTIL_MENDED;
    volume_mended.tell(device_name);
    return soon_task::DONE;
}

std::chrono::milliseconds volume::keep_durable() {
    if (raw.write_protected)
        return mend();
    uint64_t current = changes;
    if (current == durable_changes) {
        mark_clean(current);
        return soon_task::DONE;
    }
    if (sync() != 0)
        return AFTER_FAILURE;
    durable_changes = current;
    bool may_be_pulled = raw.device.type() & DEVICE_REMOVABLE;
    return may_be_pulled ? UNTIL_QUIET : soon_task::DONE;
}

// Control of paths

int volume::create_contiguous(std::string_view path, contiguous_request& request) {
    request.result = 0;
    node_pointer node;
    constexpr uint32_t flags = sys::open_write | sys::open_create | sys::open_truncate;
    if (int error = open_node(path, flags, sys::mode_all_permissions, node))
        return error;
    int error = grow_in_one_run(*node, request.size, request.position);
    int64_t start = error ? 0 : raw.volume.cluster_place(node->runs[0].place.first);
    if (int close_error = close(*node, true); !error)
        error = close_error;
    if (error)
        remove_file(path);
    else
        request.result = start;
    return error;
}

int volume::set_attributes(std::string_view path, uint32_t attributes) {
    if (attributes & FILE_LABEL)
        return sys::eacces;
    return change([&]() -> int {
        folder_pointer parent;
        int slot;
        if (int error = find(path, parent, slot))
            return error;
        uint8_t& present = parent->entry(slot)[ENTRY_ATTRIBUTES];
        constexpr uint32_t settable = FILE_READ_ONLY | FILE_HIDDEN | FILE_SYSTEM | FILE_ARCHIVE;
        present = uint8_t((present & FILE_DIRECTORY) | (attributes & settable));
        parent->touch(slot);
        return raw.write_folder(*parent);
    });
}

int volume::set_modified(std::string_view path, int64_t time) {
    return change([&]() -> int {
        folder_pointer parent;
        int slot;
        if (int error = find(path, parent, slot))
            return error;
        const stamp moment = make_stamp(time);
        store(parent->entry(slot) + ENTRY_DATE, moment.date);
        store(parent->entry(slot) + ENTRY_TIME, moment.time);
        parent->touch(slot);
        if (auto open = nodes.find({parent->cluster, slot}); open != nodes.end())
            open->second->modified = time; // which its end writes
        return raw.write_folder(*parent);
    });
}

int volume::get_parameter(volume_parameter& parameter) {
    std::lock_guard guard(lock);
    const geometry& volume = raw.volume;
    const uint32_t values[] = {
        SECTOR,
        volume.sectors,
        volume.table_start,
        volume.tables,
        volume.table_sectors,
        volume.root_entries,
        volume.root_start,
        volume.root_cluster,
        volume.data_start,
        volume.cluster_sectors,
        uint32_t(std::countr_zero(volume.cluster_sectors)),
        volume.cluster_size(),
        volume.last_cluster,
        uint32_t(volume.bits / 4), // bytes of a group of entries
        volume.information,
        INFORMATION_SIGNATURE,
        room.free_clusters(),
        room.next_free(),
        2, // the first cluster that is given out
        volume.media,
        raw.write_protected,
        in_use,
        load<uint32_t>(&raw.boot[BOOT_HIDDEN]),
    };
    if (parameter.code >= std::size(values)) {
        log_printf(LOG_DEBUG, "RTFS_FS: Unknown parameter_code %u\n", parameter.code);
        return sys::einval;
    }
    parameter.value = values[parameter.code];
    return 0;
}

int64_t volume::control(std::string_view path, uint32_t command, void* argument) {
    user here(*this);
    if (!here)
        return -sys::eacces;
    const geometry& volume = raw.volume;
    switch (command) {
    case FS_SYNC:
        return -sync();
    case FS_GET_CLUSTER_SIZE:
        *static_cast<uint32_t*>(argument) = volume.cluster_size();
        return 0;
    case FS_GET_FREE_SPACE: {
        std::lock_guard guard(lock);
        *static_cast<int64_t*>(argument) = int64_t(room.free_clusters()) * volume.cluster_size();
        return 0;
    }
    case FS_GET_INFORMATION: {
        auto& information = *static_cast<volume_information*>(argument);
        information = {"FAT", "", int64_t(volume.last_cluster - 1) * volume.cluster_size(),
                       volume.cluster_place(2)};
        device_name.copy(information.device, sizeof information.device - 1);
        return 0;
    }
    case FS_GET_PARAMETER:
        return -get_parameter(*static_cast<volume_parameter*>(argument));
    case FS_GET_FREE_RUNS: {
        auto& request = *static_cast<free_run_request*>(argument);
        if (int error = sync()) // what was just deleted counts
            return -error;
        std::lock_guard guard(lock);
        request.runs.clear();
        uint32_t minimum =
            volume.clusters_for(uint64_t(std::clamp<int64_t>(request.minimum, 1, INT64_C(1) << 40)));
        for (cluster_run run : room.free_runs(minimum, request.limit))
            request.runs.push_back(
                {volume.cluster_place(run.first), int64_t(run.count) * volume.cluster_size()});
        return 0;
    }
    case FS_SET_ATTRIBUTES:
        return -set_attributes(path, *static_cast<uint32_t*>(argument));
    case FS_SET_MODIFIED:
        return -set_modified(path, *static_cast<int64_t*>(argument));
    case FS_CREATE_CONTIGUOUS:
    case FS_CREATE_CONTIGUOUS_OLD:
        return -create_contiguous(path, *static_cast<contiguous_request*>(argument));
    default:
        return -sys::enotsup;
    }
}

} // namespace fat
