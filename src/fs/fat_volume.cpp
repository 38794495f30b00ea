#include "fs/fat_volume.h"

#include "board/bytes.h"
#include "fs/fat_file.h"
#include "fs/paths.h"
#include "platform/errors.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/unitclock.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace fat {

namespace {

using namespace std::chrono_literals;
using steady = std::chrono::steady_clock;

constexpr auto AFTER_CLOSE = 200ms;
constexpr auto AFTER_FAILURE = 1s;
constexpr auto UNTIL_QUIET = 5s; // then a drive that may be pulled is marked as not in use
constexpr size_t MAX_FOLDER_MEMORY = 16 << 20;
constexpr uint32_t MOST_HELD = 8 << 20; // bytes for one growing file
constexpr int MAX_PASSES = 8;           // that one operation waits for

constexpr int AFTER_PASS = -1; // from an operation: a pass will make room, try again then

int64_t now() {
    return time_current_secs();
}

using entry_bytes = std::array<uint8_t, ENTRY>;

entry_bytes new_entry(int attributes) {
    entry_bytes fields{};
    stamp time = make_stamp(now());
    fields[ENTRY_ATTRIBUTES] = uint8_t(attributes);
    for (auto at : {ENTRY_CREATED_TIME, ENTRY_TIME})
        store(&fields[at], time.time);
    for (auto at : {ENTRY_CREATED_DATE, ENTRY_ACCESSED_DATE, ENTRY_DATE})
        store(&fields[at], time.date);
    return fields;
}

} // namespace

uint32_t mode_of_attributes(uint8_t attributes) {
    uint32_t mode = sys::mode_all_permissions;
    if (attributes & FILE_READ_ONLY)
        mode &= ~0x920000u;
    if (attributes & FILE_HIDDEN)
        mode &= ~0x1240000u;
    if (attributes & FILE_SYSTEM)
        mode &= 0x70000u;
    return mode | (attributes & FILE_DIRECTORY ? sys::mode_directory : sys::mode_regular);
}

uint8_t attributes_of_mode(uint32_t mode) {
    int attributes = 0;
    if ((mode & sys::mode_all_permissions) == 0) // the caller doesn't care
        return 0;
    if ((mode & 0x920000) == 0)
        attributes |= FILE_READ_ONLY;
    if ((mode & 0x1240000) == 0)
        attributes |= FILE_HIDDEN;
    if ((mode & 0x1F80000) == 0)
        attributes |= FILE_SYSTEM;
    return uint8_t(attributes);
}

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
    if (!error && needs_check && !raw.write_protected) {
        error = check_volume(raw);
        made->in_use = true;
    }
    if (!error && needs_check)
        error = made->room.load(raw, needs_check);
    if (error) {
        made->gone = true;
        return error;
    }
    made->device_name = device;
    OS_THREAD_CREATE(
        &made->keeper, ("FAT " + device).c_str(),
        [](uintptr_t self, uintptr_t) { reinterpret_cast<volume*>(self)->keep_durable(); },
        uintptr_t(made.get()), 0, 0, 20);
    if (made->in_use)
        made->expect_pass(AFTER_CLOSE);
    result = std::move(made);
    return 0;
}

int volume::unmount() {
    if (gone.exchange(true))
        return 0;
    {
        std::lock_guard guard(pass_lock);
        stopping = true;
        pass_wanted.notify_all();
    }
    OS_THREAD_DELETE_WAIT(&keeper);
    std::lock_guard alone(users);
    int error = sync();
    if (!error)
        error = mark_clean(changes);
    int close_error = raw.device.close();
    return error ? error : close_error;
}

