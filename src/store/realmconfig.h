#pragma once

// Files that people write for the store: a realm's "realm.vidcfg.ini", which cameras belong to a record
// domain, and the list of realms of units without allocated drives.

#include "store/store.h"

#include <array>
#include <string>
#include <vector>

inline constexpr int DISK_OFFSET_UNIT = 65536;

struct realm_config {
    int nfiles = -1;         // partition files; -1: as many as fit
    int filesize = 10485760; // of each
    int part_offset = 0;     // what is left free at the start of the drive, in DISK_OFFSET_UNIT
    int daymask = 0;
    int monthmask = 0;
    bool buffered_write = false; // blocks aren't rounded up to whole sectors
    int cluster_offset = 0;
    domain_number record_domain = domain_number::primary;
    bool read_only = false;
    bool disabled = false;
    bool self_configured = false; // the file was there
};

bool read_realm_config(const std::string& realm, realm_config& config); // false without a file
bool write_realm_config(const std::string& realm, const realm_config& config);

// "/appdrive/etc/vidcfg/domain_mask.ini"; without it no mask is set.
struct domain_masks {
    mask64 cameras;
    mask64 audio;
};
using all_domain_masks = std::array<domain_masks, RECORD_DOMAINS>;
all_domain_masks read_domain_masks();

// The realms that a video configuration of old names, one in each of its "partition" sections
struct named_realm {
    std::string path; // "/hdd0/video"
    realm_config config;
};
bool read_video_configuration(const std::string& path, std::vector<named_realm>& realms);
