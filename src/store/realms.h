#pragma once

// The realms: folders of partition files of one size, each on a drive that is allocated to video, and in
// memory what is known of every partition. Whoever only reads recordings finds all he needs in
// store/timelist.h.

#include "store/partition.h"
#include "store/realmconfig.h"
#include "store/variables.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

enum store_status : int {
    STORE_OK = 0,
    STORE_NO_CONTROL_FILE = 1, // it could not be read, or a new one not be made
    STORE_CORRUPT_CONTROL = 5,
    STORE_NO_DRIVE = 7, // the realm's drive does not answer
    STORE_SWITCHED_OFF = 8,
    STORE_WRITES_FAIL = 9,
};

struct partition_state {
    partition_record record; // its entries grow while it is written
    uint32_t order = 0;      // of writing; 0: no recording
    bool complete = true;    // its index is durable; else it is found again from the data
    bool visible = false;    // holds something that can be read
    bool saved = true;       // the control file says the same
    bool held = false;       // somebody is copying it
    bool unread = false;     // it was left open, and nobody has looked yet for what it holds
    int64_t avoid_until = 0; // it could not be opened or written: timerfn_now64()

    void take(const partition_span& span);
    bool is_protected(int32_t now) const { // by steady_time()
        return record.protect == PROTECT_RESERVED ||
               record.protect > std::max<int32_t>(now, PROTECT_RESERVED);
    }
};

struct realm {
    realm(int entry, const std::string& folder);

    const int number;
    const std::string path;  // "/hdd0/video"
    const std::string mount; // "/hdd0"
    std::string drive_name;  // "DH0A"
    std::string phys_drive;  // "DH0"
    realm_config config;
    std::atomic<bool> disabled = true; // takes no part in anything
    bool leaving = false;              // no partition of it is taken for writing any more
    store_status reason = STORE_OK;
    int32_t last_time = 0; // of what it held before it was disabled

    std::vector<partition_state> partitions;
    int writing = 0;               // the file that is written, or was last
    int last_write = 0;            // bytes in it
    std::atomic<int> failures = 0; // partitions given up one after the other
    int64_t avoid_until = 0;       // after some of them, unless no other realm is left
    int64_t closed_until = 0;      // its disk takes no writes, so no partition of it is opened for them
    int64_t avoid_new_until = 0;   // its image has no room on the host for what was never written
    bool lacks_room = false;       // the same, until that has changed

    std::mutex files; // held while its control files are written, and taken before store_lock
};
using realm_pointer = std::shared_ptr<realm>;

// Guards the table and all that stands in it. Nobody touches a file, sleeps or waits while he holds it.
extern std::mutex store_lock;
extern std::array<realm_pointer, MAX_REALMS> realms; // null: free

// With the lock held: all partitions of the enabled realms.
void for_each_partition(domain_selector domains, const std::function<void(realm&, int file)>& call);
partition_state* partition_of(const realm_pointer& of, int file); // null when the realm has left

// These take the lock.
std::vector<realm_pointer> used_realms();
void change_partition(const realm_pointer& of, int file, const std::function<void(partition_state&)>& change);

// Writes into its control files what has changed since. False: try again later.
bool save_realm(const realm_pointer& saved);
bool save_realms();

realm_pointer find_realm(const std::string& path); // without regard to case; null when there is none