// Runs an operation that changes the volume, with the lock held; again after a pass when that makes room.
template <class OPERATION> int volume::change(OPERATION operation) {
    if (raw.write_protected)
        return sys::eacces;
    for (int passes = 0;;) {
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
        if (++passes > MAX_PASSES)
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
    for (auto& [_, changed] : folders)
        keep_error(raw.write_folder(*changed));
    keep_error(raw.entries.flush());
    keep_error(raw.entries.flush_copies());
    return result;
}

int volume::sync() {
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
    ++changes;
    auto when = steady::now() + delay;
    if (next_pass.load() <= when)
        return;
    std::lock_guard guard(pass_lock);
    if (next_pass.load() > when) {
        next_pass = when;
        pass_wanted.notify_all();
    }
}

void volume::keep_durable() {
    uint64_t seen = 0;
    auto work = [&] {
        uint64_t current = changes;
        if (current != seen) {
            int error = sync();
            if (error)
                return steady::now() + AFTER_FAILURE;
            seen = current;
            bool may_be_pulled = raw.device.type() & DEVICE_REMOVABLE;
            return may_be_pulled ? steady::now() + UNTIL_QUIET : steady::time_point::max();
        }
        mark_clean(seen);
        return steady::time_point::max();
    };

    std::unique_lock guard(pass_lock);
    while (!stopping) {
        auto when = next_pass.load();
        if (when == steady::time_point::max()) {
            pass_wanted.wait(guard);
        } else if (steady::now() < when) {
            pass_wanted.wait_until(guard, when);
        } else {
            next_pass = steady::time_point::max();
            guard.unlock();
            when = work();
            guard.lock();
            next_pass = std::min(next_pass.load(), when);
        }
    }
    guard.unlock();
    OS_THREAD_AWAIT_DELETION();
}

// Folders and paths

void volume::trim_cache() {
    size_t memory = 0;
    for (auto& [_, cached] : folders)
        memory += cached->memory();
    while (memory > MAX_FOLDER_MEMORY) {
        auto oldest = folders.end();
        for (auto at = folders.begin(); at != folders.end(); ++at)
            if (at->second.use_count() == 1 &&
                (oldest == folders.end() || at->second->used < oldest->second->used))
                oldest = at;
        if (oldest == folders.end() || raw.write_folder(*oldest->second) != 0)
            return;
        memory -= oldest->second->memory();
        folders.erase(oldest);
    }
}

int volume::get_folder(uint32_t cluster, folder_pointer& found) {
    if (auto cached = folders.find(cluster); cached != folders.end()) {
        found = cached->second;
    } else {
        auto loaded = std::make_shared<folder>();
        if (int error = raw.read_folder(cluster, *loaded))
            return error;
        found = loaded;
        folders.emplace(cluster, std::move(loaded));
        trim_cache();
    }
    found->used = ++uses;
    return 0;
}

int volume::enter(const uint8_t* entry, folder_pointer& found) {
    uint32_t cluster = entry_cluster(entry);
    if ((entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY) == 0)
        return sys::enotdir;
    return cluster == 0 || cluster == root() ? int(sys::ebadformat) : get_folder(cluster, found);
}

// The folder that holds the path's last name.
int volume::find_parent(std::string_view path, folder_pointer& parent, std::string_view& name) {
    if (int error = get_folder(root(), parent))
        return error;
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    for (size_t slash; (slash = path.find('/')) != path.npos;) {
        int slot = parent->find(path.substr(0, slash));
        if (slot < 0)
            return sys::enoent;
        if (int error = enter(parent->entry(slot), parent))
            return error;
        path.remove_prefix(slash + 1);
    }
    name = path;
    return 0;
}

int volume::find(std::string_view path, folder_pointer& parent, int& slot) {
    std::string_view name;
    if (int error = find_parent(path, parent, name))
        return error;
    slot = name.empty() ? -1 : parent->find(name);
    return slot < 0 ? sys::enoent : 0;
}

int volume::find_folder(std::string_view path, folder_pointer& found) {
    if (path.find_first_not_of('/') == path.npos)
        return get_folder(root(), found);
    folder_pointer parent;
    int slot;
    if (int error = find(path, parent, slot))
        return error;
    return enter(parent->entry(slot), found);
}

int volume::no_room() {
    bool gave_back = false;
    for (auto& [_, node] : nodes) {
        gave_back |= node->held.count != 0;
        room.give_back(std::exchange(node->held, {}));
    }
    return gave_back || room.is_resting() ? AFTER_PASS : int(sys::enospc);
}

int volume::grow_folder(folder& parent) {
    if (parent.cluster == 0 || parent.bytes.size() + raw.volume.cluster_size() > MAX_FOLDER_ENTRIES * ENTRY)
        return sys::enospc;
    uint32_t cluster;
    if (!room.take_cleared(cluster))
        return room.free_clusters() > 0 ? AFTER_PASS : int(sys::enospc);
    if (int error = raw.entries.set(cluster, LAST))
        return error;
    if (int error = raw.entries.set(parent.runs.back().end() - 1, cluster))
        return error;
    parent.grow({cluster, 1}, raw.volume.cluster_size());
    return 0;
}

int volume::add_entry(folder& parent, std::string_view name, const uint8_t* fields, int& slot) {
    while ((slot = parent.insert(name, fields)) < 0)
        if (int error = grow_folder(parent))
            return error;
    return 0;
}

// Off the disk first: its clusters may be freed only when nothing points to them.
int volume::remove_entry(folder& parent, int slot) {
    int first = parent.first_slot(slot);
    std::vector<uint8_t> old(parent.entry(first), parent.entry(slot) + ENTRY);
    parent.erase(slot);
    last_erasure = passes_begun;
    int error = raw.write_folder(parent);
    if (error)
        parent.restore(first, old);
    return error;
}

int volume::may_remove(const folder& parent, int slot) const {
    bool is_open = nodes.contains({parent.cluster, slot});
    return is_open || (parent.entry(slot)[ENTRY_ATTRIBUTES] & FILE_READ_ONLY) ? sys::eacces : 0;
}

int volume::mkdir(std::string_view path, uint32_t mode) {
    user here(*this);
    if (!here)
        return sys::eacces;
    int error = change([&]() -> int {
        folder_pointer parent;
        std::string_view name;
        if (int error = find_parent(path, parent, name))
            return error;
        if (name.empty() || parent->find(name) >= 0)
            return sys::eexist;
        if (!is_valid_name(name))
            return sys::einval;

        entry_bytes fields = new_entry(attributes_of_mode(mode) | FILE_DIRECTORY);
        int slot;
        if (int error = add_entry(*parent, name, fields.data(), slot))
            return error;

        uint32_t cluster;
        if (!room.take_cleared(cluster)) {
            parent->erase(slot);
            return room.free_clusters() > 0 ? AFTER_PASS : int(sys::enospc);
        }
        auto made = std::make_shared<folder>();
        made->cluster = cluster;
        made->grow({cluster, 1}, raw.volume.cluster_size());
        made->write_dots(fields.data(), parent->cluster == root() ? 0 : parent->cluster);
        made->build_index();
        made->touch(0);
        int error = raw.entries.set(cluster, LAST);
        if (!error)
            error = raw.write_folder(*made);
        if (error) {
            parent->erase(slot);
            return error;
        }
        folders[cluster] = std::move(made);
        set_entry_cluster(parent->entry(slot), cluster);
        return raw.write_folder(*parent);
    });
    expect_pass(AFTER_CLOSE);
    return error;
}

int volume::rmdir(std::string_view path) {
    user here(*this);
    if (!here)
        return sys::eacces;
    int error = change([&]() -> int {
        folder_pointer parent, removed;
        int slot;
        if (int error = find(path, parent, slot))
            return error;
        if (int error = find_folder(path, removed))
            return error;
        if (!removed->is_empty())
            return sys::enotempty;
        if (removed->handles > 0)
            return sys::einuse;
        if (int error = may_remove(*parent, slot))
            return error;
        if (int error = remove_entry(*parent, slot))
            return error;
        folders.erase(removed->cluster);
        return room.free_chain(removed->cluster);
    });
    expect_pass(AFTER_CLOSE);
    return error;
}

int volume::remove_file(std::string_view path) {
    return change([&]() -> int {
        folder_pointer parent;
        int slot;
        if (int error = find(path, parent, slot))
            return error;
        uint32_t cluster = entry_cluster(parent->entry(slot));
        if (parent->entry(slot)[ENTRY_ATTRIBUTES] & FILE_DIRECTORY)
            return sys::eacces;
        if (int error = may_remove(*parent, slot))
            return error;
        if (int error = remove_entry(*parent, slot))
            return error;
        return room.free_chain(cluster);
    });
}

int volume::unlink(std::string_view path) {
    user here(*this);
    int error = here ? remove_file(path) : int(sys::eacces);
    expect_pass(AFTER_CLOSE);
    return error;
}

// Renaming. Within one sector it is one write. Otherwise the new name is made durable before the old one
// goes; until then a node at both places keeps others away.

int volume::start_move(std::string_view from, std::string_view to, node_pointer& moving, place& target) {
    folder_pointer source, destination;
    int slot;
    std::string_view name;
    if (int error = find(from, source, slot))
        return error;
    if (int error = find_parent(to, destination, name))
        return error;
    int present = name.empty() ? -1 : destination->find(name);
    bool same = destination == source && present == slot;
    if (name.empty() || (present >= 0 && !same))
        return sys::eexist;
    if (!is_valid_name(name) ||
        (to.size() > from.size() && to[from.size()] == '/' && str_nicmp(to, from, from.size()) == 0))
        return sys::einval;
    if (int error = may_remove(*source, slot))
        return error;
    const uint8_t* entry = source->entry(slot);
    if (entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY)
        if (auto cached = folders.find(entry_cluster(entry));
            cached != folders.end() && cached->second->handles > 0)
            return sys::einuse;

    // An entry that was erased since the last pass may come back and dispute the new name.
    bool may_replace = destination == source && last_erasure < passes_done;
    if (may_replace && source->insert_over(slot, name) >= 0) {
        last_erasure = passes_begun;
        return raw.write_folder(*source);
    }

    entry_bytes fields;
    std::copy_n(entry, ENTRY, fields.begin());
    int new_slot;
    if (int error = add_entry(*destination, name, fields.data(), new_slot))
        return error;
    if (int error = raw.write_folder(*destination)) {
        destination->erase(new_slot);
        return error;
    }
    moving = std::make_shared<file_node>();
    moving->folder = source->cluster;
    moving->slot = slot;
    moving->exclusive = true;
    target = {destination->cluster, new_slot};
    nodes[{source->cluster, slot}] = nodes[target] = moving;
    return 0;
}

// Without an error from the pass between, the old name goes; else the new one.
int volume::finish_move(const node_pointer& moving, place target, int pass_error) {
    place source{moving->folder, moving->slot};
    place old = pass_error ? target : source;
    nodes.erase(source);
    nodes.erase(target);
    folder_pointer parent, moved;
    if (int error = get_folder(old.first, parent))
        return error;
    std::array<uint8_t, ENTRY> entry;
    std::copy_n(parent->entry(old.second), ENTRY, entry.begin());
    if (int error = remove_entry(*parent, old.second))
        return error;
    if (pass_error || (entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY) == 0 || source.first == target.first)
        return pass_error;
    if (int error = enter(entry.data(), moved))
        return error;
    moved->set_parent(target.first == root() ? 0 : target.first);
    return raw.write_folder(*moved);
}

int volume::rename(std::string_view from, std::string_view to) {
    user here(*this);
    if (!here)
        return sys::eacces;
    node_pointer moving;
    place target;
    int error = change([&] { return start_move(from, to, moving, target); });
    if (moving) {
        int pass_error = sync();
        error = change([&] { return finish_move(moving, target, pass_error); });
    }
    if (!error) // so that a new file may take the old name
        error = sync();
    expect_pass(AFTER_CLOSE);
    return error;
}

// Listing and status

void volume::entry_status(const folder& parent, int slot, sys::file_status& status) const {
    const uint8_t* entry = parent.entry(slot);
    status.mode = mode_of_attributes(entry[ENTRY_ATTRIBUTES]);
    status.size = load<uint32_t>(entry + ENTRY_SIZE);
    status.modified = stamp_time({load<uint16_t>(entry + ENTRY_DATE), load<uint16_t>(entry + ENTRY_TIME)});
    status.first_cluster = entry_cluster(entry);
    if (auto open = nodes.find({parent.cluster, slot}); open != nodes.end() && open->second->changed) {
        status.size = open->second->size;
        status.modified = open->second->modified;
        status.first_cluster = open->second->runs.empty() ? 0 : open->second->runs[0].place.first;
    }
}

void volume::get_status(const file_node& node, sys::file_status& status) {
    std::lock_guard guard(lock);
    folder_pointer parent;
    if (get_folder(node.folder, parent) == 0)
        entry_status(*parent, node.slot, status);
}

int volume::stat(std::string_view path, sys::file_status& status) {
    user here(*this);
    if (!here)
        return sys::eacces;
    status = {};
    status.mode = sys::mode_directory | sys::mode_all_permissions;
    if (path.find_first_not_of('/') == path.npos)
        return 0;
    std::lock_guard guard(lock);
    folder_pointer parent;
    int slot;
    if (int error = find(path, parent, slot))
        return error;
    entry_status(*parent, slot, status);
    return 0;
}

int volume::opendir(std::string_view path, std::unique_ptr<open_folder>& opened) {
    user here(*this);
    if (!here)
        return sys::eacces;
    std::lock_guard guard(lock);
    folder_pointer found;
    if (int error = find_folder(path, found))
        return error;
    ++found->handles;
    opened = make_open_folder(shared_from_this(), found);
    return 0;
}

int volume::next_entry(folder& opened, int& slot, const std::string& pattern, folder_entry& entry) {
    std::lock_guard guard(lock);
    for (int found; (found = opened.next(slot)) >= 0;) {
        slot = found + 1;
        entry.name = opened.name(found);
        if (!pattern.empty() && !fs_wildcard_match(pattern, entry.name))
            continue;
        entry_status(opened, found, entry.status);
        return 0;
    }
    return sys::eeof;
}

void volume::close_folder(folder& opened) {
    std::lock_guard guard(lock);
    --opened.handles;
}

// Open files

int volume::load_node(folder& parent, int slot, bool writes, node_pointer& node) {
    uint8_t* entry = parent.entry(slot);
    uint32_t size = load<uint32_t>(entry + ENTRY_SIZE);
    uint32_t cluster = entry_cluster(entry);
    std::vector<cluster_run> runs;
    int error = size == 0 ? 0 : raw.read_chain(cluster, raw.volume.clusters_for(size), runs);
    if (error && (error != sys::ebadformat || writes))
        return error;
    node = std::make_shared<file_node>();
    node->folder = parent.cluster;
    node->slot = slot;
    node->size = size;
    for (const cluster_run& run : runs)
        add_run(*node, run);
    if (writes && size == 0 && cluster != 0) { // room that another system set aside
        set_entry_cluster(entry, 0);
        parent.touch(slot);
        if (int failure = raw.write_folder(parent))
            return failure;
        return room.free_chain(cluster);
    }
    return 0;
}

int volume::find_node(std::string_view path, uint32_t flags, uint32_t mode, node_pointer& node) {
    bool writes = flags & sys::open_write;
    folder_pointer parent;
    std::string_view name;
    if (int error = find_parent(path, parent, name))
        return error;
    if (name.empty())
        return sys::eacces;
    int slot = parent->find(name);
    if (slot < 0) {
        if ((flags & sys::open_create) == 0)
            return sys::enoent;
        if (!is_valid_name(name))
            return sys::einval;
        entry_bytes fields = new_entry(attributes_of_mode(mode) | FILE_ARCHIVE);
        if (int error = add_entry(*parent, name, fields.data(), slot))
            return error;
    } else {
        uint8_t attributes = parent->entry(slot)[ENTRY_ATTRIBUTES];
        if ((flags & sys::open_create) && (flags & sys::open_exclusive))
            return sys::eexist;
        if ((attributes & FILE_DIRECTORY) || (writes && (attributes & FILE_READ_ONLY)))
            return sys::eacces;
    }

    bool alone = flags & sys::open_exclusive_share;
    auto open = nodes.find({parent->cluster, slot});
    if (open != nodes.end()) {
        node = open->second;
        if (alone || node->exclusive || (writes && node->has_writer))
            return sys::ebusy;
    } else {
        if (int error = load_node(*parent, slot, writes, node))
            return error;
        nodes[{parent->cluster, slot}] = node;
    }
    ++node->users;
    node->has_writer |= writes;
    node->exclusive = alone;
    return 0;
}

int volume::open_node(std::string_view path, uint32_t flags, uint32_t mode, node_pointer& node) {
    auto operation = [&] { return find_node(path, flags, mode, node); };
    if ((flags & (sys::open_write | sys::open_create)) == 0) {
        std::lock_guard guard(lock);
        return operation();
    }
    int error = change(operation);
    if (!error && (flags & sys::open_write) && (flags & sys::open_truncate) && node->size > 0) {
        error = cut(*node, 0);
        if (error)
            close(*node, true);
    }
    return error;
}

int volume::open(std::string_view path, uint32_t flags, uint32_t mode, std::unique_ptr<open_file>& file) {
    user here(*this);
    if (!here)
        return sys::eacces;
    node_pointer node;
    int error = open_node(path, flags, mode, node);
    if (!error)
        file = make_open_file(shared_from_this(), std::move(node), flags & sys::open_write);
    return error;
}

void volume::add_run(file_node& node, cluster_run run) {
    std::lock_guard guard(node.runs_lock);
    if (!node.runs.empty() && node.runs.back().place.end() == run.first)
        node.runs.back().place.count += run.count;
    else
        node.runs.push_back({node.clusters(), run});
}

// Puts clusters that were held behind the file's last one.
int volume::chain(file_node& node, cluster_run run) {
    if (int error = raw.entries.set_run(run, LAST))
        return error;
    room.use(run.count);
    if (!node.runs.empty()) {
        uint32_t last = node.runs.back().place.end() - 1;
        uint32_t behind;
        if (int error = raw.entries.get(last, behind))
            return error;
        if (int error = raw.entries.set(last, run.first))
            return error;
        if (behind != LAST) // more than the file's size needs: room that another system set aside
            if (int error = room.free_chain(behind))
                return error;
    }
    add_run(node, run);
    return 0;
}

int volume::grow(file_node& node, uint32_t clusters) {
    return change([&]() -> int {
        while (node.clusters() < clusters) {
            uint32_t missing = clusters - node.clusters();
            if (node.held.count == 0) {
                uint32_t ahead = std::min(node.clusters(), MOST_HELD / raw.volume.cluster_size());
                node.held =
                    room.hold(std::max(missing, ahead), node.runs.empty() ? 0 : node.runs.back().place.end());
            }
            if (node.held.count == 0)
                return no_room();
            cluster_run run{node.held.first, std::min(missing, node.held.count)};
            node.held = {run.end(), node.held.count - run.count};
            if (int error = chain(node, run))
                return error;
        }
        return 0;
    });
}

int volume::grow_in_one_run(file_node& node, int64_t bytes, int64_t position) {
    const geometry& volume = raw.volume;
    int64_t size = int64_t(node.size) + bytes;
    if (bytes <= 0 || size > MAX_FILE_SIZE)
        return bytes <= 0 ? sys::einval : sys::enospc;
    uint32_t count = volume.clusters_for(uint64_t(size)) - node.clusters();
    uint32_t first = node.runs.empty() ? 2 : node.runs.back().place.end();
    if (position >= 0) {
        int64_t from_data = std::max<int64_t>(0, position - volume.cluster_place(2));
        first = uint32_t(std::min<int64_t>(from_data + volume.cluster_size() - 1, INT64_C(1) << 40) /
                         volume.cluster_size()) +
                2;
    }
    return change([&]() -> int {
        room.give_back(std::exchange(node.held, {}));
        if (count > 0) {
            cluster_run run = room.hold_whole(count, first, position >= 0);
            if (run.count == 0)
                return no_room();
            if (int error = chain(node, run))
                return error;
        }
        node.size = uint32_t(size);
        node.modified = now();
        node.changed = true;
        return 0;
    });
}

// Keeps the clusters that this size needs. The entry goes first, so that it never points to free ones.
int volume::cut(file_node& node, uint32_t size) {
    std::lock_guard alone(node.content);
    return change([&]() -> int {
        uint32_t kept = raw.volume.clusters_for(size);
        uint32_t behind = node.runs.empty() ? 0 : node.runs[0].place.first;
        {
            std::lock_guard guard(node.runs_lock);
            while (!node.runs.empty() && node.runs.back().at >= kept)
                node.runs.pop_back();
            if (!node.runs.empty())
                node.runs.back().place.count =
                    std::min(node.runs.back().place.count, kept - node.runs.back().at);
        }
        node.size = size;
        node.modified = now();
        room.give_back(std::exchange(node.held, {}));
        folder_pointer parent;
        if (int error = get_folder(node.folder, parent))
            return error;
        if (int error = save_entry(node))
            return error;
        if (int error = raw.write_folder(*parent))
            return error;
        if (!node.runs.empty()) {
            uint32_t last = node.runs.back().place.end() - 1;
            if (int error = raw.entries.get(last, behind))
                return error;
            if (int error = raw.entries.set(last, LAST))
                return error;
        }
        return room.free_chain(behind);
    });
}

int volume::save_entry(file_node& node) {
    folder_pointer parent;
    if (int error = get_folder(node.folder, parent))
        return error;
    if (int error = raw.entries.flush())
        return error;
    node.changed = false;
    uint8_t* entry = parent->entry(node.slot);
    stamp time = make_stamp(node.modified);
    set_entry_cluster(entry, node.runs.empty() ? 0 : node.runs[0].place.first);
    store(entry + ENTRY_SIZE, node.size.load());
    store(entry + ENTRY_TIME, time.time);
    store(entry + ENTRY_DATE, time.date);
    store(entry + ENTRY_ACCESSED_DATE, time.date);
    entry[ENTRY_ATTRIBUTES] |= FILE_ARCHIVE;
    parent->touch(node.slot);
    return 0;
}

int volume::close(file_node& node, bool writer) {
    bool surplus = writer && node.clusters() > raw.volume.clusters_for(node.size);
    int error = surplus ? cut(node, node.size) : 0; // a write failed behind them
    std::lock_guard guard(lock);
    if (writer) {
        room.give_back(std::exchange(node.held, {}));
        folder_pointer parent;
        if (!error && node.changed)
            error = save_entry(node);
        if (!error)
            error = get_folder(node.folder, parent);
        if (!error)
            error = raw.write_folder(*parent);
        node.has_writer = false;
        expect_pass(AFTER_CLOSE);
    }
    node.exclusive = false;
    if (--node.users == 0)
        nodes.erase({node.folder, node.slot});
    return error;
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
    case FS_CREATE_CONTIGUOUS:
    case FS_CREATE_CONTIGUOUS_OLD:
        return -create_contiguous(path, *static_cast<contiguous_request*>(argument));
    default:
        return -sys::enotsup;
    }
}

} // namespace fat
