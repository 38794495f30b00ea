// Mends a volume after a power cut or an unplugged drive: every cluster belongs to one file, every size fits
// its chain, and what belongs to nobody is free.

#include "base/bytes.h"
#include "base/errors.h"
#include "fs/fat/volume.h"
#include "os/log.h"

#include <algorithm>
#include <vector>

namespace fat {

namespace {

class checker {
  public:
    explicit checker(disk& damaged)
        : raw(damaged), owned(damaged.volume.last_cluster + 1), begins_file(owned.size()) {}
    int run();

  private:
    struct found_folder {
        uint32_t cluster;
        uint32_t parent;
    };

    uint32_t most_in_folder() const {
        return std::max(1u, MAX_FOLDER_ENTRIES * ENTRY / raw.volume.cluster_size());
    }
    int is_of_other_chain(uint32_t cluster, uint32_t next, bool& result);
    int claim(uint32_t first, uint32_t most, uint32_t& count);
    int check_folder(found_folder at);
    int check_subfolder(folder& parent, int slot);
    int check_entries(folder& checked, bool short_names, int (checker::*check)(folder&, int));
    int check_again(uint32_t cluster, bool short_names, int (checker::*check)(folder&, int));
    int check_file(folder& parent, int slot);
    int looks_like_folder(uint32_t cluster, bool& result) const;
    int clear_names(uint32_t cluster); // in its first sector
    void check_dots(folder& checked, uint32_t parent);
    void drop_twins(folder& checked);
    void drop_stray_pieces(folder& checked);
    int free_unowned();
    void drop(folder& parent, int slot);

