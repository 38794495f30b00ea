#pragma once

// A partition in a writer's hands, from the moment it is taken until it is closed or given back.

#include "os/clock.h"
#include "store/partition.h"
#include "store/realms.h"

#include <cstdint>
#include <memory>
#include <string>

class open_partition {
  public:
    // The one whose turn it is, opened but not touched; null when none can be had.
    static std::shared_ptr<open_partition> next(domain_number domain);
    static std::shared_ptr<open_partition> at(const realm_pointer& from, int number); // already taken
    // One that was taken and holds recordings, to go on behind them, or to close it; null when it is
    // complete, empty or can't be read. The realm knows then what it holds.
    static std::shared_ptr<open_partition> recover(const realm_pointer& from, int number);
    ~open_partition();

    const realm_pointer of;
    const int file;
    partition_writer writer;

    // For the writer's control
    size_t waiting = 0; // bytes that the disk has yet to take
    bool took_text = false;
    bool has_text = false; // there was room for it
    os_clock::time_point next_try;

    partition_place place() const { return {of->number, file}; }
    bool is_begun() const { return begun; }
    bool is_committed() const { return committed; }
    bool is_announced() const { return announced; }
    bool is_given_up() const { return given_up; }
    int32_t first_time() const { return oldest; }
    int32_t last_time() const { return newest; }
    bool held_nothing_since(int32_t time) const; // before it was begun
    bool has_room(size_t stored) const;

    // Memory only. The first block begins the partition: false when it is no longer free.
    bool begin(int32_t time);
    bool clock_has_jumped(int32_t time) const; // so that this block belongs to another partition
    int write(std::span<const uint8_t> header, std::span<const uint8_t> content, int32_t time);

    // With files, and one at a time. False: try again, or give up.
    bool commit(bool with_index = false);
    uint32_t take_stored();  // pictures since the last call that would be found again after a power cut
    bool has_failed() const; // often enough to go on in another one
    void give_up();          // what it held before is found again, unless something new is in it
    bool close();            // true when all that it holds is durable; else try again, or it has failed

  private:
    open_partition(realm_pointer from, int number);
    void restore();
    void count_fault();
    void publish(const partition_span& span, bool complete);

    partition_state before; // what it held when it was begun
    bool begun = false;
    bool announced = false; // the control file tells that it is being written
    bool committed = false;
    bool resumed = false; // and nothing written since
    bool faulty = false;
    bool given_up = false;
    bool host_is_full = false; // said the last failure
    uint32_t counted = 0;      // pictures
    int faults = 0;            // commits that failed, one after the other
    int32_t oldest = 0;
    int32_t newest = 0;
    int64_t clock = 0;
};
