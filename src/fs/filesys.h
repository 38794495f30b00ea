#pragma once

// What a file system is to the switch: a registered type that makes volumes, a volume that serves the paths
// below its mount, and the open files and folders of a volume.
//
// Paths are what follows the mount path: empty for the mount point itself, else "/name/name". Names are
// printable ASCII, compare without regard to case, and hold no "." or "..". A name that such a path can't
// hold is listed by an alias that can be opened. Counts below 0 are error numbers with their sign changed;
// int results are 0 or an error number.

#include "base/files.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Command words for a path or an open file
enum volume_command : uint32_t {
    FS_SYNC = 0x2000F001,              // everything closed, written or deleted before is durable
    FS_SET_ATTRIBUTES = 0x4004F005,    // uint32_t of file_attribute
    FS_SET_MODIFIED = 0x4008F009,      // int64_t: seconds since 1970 UTC
    FS_GET_CLUSTER_SIZE = 0x8004F003,  // uint32_t
    FS_GET_FREE_SPACE = 0x8008F002,    // int64_t
    FS_GET_INFORMATION = 0x8040F000,   // volume_information; answers only when mounted
    FS_GET_PARAMETER = 0xC008F007,     // volume_parameter
    FS_GET_FREE_RUNS = 0xC010F008,     // free_run_request
    FS_CREATE_CONTIGUOUS = 0xC014F004, // contiguous_request
    FS_CREATE_CONTIGUOUS_OLD = 0xC014F006,
};

// Control words for an open file
enum file_command : uint32_t {
    FILE_GET_FLAGS = 8, // the switch answers these two
    FILE_SET_FLAGS = 16,
    FILE_FLUSH = 0x100,
    FILE_TRUNCATE = 0x101,   // int64_t: the new length
    FILE_EXTEND = 0x102,     // int64_t: the new length; nothing happens when it isn't longer
    FILE_ALLOCATE_RUN = 259, // int64_t: bytes, as one run that continues the file
    FILE_GET_ADDRESS = 260,  // file_address
    FILE_GET_EXTENTS = 261,  // std::vector<byte_run>: places on the device; returns their number
    FILE_LACKS_SOME = 262,   // of a partition's copy: 1 when its disk couldn't read all that was asked for
    FILE_SET_PATTERN = 512,  // of a folder: const char*, with "*" and "?"
};

enum file_attribute : uint32_t {
    FILE_READ_ONLY = 1,
    FILE_HIDDEN = 2,
    FILE_SYSTEM = 4,
    FILE_LABEL = 8,
    FILE_DIRECTORY = 0x10,
    FILE_ARCHIVE = 0x20,
};

struct byte_run {
    int64_t start = 0;
    int64_t length = 0;
};

struct volume_information {
    char file_system[16] = "";
    char device[32] = "";
    int64_t size = 0;       // of the data area, bytes
    int64_t data_start = 0; // byte on the device where cluster 2 begins
};

struct volume_parameter {
    uint32_t code = 0; // 0 to 22
    uint32_t value = 0;
};

struct free_run_request {
    int64_t minimum = 0; // length of a run, bytes
    size_t limit = 100;
    std::vector<byte_run> runs; // out: places on the device, from the first on
};

struct contiguous_request {
    int64_t size = 0;
    int64_t position = -1; // wanted byte on the device; -1: anywhere
    int64_t result = 0;    // out: byte on the device where the file begins
};

struct file_address {
    std::string device;
    int64_t start = 0;
};

// What a descriptor stands for. The switch keeps the position, and calls of one descriptor come one at a
// time; different files are used by several threads at once.
class open_file {
  public:
    virtual ~open_file() = default;
    virtual int64_t read(int64_t position, void* buffer, size_t size) = 0;
    virtual int64_t write(int64_t position, const void* data, size_t size) = 0;
    virtual int status(sys::file_status& status) = 0;
    virtual int close() { return 0; } // the last call; reports what could not be written

    // Both command words and control words.
    virtual int64_t control(uint32_t command, void* argument);

    // A device that has no positions: reads and writes may run at the same time.
    virtual bool is_stream() const { return false; }
    virtual void end_waits() {} // of such a device: a call that waits returns, and none waits any more
};

struct folder_entry {
    std::string name;
    sys::file_status status;
};

class open_folder {
  public:
    virtual ~open_folder() = default;
    virtual int next(folder_entry& entry) = 0; // EEOF behind the last one
    virtual int rewind() = 0;
    virtual int64_t control(uint32_t command, void* argument);
};

// A mounted volume. It lives until the last open file and folder is gone; after unmount() and after its
// device was removed they only answer EACCES. What a type doesn't offer answers EACCES, control ENOTSUP.
class file_system {
  public:
    virtual ~file_system() = default;
    virtual int unmount() { return 0; }           // makes everything durable
    virtual int write_error() const { return 0; } // why its disk takes no writes; 0: it does
    virtual bool is_full() const { return false; }

    // flags are sys::open_flag, mode a permission mask. Folders of the path are there.
    virtual int open(std::string_view path, uint32_t flags, uint32_t mode, std::unique_ptr<open_file>& file);
    virtual int opendir(std::string_view path, std::unique_ptr<open_folder>& folder);
    virtual int stat(std::string_view path, sys::file_status& status);
    virtual int unlink(std::string_view path);
    virtual int mkdir(std::string_view path, uint32_t mode);
    virtual int rmdir(std::string_view path);
    virtual int rename(std::string_view from, std::string_view to);
    virtual int replace(std::string_view from, std::string_view to); // a file that may be there
    virtual int64_t control(std::string_view path, uint32_t command, void* argument);
};

struct file_system_type {
    std::string name; // "FAT"
    int (*mount)(const std::string& device, std::shared_ptr<file_system>& volume) = nullptr;
    int (*format)(const std::string& device) = nullptr; // progress goes to the caller's console
};

int fs_filesys_register(const file_system_type& type);
int fs_format(const char* device, const char* type);