    disk& raw;
    std::vector<bool> owned;
    std::vector<bool> begins_file; // and so belongs to no other
    std::vector<found_folder> folders;
    uint32_t mended = 0;
    uint32_t freed = 0;
};

// Where two chains meet, the one that comes from the cluster before goes on.
int checker::is_of_other_chain(uint32_t cluster, uint32_t next, bool& result) {
    uint32_t after_neighbour = FREE;
    int error = next != cluster + 1 && raw.volume.is_cluster(next) && next > 2
                    ? raw.entries.get(next - 1, after_neighbour)
                    : 0;
    result = after_neighbour == next || (raw.volume.is_cluster(next) && begins_file[next]);
    return error;
}

// Takes the clusters of a chain for one owner and ends it where it stops making sense.
int checker::claim(uint32_t first, uint32_t most, uint32_t& count) {
    count = 0;
    uint32_t last = 0;
    uint32_t cluster = first;
    bool ends = false;
    while (!ends && count < most && raw.volume.is_cluster(cluster) && !owned[cluster]) {
        uint32_t next;
        if (int error = raw.entries.get(cluster, next))
            return error;
        if (next == FREE || next == BAD)
            break;
        owned[cluster] = true;
        if (int error = is_of_other_chain(cluster, next, ends))
            return error;
        last = cluster;
        cluster = next;
        ++count;
    }
    if (last == 0 || cluster == LAST)
        return 0;
    ++mended;
    return raw.entries.set(last, LAST);
}

void checker::drop(folder& parent, int slot) {
    parent.erase(slot);
    ++mended;
}

void checker::check_dots(folder& checked, uint32_t parent) {
    constexpr char dots[2][12] = {".          ", "..         "};
    uint32_t clusters[2] = {checked.cluster, parent};
    for (int slot : {0, 1}) {
        uint8_t* entry = checked.entry(slot);
        if (std::equal(dots[slot], dots[slot] + 11, entry) && entry[ENTRY_ATTRIBUTES] == FILE_DIRECTORY &&
            entry_cluster(entry) == clusters[slot])
            continue;
        std::fill_n(entry, ENTRY, uint8_t(0));
        std::copy_n(dots[slot], 11, entry);
        entry[ENTRY_ATTRIBUTES] = FILE_DIRECTORY;
        store(entry + ENTRY_DATE, make_stamp(0).date);
        set_entry_cluster(entry, clusters[slot]);
        checked.touch(slot);
        ++mended;
    }
}

void checker::drop_stray_pieces(folder& checked) {
    int handled = 0;
    for (int slot = checked.next(0); handled < checked.slots_in_use(); slot = checked.next(slot + 1)) {
        int end = slot < 0 ? checked.slots_in_use() : checked.first_slot(slot);
        for (; handled < end; ++handled) {
            uint8_t* entry = checked.entry(handled);
            uint8_t& attributes = entry[ENTRY_ATTRIBUTES];
            if (entry[0] == ENTRY_DELETED || (attributes & FILE_LABEL) == 0)
                continue;
            if (load<uint16_t>(entry + ENTRY_CLUSTER) != 0) // neither a piece nor a label has a cluster
                attributes &= uint8_t(~FILE_LABEL);
            else if ((attributes & ATTRIBUTES_PIECE) != FILE_LABEL)
                entry[0] = ENTRY_DELETED;
            else
                continue;
            checked.touch(handled);
            ++mended;
        }
        handled = slot + 1;
        if (slot < 0)
            return;
    }
}

// A file that was replaced may be there twice: the later one counts.
void checker::drop_twins(folder& checked) {
    auto time = [&](int slot) {
        const uint8_t* entry = checked.entry(slot);
        return uint32_t(load<uint16_t>(entry + ENTRY_DATE)) << 16 | load<uint16_t>(entry + ENTRY_TIME);
    };
    for (int slot = checked.next(0); slot >= 0; slot = checked.next(slot + 1)) {
        int dropped = -1;
        for (int twin; dropped != slot && (twin = checked.find_twin(slot)) > slot;) {
            dropped = time(twin) > time(slot) ? slot : twin;
            drop(checked, dropped);
        }
    }
}

// A folder begins with its own two entries, or with nothing when it was new.
int checker::looks_like_folder(uint32_t cluster, bool& result) const {
    std::array<uint8_t, SECTOR> sector;
    int error = raw.read(raw.volume.cluster_place(cluster), sector.data(), sector.size());
    result = sector[0] == '.' || sector[0] == ENTRY_END;
    return error;
}

int checker::clear_names(uint32_t cluster) {
    std::array<uint8_t, SECTOR> sector{};
    for (size_t at = 0; at < SECTOR; at += ENTRY)
        sector[at] = ENTRY_DELETED;
    return raw.write(raw.volume.cluster_place(cluster), sector.data(), sector.size());
}

int checker::check_subfolder(folder& parent, int slot) {
    uint8_t* entry = parent.entry(slot);
    uint32_t cluster = entry_cluster(entry);
    bool is_folder = entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY;
    if (is_folder && raw.volume.is_cluster(cluster)) {
        if (int error = looks_like_folder(cluster, is_folder))
            return error;
        if (!is_folder && load<uint32_t>(entry + ENTRY_SIZE) != 0) { // a file: folders tell no size
            entry[ENTRY_ATTRIBUTES] &= uint8_t(~FILE_DIRECTORY);
            parent.touch(slot);
            ++mended;
        } else if (!is_folder) { // one that has lost its first names
            if (int error = clear_names(cluster))
                return error;
            is_folder = true;
            ++mended;
        }
    }
    if (!is_folder) {
        if (raw.volume.is_cluster(cluster))
            begins_file[cluster] = true;
        return 0;
    }
    uint32_t count = 0;
    if (int error = claim(cluster, most_in_folder(), count))
        return error;
    if (count == 0)
        drop(parent, slot);
    else
        folders.push_back({cluster, parent.cluster});
    return 0;
}

int checker::check_folder(found_folder at) {
    folder checked;
    if (int error = raw.read_folder(at.cluster, checked))
        return error;
    if (at.cluster != at.parent) // not the root
        check_dots(checked, at.parent == raw.volume.root_cluster ? 0 : at.parent);
    drop_stray_pieces(checked);
    drop_twins(checked);
    return check_entries(checked, false, &checker::check_subfolder);
}

// A name on its way from or to another sector may have lost its long form there. So whole names come first
// in all folders, and where two entries lead to the same clusters the whole one keeps them.
int checker::check_entries(folder& checked, bool short_names, int (checker::*check)(folder&, int)) {
    for (int slot = checked.next(0); slot >= 0; slot = checked.next(slot + 1))
        if ((checked.first_slot(slot) == slot) == short_names)
            if (int error = (this->*check)(checked, slot))
                return error;
    return raw.write_folder(checked);
}

int checker::check_file(folder& parent, int slot) {
    uint8_t* entry = parent.entry(slot);
    if (entry[ENTRY_ATTRIBUTES] & FILE_DIRECTORY)
        return 0;
    uint32_t cluster = entry_cluster(entry);
    uint32_t size = load<uint32_t>(entry + ENTRY_SIZE);
    uint32_t needed = raw.volume.clusters_for(size);
    uint32_t count = 0;
    if (int error = claim(cluster, needed, count))
        return error;
    if (count == needed && (size > 0 || cluster == 0))
        return 0;
    if (count == 0 && size > 0) { // never finished, or on its way out
        drop(parent, slot);
        return 0;
    }
    store(entry + ENTRY_SIZE,
          uint32_t(std::min<uint64_t>(size, uint64_t(count) * raw.volume.cluster_size())));
    if (count == 0)
        set_entry_cluster(entry, 0);
    parent.touch(slot);
    ++mended;
    return 0;
}

int checker::check_again(uint32_t cluster, bool short_names, int (checker::*check)(folder&, int)) {
    folder checked;
    int error = raw.read_folder(cluster, checked);
    return error ? error : check_entries(checked, short_names, check);
}

int checker::free_unowned() {
    int result = 0;
    bool chains_meet;
    auto free_run = [&](cluster_run run) {
        for (uint32_t cluster = run.first; cluster < run.end() && !result; ++cluster) {
            uint32_t value = FREE;
            if (!owned[cluster])
                result = raw.entries.get(cluster, value);
            if (value != FREE && value != BAD) {
                result = raw.entries.set(cluster, FREE);
                ++freed;
            }
        }
    };
    int error = raw.entries.scan(free_run, chains_meet);
    return error ? error : result;
}

int checker::run() {
    if (int error = raw.write_state(true)) // until it is mended
        return error;
    if (int error = raw.sync())
        return error;
    uint32_t root = raw.volume.root_cluster;
    uint32_t count = 0;
    if (int error = root == 0 ? 0 : claim(root, most_in_folder(), count))
        return error;
    folders.push_back({root, root});
    for (size_t whole = 0, cut_short = 0; cut_short < folders.size();) {
        bool is_new = whole < folders.size();
        found_folder next = folders[is_new ? whole++ : cut_short++];
        if (int error =
                is_new ? check_folder(next) : check_again(next.cluster, true, &checker::check_subfolder))
            return error;
    }
    for (bool short_names : {false, true})
        for (const found_folder& checked : folders)
            if (int error = check_again(checked.cluster, short_names, &checker::check_file))
                return error;
    if (int error = raw.entries.flush())
        return error;
    if (int error = free_unowned())
        return error;
    if (int error = raw.entries.set_media(raw.volume.media))
        return error;
    if (int error = raw.entries.set_not_in_use())
        return error;
    if (int error = raw.entries.flush())
        return error;
    if (int error = raw.entries.repair_copies())
        return error;
    log_printf(LOG_DEBUG, "FATCHECK: %s was in use, %u entries mended, %u clusters freed\n",
               raw.device.name(), mended, freed);
    return raw.sync();
}

} // namespace

int check_volume(disk& damaged) {
    return checker(damaged).run();
}

} // namespace fat
