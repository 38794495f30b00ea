#pragma once

// Folders that the unit shows to programs of this machine which do a part of its work, such as its file
// server: whatever they do below the view comes to the unit's functions. Nobody else on the machine sees into
// it. It takes FUSE, and the right to mount.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

struct view_entry {
    bool is_folder = false;
    bool closed = false; // a folder that the caller sees only from outside
    bool read_only = false;
    int64_t size = 0;
    int64_t modified = 0; // seconds since 1970 UTC
    uint64_t id = 0;      // one file has one, whatever path led to it
};

struct view_room { // bytes
    int64_t unit = 0;
    int64_t total = 0;
    int64_t free = 0;
};

// Results are 0 or an error number of base/errors.h; counts below 0 are such with their sign changed.
class view_file {
  public:
    virtual ~view_file() = default;
    virtual int64_t read(int64_t position, void* buffer, size_t size) = 0;
    virtual int64_t write(int64_t position, const void* data, size_t size) = 0;
    virtual int resize(int64_t size) = 0;
    virtual int sync() = 0;
    virtual int settle() = 0; // it was closed, and this is the last chance to tell what could not be written
};

// Paths begin with "/", which is the view itself. The calls come from all threads that serve it.
struct view_calls {
    int (*stat)(const std::string& path, view_entry& entry);
    int (*list)(const std::string& path, const std::function<void(const char* name)>& found);
    int (*open)(const std::string& path, uint32_t flags, std::unique_ptr<view_file>& file); // sys::open_flag
    int (*unlink)(const std::string& path);
    int (*mkdir)(const std::string& path);
    int (*rmdir)(const std::string& path);
    int (*rename)(const std::string& from, const std::string& to, bool replace);
    int (*set_read_only)(const std::string& path, bool read_only);
    int (*set_modified)(const std::string& path, int64_t time); // seconds since 1970 UTC
    int (*room)(const std::string& path, view_room& room);
};

// The unit has one view, in this folder of the machine. What an earlier start has left there goes first. The
// problem is the end of a sentence.
bool host_view_mount(const std::string& folder, const view_calls& calls, std::string& problem);
void host_view_serve(); // on as many threads as shall work at the same time; returns when it is gone
void host_view_unmount();
