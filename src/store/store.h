#pragma once

// What all modules of the recording store share: how domains, partitions and their records are named, and
// what becomes of a write.

#include "base/mask64.h"

#include <cstddef>
#include <cstdint>

// A record domain has a number in files, in settings and for people, an index in tables, and callers who look
// for something select one or both.
enum class domain_number : int { primary = 1, secondary = 2 };
enum class domain_index : int { primary = 0, secondary = 1 };
enum class domain_selector : int { primary = 0, secondary = 1, any = -1 };

inline constexpr int RECORD_DOMAINS = 2;

constexpr domain_index index_of(domain_number domain) {
    return domain_index(int(domain) - 1);
}
constexpr domain_number number_of(domain_index domain) {
    return domain_number(int(domain) + 1);
}
constexpr domain_selector domain_select(int value) { // as callers of old give it: any other value is both
    return value == 0 || value == 1 ? domain_selector(value) : domain_selector::any;
}
constexpr bool selects(domain_selector selector, domain_index domain) {
    return selector == domain_selector::any || int(selector) == int(domain);
}

// A partition file: the realm's number, 0 to 31, and the file's number in it
struct partition_place {
    int realm = -1;
    int file = -1;
    friend bool operator==(const partition_place&, const partition_place&) = default;
};

enum partition_protection : int32_t { // larger values: protected until that time
    PROTECT_NEVER = 0,
    PROTECT_CLEARED = 1,
    PROTECT_RESERVED = 2,
};

// What a realm's control file remembers of a partition
struct partition_record {
    int32_t start_time = 0; // 0: never written, and never opened for reading
    int32_t end_time = 0;
    int32_t protect = PROTECT_NEVER;
    int32_t entries = 0; // 0 until its index is durable
    mask64 camera_mask;
    int32_t busy = 0; // opened ahead for writing
};
static_assert(sizeof(partition_record) == 28 && offsetof(partition_record, busy) == 24);

struct stored_partition {
    partition_place place;
    partition_record record;
};

enum write_result : int {
    WRITE_STORED = 1,
    WRITE_FAILED = -1,
    WRITE_PARTITION_FULL = -9, // only without look-ahead
};

// Since the start. Pictures count as stored once they would be found again after a power cut.
struct write_losses {
    uint32_t stored = 0;       // pictures
    uint32_t blocks = 0;       // that were lost
    int32_t failing_since = 0; // since when nothing can be stored; 0: all is well
};
