#pragma once

// What one archive is to copy, and where.

#include "archive/target.h"
#include "archive/userevents.h"
#include "store/store.h"

#include <vector>

// On the data drive: its lists and logs
std::string archive_local_folder(archive_place place);

// An event of the event database, what a person asked for, or the next recording of continuous archiving
struct archive_item {
    int64_t event = 0;
    user_event asked; // only a person's has a name
    partition_place partition;
    int camera = 0; // of the database's event

    bool is_recording() const { return partition.realm >= 0; }
};

struct archive_job {
    archive_place place = archive_place::ftp;
    uint32_t id = 0;
    uint32_t options = ARCHIVE_WITH_WATERMARK | ARCHIVE_VERIFIED | ARCHIVE_WITH_VIEWER;
    std::vector<archive_item> items;

    std::string local_folder() const { return archive_local_folder(place); }
};
