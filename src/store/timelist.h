#pragma once

// The partitions of all realms in the order of their start times, as those who read the store see them.
// Records are copies: nobody holds a lock of the store while he reads.

#include "store/store.h"

#include <cstdint>
#include <string>
#include <vector>

// Where a picture at this time may be: every partition whose span holds the time and, first of all, the last
// one that begins not after it. 0 found, 1 the time lies behind the last partition (which is given), -1
// before the first one (which is given), -3 nothing. A camera from 1 must have pictures in them; 0 takes any.
int fs_find_by_sorted_time_and_camera(int camera, domain_selector domain, int32_t time,
                                      std::vector<partition_place>& found);

// Moves n partitions on in time, back when below 0, within the domain. 0, or -2 when an end of the list was
// in the way: the place is then the last or first partition. Partitions never written are not met.
int step_file(partition_place& place, int n);

// Partitions whose span meets [from, to], by start time
std::vector<stored_partition> fs_partitions_between(domain_selector domain, int32_t from, int32_t to);

// False for a place that doesn't exist or whose realm is disabled.
bool fs_get_partition(partition_place place, partition_record& record);
bool fs_is_complete(partition_place place);           // nothing more comes into it, and its index is durable
std::string fs_partition_path(partition_place place); // "/hdd0/video/DIR00000/VID00007.PAR", or empty

// A partition that should hold recordings can't be opened: what it holds is found again from its data.
void fs_report_damage(partition_place place);

struct realm_facts {
    int number = 0;
    std::string path;  // "/hdd0/video"
    std::string drive; // "DH0A"
    int nfiles = 0;
    domain_index domain = domain_index::primary;
    bool disabled = false;
};
std::vector<realm_facts> fs_get_realms(); // those in use
