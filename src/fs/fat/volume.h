#pragma once

// A mounted FAT volume.
//
// Everything that is closed is on the disk, written in an order that leaves at worst clusters nobody uses. A
// pass of the volume's own thread makes it durable soon afterwards. A power cut may forget any part of what
// was written since the last pass; so what a pass has not seen yet is neither given out again nor built upon:
// clusters freed since then rest, folders grow into clusters that were cleared before, and a name that moves
// is durable at its new place before the old one goes. check_volume() mends what a cut left behind.

#include "fs/fat/cache.h"
#include "fs/fat/disk.h"
#include "fs/fat/space.h"
#include "fs/filesys.h"
#include "os/task.h"

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <utility>
#include <vector>

namespace fat {

struct file_run {
    uint32_t at = 0; // clusters of the file before it
    cluster_run place;
};

// A file that somebody has open. The volume's lock guards what has none of its own.
struct file_node {
    uint32_t folder = 0;
    int slot = 0;
    int users = 0;
    bool has_writer = false;
    bool exclusive = false;
    cluster_run held; // for its growth

    std::atomic<bool> changed = false; // its entry is behind
    std::atomic<int64_t> modified = 0;
    std::atomic<uint32_t> size = 0;

    std::shared_mutex content; // shared while data moves, exclusive to cut the file
    std::mutex runs_lock;      // to change them takes the volume's lock too
    std::vector<file_run> runs;

    uint32_t clusters() const { return runs.empty() ? 0 : runs.back().at + runs.back().place.count; }
};

class volume final : public file_system, public std::enable_shared_from_this<volume> {
  public:
    static int mount(const std::string& device, std::shared_ptr<file_system>& result);
    ~volume() override { unmount(); }

    int unmount() override;
    int write_error() const override { return raw.write_error; }
    bool is_full() const override {
        constexpr int64_t LEAST_ROOM = 1 << 20; // for settings that are replaced, and logs
        return int64_t(room.free_clusters()) * raw.volume.cluster_size() < LEAST_ROOM;
    }
    int open(std::string_view path, uint32_t flags, uint32_t mode, std::unique_ptr<open_file>& file) override;
    int opendir(std::string_view path, std::unique_ptr<open_folder>& opened) override;
    int stat(std::string_view path, sys::file_status& status) override;
    int unlink(std::string_view path) override;
    int mkdir(std::string_view path, uint32_t mode) override;
    int rmdir(std::string_view path) override;
    int rename(std::string_view from, std::string_view to) override;
    int replace(std::string_view from, std::string_view to) override;
    int64_t control(std::string_view path, uint32_t command, void* argument) override;

    // Keeps the device open, for one call. False after unmount().
    class user {
      public:
        explicit user(volume& owner) : held(owner.users), valid(!owner.gone) {}
        explicit operator bool() const { return valid; }

      private:
        std::shared_lock<std::shared_mutex> held;
        bool valid;
    };

    // For its open files and folders, which are users
    const disk& media() const { return raw; }
    int grow(file_node& node, uint32_t clusters);
    int grow_in_one_run(file_node& node, int64_t bytes, int64_t position);
    int cut(file_node& node, uint32_t size);
    int close(file_node& node, bool writer);
    int sync();
    void expect_pass(std::chrono::milliseconds delay = std::chrono::milliseconds(200));
    void get_status(const file_node& node, sys::file_status& status);
    int next_entry(folder& opened, int& slot, const std::string& pattern, folder_entry& entry);
    void close_folder(folder& opened);

  private:
    using folder_pointer = std::shared_ptr<folder>;
    using node_pointer = std::shared_ptr<file_node>;
    using place = std::pair<uint32_t, int>; // folder and slot

    static constexpr int AFTER_PASS = -1; // from an operation: a pass will make room, try again then
    int change(const std::function<int()>& operation);
    int mark_in_use();
    int mark_clean(uint64_t seen);
    int write_back();
    std::chrono::milliseconds keep_durable();
    std::chrono::milliseconds mend();

    // fat_names.cpp
    int enter(const uint8_t* entry, folder_pointer& found);
    int find_parent(std::string_view path, folder_pointer& parent, std::string_view& name);
    int find(std::string_view path, folder_pointer& parent, int& slot);
    int find_folder(std::string_view path, folder_pointer& found);
    int add_entry(folder& parent, std::string_view name, const uint8_t* fields, int& slot);
    int grow_folder(folder& parent);
    int remove_entry(folder& parent, int slot);
    int may_remove(const folder& parent, int slot) const;
    void entry_status(const folder& parent, int slot, sys::file_status& status) const;
    int start_move(std::string_view from, std::string_view to, node_pointer& moving, place& target);
    int finish_move(const node_pointer& moving, place target, int pass_error);
    int remove_file(std::string_view path);
    int start_replacing(std::string_view from, std::string_view to, entry_bytes& nameless, place& target);
    int swap_files(entry_bytes& nameless, place target);
    uint32_t root() const { return raw.volume.root_cluster; } // 0: it has a fixed place

    // fat_nodes.cpp
    int open_node(std::string_view path, uint32_t flags, uint32_t mode, node_pointer& node);
    int find_node(std::string_view path, uint32_t flags, uint32_t mode, node_pointer& node);
    int load_node(folder& parent, int slot, bool writes, node_pointer& node);
    int save_entry(file_node& node);
    void add_run(file_node& node, cluster_run run);
    int chain(file_node& node, cluster_run run);
    int no_room();

    int create_contiguous(std::string_view path, contiguous_request& request);
    int set_attributes(std::string_view path, uint32_t attributes);
    int set_modified(std::string_view path, int64_t time);
    int get_parameter(volume_parameter& parameter);

    disk raw;
    std::string device_name;

    std::shared_mutex users;       // exclusive to unmount
    std::atomic<bool> gone = true; // but for the time between mount() and unmount()

    std::mutex lock; // everything from here on, but never while waiting for the device to be durable
    space room;
    std::map<place, node_pointer> nodes;
    folder_cache folders{raw};
    bool in_use = false; // and marked so on disk
    int64_t passes_begun = 0;
    int64_t passes_done = 0;   // what was written before this one began is durable
    int64_t last_erasure = -1; // of a name: the pass that had begun

    std::mutex marking;
    std::atomic<uint64_t> changes = 0;
    uint64_t durable_changes = 0; // for the task alone
    soon_task passes;
};

// Mends a volume that was in use when it was last seen: chains, sizes, names, copies of the table.
int check_volume(disk& damaged);

} // namespace fat
