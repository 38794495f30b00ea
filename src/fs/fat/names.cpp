// The names of a volume: paths, making, removing and renaming files and folders, and what is told of them.

#include "base/bytes.h"
#include "base/errors.h"
#include "base/text.h"
#include "fs/fat/file.h"
#include "fs/fat/volume.h"
#include "fs/paths.h"
#include "unit/unitclock.h"

#include <algorithm>

namespace fat {

int volume::enter(const uint8_t* entry, folder_pointer& found) {
    uint32_t cluster = entry_cluster(entry);
    if ((entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY) == 0)
        return sys::enotdir;
    return cluster == 0 || cluster == root() ? int(sys::ebadformat) : folders.get(cluster, found);
}

// The folder that holds the path's last name.
int volume::find_parent(std::string_view path, folder_pointer& parent, std::string_view& name) {
    if (int error = folders.get(root(), parent))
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
        return folders.get(root(), found);
    folder_pointer parent;
    int slot;
    if (int error = find(path, parent, slot))
        return error;
    return enter(parent->entry(slot), found);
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

        entry_bytes fields = new_entry(attributes_of_mode(mode) | FILE_DIRECTORY, time_current_secs());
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
        folders.add(std::move(made));
        set_entry_cluster(parent->entry(slot), cluster);
        return raw.write_folder(*parent);
    });
    expect_pass();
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
        folders.forget(removed->cluster);
        return room.free_chain(removed->cluster);
    });
    expect_pass();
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
    expect_pass();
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
        if (const folder* loaded = folders.find_loaded(entry_cluster(entry)); loaded && loaded->handles > 0)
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
    if (int error = folders.get(old.first, parent))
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
    expect_pass();
    return error;
}

// Replacing. First the new file loses its name, then the old one's leads to it, and then the old clusters go:
// each step is durable before the next one. So at any moment the name leads to a whole file.

int volume::start_replacing(std::string_view from, std::string_view to, entry_bytes& nameless,
                            place& target) {
    folder_pointer source, destination;
    int slot, old_slot;
    if (int error = find(from, source, slot))
        return error;
    if (int error = find(to, destination, old_slot))
        return error;
    target = {destination->cluster, old_slot};
    const uint8_t *entry = source->entry(slot), *old = destination->entry(old_slot);
    if (entry == old || (entry[ENTRY_ATTRIBUTES] | old[ENTRY_ATTRIBUTES]) & FILE_DIRECTORY)
        return sys::eacces;
    if (int error = may_remove(*source, slot))
        return error;
    if (int error = may_remove(*destination, old_slot))
        return error;
    std::copy_n(entry, ENTRY, nameless.begin());
    if (int error = remove_entry(*source, slot))
        return error;
    nodes[target] = std::make_shared<file_node>();
    nodes[target]->exclusive = true; // keeps others away
    return 0;
}

// Afterwards it is the old file that has no name.
int volume::swap_files(entry_bytes& nameless, place target) {
    folder_pointer parent;
    if (int error = folders.get(target.first, parent))
        return error;
    uint8_t* entry = parent->entry(target.second);
    const auto swap = [&] {
        std::swap(entry[ENTRY_ATTRIBUTES], nameless[ENTRY_ATTRIBUTES]);
        std::swap_ranges(nameless.begin() + ENTRY_CREATED_TIME, nameless.end(), entry + ENTRY_CREATED_TIME);
        parent->touch(target.second);
    };
    swap();
    const int error = raw.write_folder(*parent);
    if (error)
        swap();
    return error;
}

int volume::replace(std::string_view from, std::string_view to) {
    sys::file_status status;
    if (stat(to, status) == sys::enoent)
        return rename(from, to);
    user here(*this);
    if (!here)
        return sys::eacces;
    entry_bytes nameless;
    place target;
    if (int error = change([&] { return start_replacing(from, to, nameless, target); }))
        return error;
    int error = sync();
    if (!error)
        error = change([&] { return swap_files(nameless, target); });
    if (!error)
        error = sync();
    {
        std::lock_guard guard(lock);
        nodes.erase(target);
    }
    if (!error) // else they are freed when the volume is mended
        error = change([&] { return room.free_chain(entry_cluster(nameless.data())); });
    expect_pass();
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
    if (folders.get(node.folder, parent) == 0)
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

} // namespace fat
