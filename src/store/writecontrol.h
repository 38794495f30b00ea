#pragma once

// How one record domain is written: the recorder's thread copies blocks into the open partition, the task
// "WRITE_PAR" commits what has gathered, and the task "OPEN_PAR" opens partitions in time and closes full
// ones.

#include "os/task.h"
#include "store/openpartition.h"
#include "store/rotation.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <optional>
#include <vector>

template <class T> std::span<const uint8_t> bytes_of(const T& header) {
    return {reinterpret_cast<const uint8_t*>(&header), sizeof header};
}

struct write_control {
    using partition_pointer = std::shared_ptr<open_partition>;
    using arrival = std::chrono::steady_clock; // pictures come in the host's time

    write_control(domain_number of, bool opens_ahead) : domain(of), look_ahead(opens_ahead) {}

    const domain_number domain;
    const bool look_ahead;

    void start();
    void close();

    int store(std::span<const uint8_t> header, std::span<const uint8_t> content, int32_t time);
    int store_layout(const layout_header& header, std::span<const uint8_t> content);
    int store_text();
    int flush();
    bool move_on();                      // and waits until what was written is closed
    void close_old(int32_t now);         // when an age limit wants it
    void leave(const realm_pointer& of); // writes nothing more into this realm
    void set_xml(const std::string& text);
    int64_t space();

    partition_place writing_in(bool previous);
    write_losses get_losses();
    // Blocks have come for some seconds, and no disk took one. Asked every second
    bool is_stuck(arrival::time_point now = arrival::now());

  private:
    using partition_list = std::deque<partition_pointer>;
    using guard = std::unique_lock<std::mutex>;

    // With the lock held
    write_result make_room(guard& held, size_t size, size_t text, int32_t time);
    void take_next(size_t size);
    bool is_old(int32_t time) const;
    void begin_recording(open_partition& begun, partition_place before, int32_t time);
    void leave_current();
    size_t gathered() const;
    int uncommitted() const; // blocks that no disk has taken
    bool is_waiting(arrival::time_point now) const;
    partition_list all_on(const realm_pointer& of) const;
    void count_result(write_result result);

    // Of the task that commits
    soon_task::duration commit_all();
    bool commit(const partition_pointer& partition, bool with_index);
    void replace(const partition_pointer& failed);

    // Of the task that opens and closes
    soon_task::duration open_and_close();
    bool open_ahead();
    bool close_next();
    bool close(open_partition& partition);

    std::mutex lock; // guards what follows
    std::condition_variable changed;
    partition_pointer current; // takes the blocks
    partition_list ahead;      // opened, and not touched
    partition_list full;       // not all of it is on the disk
    partition_list done;       // to be closed
    partition_pointer closing;
    partition_place previous;
    std::vector<partition_change> changes; // to be told
    bool resumed = false;                  // the recording before the start has been looked at
    bool ending = false;
    int flushes_wanted = 0;
    int flushes_done = 0;
    int flush_result = 0;
    write_losses losses;
    std::optional<arrival::time_point> waiting_since; // for a disk to take any of the blocks
    arrival::time_point last_came;
    arrival::time_point last_look; // of somebody who asked whether it is stuck
    bool refused = false;          // a block, or a write to a disk, and none has been taken since
    bool warned = false;
    std::string xml;
    std::map<uint32_t, std::vector<uint8_t>> layouts; // the latest of each output, with its header

    soon_task committer;
    soon_task opener;
};
