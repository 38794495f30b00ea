#pragma once

// Disks: image files or block devices of the host, in the bays of the unit. A person puts them in and takes
// them out: hard disks and the card with the command "disk" of board.sock, USB drives by moving image files
// into and out of a folder, or as drives of the host to which links in that folder lead.

#include "board/hostfile.h"
#include "board/undolog.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <string>
#include <vector>

class disk_image {
  public:
    // The file is locked against other units. Null when it can't be used; the problem is told as the end of a
    // sentence. There is one, too, when it can only be read: each write then asks the host again.
    static std::shared_ptr<disk_image> open(const std::string& file, std::string& problem,
                                            int64_t most = INT64_MAX);
    ~disk_image();

    int64_t size() const { return bytes; }
    bool is_at(const std::string& path) const { return file.is_at(path); }

    // Bytes moved, fewer at the end of the disk; -1 when it fails or was taken out, HOST_IS_FULL when the
    // host has no room for what was never written before. From several threads at once.
    static constexpr int64_t HOST_IS_FULL = -2;
    int64_t read(int64_t position, void* buffer, size_t length);
    int64_t write(int64_t position, const void* data, size_t length);
    bool sync(); // what was written before is durable

    bool is_present() const { return present; }
    void take_out(); // the file is free for others
    void fail_writes(int count) { writes_to_fail = count; }
    void shorten_writes(int count) { writes_to_shorten = count; }
    void damage(int64_t sector, int64_t count); // they can't be read until they are written again
    size_t unreadable_sectors();

    // What a drive tells of its health: nothing, until a person has it say something with the command "disk".
    std::atomic<int> temperature = 0;
    std::atomic<bool> failing = false;

    // Forgets a part of what is not yet durable, another one for each seed; nothing works afterwards.
    void cut_power(uint32_t seed);

  private:
    explicit disk_image(host_file&& image);
    size_t part_within(int64_t position, size_t length) const;
    bool can_be_written();
    int64_t write_present(int64_t position, const void* data, size_t length);
    bool can_be_read(int64_t position, size_t length);
    void heal(int64_t position, size_t length);

    host_file file; // to read; it keeps the lock
    std::mutex opening;
    host_file writable; // the same, open once the host allows that
    const int64_t bytes;
    std::atomic<bool> present = true;
    std::atomic<int> writes_to_fail = 0;
    std::atomic<int> writes_to_shorten = 0;
    std::atomic<bool> is_damaged = false;
    std::mutex damage_lock;
    std::set<int64_t> damaged; // sectors
    std::shared_mutex power;   // taken alone when it goes
    undo_log unsynced;
};

// The power goes after so many more writes to the disks. What is lost then follows from the number, so that a
// test can repeat what failed.
void disks_cut_power_after(int writes);

// Makes a sparse image file of this size. It gets its name once prepare() has written what belongs on it.
bool disk_make(const std::string& file, int64_t size, std::string& problem,
               const std::function<bool(std::shared_ptr<disk_image>)>& prepare);

enum class disk_bay { hard_disk, card, usb, flash };

struct disk_event {
    disk_bay bay;
    int number; // of a hard disk
    std::shared_ptr<disk_image> disk;
    bool present;
};

// Opens what the options name, and tells what is in the bays.
bool disks_start(std::vector<disk_event>& present, std::string& problem);
disk_event disk_next_event(); // waits until a disk is put in or taken out
