#pragma once

// What a realm remembers of its partitions in two files beside them.
//
// "vidctrl.dat" has lines of 64 bytes: a header, and one for each partition. "vidorder.dat" has a number of 4
// bytes for each, which counts up with every partition that is begun: the order of writing, whatever the
// clock did meanwhile. 0 stands for a partition without recordings.
//
// What is protected can't be found again from the partitions, as all else can. So "vidprot.dat" has it once
// more, 8 bytes for each partition.

#include "store/store.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct control_header {
    int nfiles = 0;
    int filesize = 0;
    int file = 0;       // that is being written
    int last_write = 0; // bytes in it
    int entries = 0;    // of its index
};

struct control_data {
    control_header header;
    std::vector<partition_record> records;
    std::vector<int> lost;  // partitions whose lines can't be read
    bool old_style = false; // a file of older units: lines of any length, without commas
};

enum class control_state { good, missing, unreadable, damaged };

control_state read_control(const std::string& realm, control_data& control);
control_data parse_control(std::string_view text);                          // filesize 0: the header is lost
bool create_control(const std::string& realm, const control_data& control); // a new file

bool read_order(const std::string& realm, std::vector<uint32_t>& order); // false: there is none
bool write_order(const std::string& realm, const std::vector<uint32_t>& order);

struct kept_protection {
    uint32_t order = 0; // of the recording that is protected
    int32_t until = PROTECT_NEVER;
    bool operator==(const kept_protection&) const = default;
};
static_assert(sizeof(kept_protection) == 8);
std::vector<kept_protection> read_protection(const std::string& realm);
bool write_protection(const std::string& realm, const std::vector<kept_protection>& protection);

// Some lines of these files, in their places. They are durable on return.
struct control_line {
    int file = 0;
    partition_record record;
    uint32_t order = 0;
};
bool update_control(const std::string& realm, const control_header& header,
                    const std::vector<control_line>& lines);
