// The open files of a volume: how they find their clusters, grow, are cut and leave their entry behind.

#include "base/bytes.h"
#include "base/errors.h"
#include "fs/fat/file.h"
#include "fs/fat/volume.h"
#include "unit/unitclock.h"

#include <algorithm>

namespace fat {

namespace {

constexpr uint32_t MOST_HELD = 8 << 20; // bytes for one growing file

} // namespace

int volume::no_room() {
    bool gave_back = false;
    for (auto& [_, node] : nodes) {
        gave_back |= node->held.count != 0;
        room.give_back(std::exchange(node->held, {}));
    }
    return gave_back || room.is_resting() ? AFTER_PASS : int(sys::enospc);
}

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
        entry_bytes fields = new_entry(attributes_of_mode(mode) | FILE_ARCHIVE, time_current_secs());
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
        int64_t clusters = from_data / volume.cluster_size() + (from_data % volume.cluster_size() != 0);
        first = 2 + uint32_t(std::min<int64_t>(clusters, volume.last_cluster));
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
        node.modified = time_current_secs();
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
        node.modified = time_current_secs();
        room.give_back(std::exchange(node.held, {}));
        folder_pointer parent;
        if (int error = folders.get(node.folder, parent))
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
    if (int error = folders.get(node.folder, parent))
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
            error = folders.get(node.folder, parent);
        if (!error)
            error = raw.write_folder(*parent);
        node.has_writer = false;
        expect_pass();
    }
    node.exclusive = false;
    if (--node.users == 0)
        nodes.erase({node.folder, node.slot});
    return error;
}

} // namespace fat
