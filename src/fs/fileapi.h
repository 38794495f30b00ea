#pragma once

// What callers do with whole trees, searches and volumes, over the calls of base/files.h. Like those,
// they return 0 or -1 and leave the reason in sys::error().

#include "base/files.h"
#include "fs/filesys.h"

#include <memory>
#include <string>
#include <vector>

int fs_mktree(const char* path);  // the folders that lead to a file
int fs_deltree(const char* path); // a folder with all that is in it

// Search for names in one folder: "/hdd0/etc/*.ini"; without a pattern everything matches.
struct FS_DSTAT {
    std::string name;
    sys::file_status status;

    std::unique_ptr<sys::directory, int (*)(sys::directory*)> folder{nullptr, sys::closedir};
    std::string pattern;
};
int fs_findfirst(FS_DSTAT& search, const char* pattern); // ENOENT when nothing matches
int fs_findnext(FS_DSTAT& search);
int fs_findclose(FS_DSTAT& search);

// For who must be able to end a thread: what the thread opens from now on belongs to him (null: to nobody),
// and no call waits for these devices any more once he says so, from any thread. All that is opened so leaves
// the unit half of its descriptors.
void fs_open_for(const void* owner);
void fs_end_waits(const void* owner);

int fs_extend(int file, int64_t length);
std::string fs_unique_name(const char* prefix, const char* suffix);

// Facts about the volume behind a path; -1 on error.
int64_t fs_get_total_size(const char* path);
int64_t fs_get_free_space(const char* path);
int64_t fs_get_cluster_size(const char* path);
int fs_get_device_name(const char* path, std::string& device);
int fs_get_write_error(const char* path); // why its disk takes no writes; 0: it does

// The longest stretches of free space, as places on the device.
int get_free_list(const char* path, std::vector<byte_run>& runs, int64_t minimum);

// A file of this size, stored as one run, at a place on the device or anywhere (-1). The place, or 0.
int64_t create_contiguous(const char* path, int64_t size, int64_t position = -1);

// The device and the byte on it where an open file begins. Fails for a file that isn't one run.
int file_extent(int file, file_address& address);
int path_setattr(const char* path, uint32_t attributes);
int path_set_modified(const char* path, int64_t time); // seconds since 1970 UTC
