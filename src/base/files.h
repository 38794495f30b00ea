#pragma once

// Files, folders and devices by the system's own paths ("/hdd0/...", "/appdrive/...", "/tool/...").
// The calls work like the standard ones of the same name, but report through sys::error() and know only the
// system's own flags. They never reach the host's files. The folder fs/ implements them.

#include "base/errors.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <sys/types.h>

namespace sys {

enum open_flag : uint32_t {
    open_read = 1,
    open_write = 2,
    open_create = 8,
    open_exclusive = 0x10,
    open_truncate = 0x40,
    open_timeout = 0x200,              // of a device: the mode word holds milliseconds
    open_exclusive_share = 0x40000000, // nobody else may open it
    open_append = 0x80000000,
};

enum mode_bit : uint32_t {
    mode_directory = 1,
    mode_device = 2,
    mode_regular = 8,
    mode_all_permissions = 0x1FF0000, // others, group and owner from bit 16 on
};

struct file_status {
    uint32_t mode = 0;
    int64_t size = 0;
    int64_t modified = 0; // seconds since 1970 UTC
    uint32_t first_cluster = 0;
};

struct directory;
struct directory_entry {
    char name[256];
    bool is_directory;
    file_status status;
};

int open(const char* path, uint32_t flags, uint32_t mode = 0);
int close(int file);
int end_waits(int file); // of a device: a call that waits there returns, and none waits any more
ssize_t read(int file, void* buffer, size_t size);
ssize_t write(int file, const void* data, size_t size);
int64_t lseek(int file, int64_t offset, int whence); // SEEK_SET, SEEK_CUR, SEEK_END
int ioctl(int file, uint32_t command, void* argument);
int fcntl(int file, uint32_t command, uintptr_t argument);
int fstat(int file, file_status* status);
int fsync(int file);
int ftruncate(int file, int64_t length);

int stat(const char* path, file_status* status);
int access(const char* path, uint32_t flags);
int unlink(const char* path);
int mkdir(const char* path, uint32_t mode = 0);
int rmdir(const char* path);
int rename(const char* from, const char* to);
int replace(const char* from, const char* to); // there is always a whole file at the second path
int chdir(const char* path);
char* getcwd(char* buffer, size_t size);
int mount(const char* device, const char* path, const char* type);
int umount(const char* path);
void sync();
int path_ioctl(const char* path, uint32_t command, void* argument);

directory* opendir(const char* path);
bool readdir(directory* folder, directory_entry* entry); // false at the end
void rewinddir(directory* folder);
int closedir(directory* folder);

FILE* fopen(const char* path, const char* mode);
FILE* fdopen(int file, const char* mode); // closing the descriptor's last stream closes the descriptor
int descriptor_of(FILE* stream);
int fsync(FILE* stream); // flushes it first

} // namespace sys
