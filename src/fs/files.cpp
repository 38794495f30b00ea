// The file calls of base/files.h: descriptors, and paths on their way to the volume or "/tool" device
// that serves them.

#include "base/files.h"

#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/filesys.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "hub/tool.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>
#include <mutex>
#include <vector>

namespace {

constexpr int FIRST_DESCRIPTOR = 10000;
constexpr size_t MAX_FILES = 1024;

struct file_entry {
    std::shared_ptr<file_system> volume; // outlives the file
    std::unique_ptr<open_file> file;
    const void* owner = nullptr;
    std::atomic<uint32_t> flags = 0;
    std::mutex lock; // what follows, and one call at a time
    int64_t position = 0;
    bool closed = false;
};

std::mutex table_lock;
std::array<std::shared_ptr<file_entry>, MAX_FILES> table;

thread_local const void* owner_of_opened = nullptr;

int64_t result_or_fail(int64_t result) {
    return result < 0 ? sys::fail(int(-result)) : result;
}

int zero_or_fail(int error) {
    return error ? sys::fail(error) : 0;
}

// A descriptor's place in the table, or null. The caller holds the table's lock.
std::shared_ptr<file_entry>* place_of(int file) {
    bool is_valid = file >= FIRST_DESCRIPTOR && file < FIRST_DESCRIPTOR + int(MAX_FILES);
    return is_valid ? &table[size_t(file - FIRST_DESCRIPTOR)] : nullptr;
}

std::shared_ptr<file_entry> find_file(int file) {
    std::lock_guard guard(table_lock);
    auto* place = place_of(file);
    std::shared_ptr<file_entry> entry = place ? *place : nullptr;
    if (!entry) {
        sys::set_error(sys::ebadf);
    }
    return entry;
}

int add_file(std::shared_ptr<file_entry> entry, const char* path) {
    entry->owner = owner_of_opened;
    const auto end = owner_of_opened ? table.begin() + MAX_FILES / 2 : table.end();
    std::lock_guard guard(table_lock);
    const auto free = std::find(table.begin(), end, nullptr);
    if (free == end) {
        log_printf(LOG_DEBUG, "FILEAPI: fs_open, alloc fte fail, %s\n", path);
        return sys::fail(sys::emfile);
    }
    *free = std::move(entry);
    return FIRST_DESCRIPTOR + int(free - table.begin());
}

bool may_wait() {
    int context = OS_CURRENT_CONTEXT();
    return context != OS_CONTEXT_INTERRUPT && context != OS_CONTEXT_HISR;
}

// A path resolved to its volume, and the calling thread's error when there is none.
struct place {
    std::string path; // canonical
    std::string_view rest;
    std::shared_ptr<file_system> volume;

    explicit place(const char* name) {
        if (!may_wait()) {
            error = sys::enodev;
        } else {
            error = fs_canonical_path(name, path);
        }
        if (!error) {
            volume = fs_find_mount(path, rest);
            error = volume ? 0 : sys::enodev;
        }
        if (error) {
            sys::set_error(error);
        }
    }
    place(const place&) = delete;
    explicit operator bool() const { return volume != nullptr; }

    int error = 0;
};

class tool_file : public open_file {
  public:
    explicit tool_file(std::unique_ptr<tool_device> opened) : device(std::move(opened)) {}
    int64_t read(int64_t, void* buffer, size_t size) override { return counted(device->read(buffer, size)); }
    int64_t write(int64_t, const void* data, size_t size) override {
        return counted(device->write(data, size));
    }
    int64_t control(uint32_t command, void* argument) override {
        return counted(device->ioctl(command, argument));
    }
    int close() override {
        end_waits();
        return 0;
    }
    bool is_stream() const override { return true; }
    void end_waits() override { device->closing(); }
    int status(sys::file_status& status) override {
        status = {};
        status.mode = sys::mode_device | sys::mode_all_permissions;
        return 0;
    }

  private:
    static int64_t counted(int64_t result) { return result < 0 ? -sys::failure() : result; }

    std::unique_ptr<tool_device> device;
};

constexpr std::string_view TOOL = "/tool/";

bool is_tool_path(std::string_view canonical) {
    return canonical.size() > TOOL.size() && str_nicmp(canonical, TOOL, TOOL.size()) == 0;
}

int open_tool(const std::string& path, uint32_t flags) {
    auto device = tool_open_device(path.c_str() + TOOL.size(), flags);
    if (!device) {
        return -1;
    }
    auto entry = std::make_shared<file_entry>();
    entry->file = std::make_unique<tool_file>(std::move(device));
    entry->flags = flags;
    return add_file(std::move(entry), path.c_str());
}

int open_on_volume(const std::string& path, uint32_t flags, uint32_t mode) {
    auto entry = std::make_shared<file_entry>();
    std::string_view rest;
    entry->volume = fs_find_mount(path, rest);
    if (!entry->volume) {
        return sys::fail(sys::enodev);
    }
    if ((flags & sys::open_timeout) == 0) {
        mode &= sys::mode_all_permissions;
        mode = mode ? mode : uint32_t(sys::mode_all_permissions);
    }
    int error = entry->volume->open(rest, flags, mode, entry->file);
    if (error == sys::enoent && (flags & sys::open_create) && fs_mktree(path.c_str()) == 0) {
        error = entry->volume->open(rest, flags, mode, entry->file);
    }
    if (error) {
        return sys::fail(error);
    }
    entry->flags = flags;
    int file = add_file(entry, path.c_str());
    if (file < 0) {
        entry->file->close();
    }
    return file;
}

// Runs an operation on the file with its lock held, unless it is a stream.
template <class OPERATION> int64_t with_file(file_entry& entry, OPERATION operation) {
    if (entry.file->is_stream()) {
        return result_or_fail(operation());
    }
    std::lock_guard guard(entry.lock);
    return result_or_fail(entry.closed ? -int64_t(sys::ebadf) : operation());
}

int64_t file_size(open_file& file) {
    sys::file_status status;
    int error = file.status(status);
    return error ? -error : status.size;
}

} // namespace

int64_t open_file::control(uint32_t, void*) {
    return -sys::enotsup;
}
int64_t open_folder::control(uint32_t, void*) {
    return -sys::enotsup;
}
int file_system::open(std::string_view, uint32_t, uint32_t, std::unique_ptr<open_file>&) {
    return sys::eacces;
}
int file_system::opendir(std::string_view, std::unique_ptr<open_folder>&) {
    return sys::eacces;
}
int file_system::stat(std::string_view, sys::file_status&) {
    return sys::eacces;
}
int file_system::unlink(std::string_view) {
    return sys::eacces;
}
int file_system::mkdir(std::string_view, uint32_t) {
    return sys::eacces;
}
int file_system::rmdir(std::string_view) {
    return sys::eacces;
}
int file_system::rename(std::string_view, std::string_view) {
    return sys::eacces;
}
int file_system::replace(std::string_view from, std::string_view to) { // as well as this type can
    unlink(to);
    return rename(from, to);
}
int64_t file_system::control(std::string_view, uint32_t, void*) {
    return -sys::enotsup;
}

void fs_open_for(const void* owner) {
    owner_of_opened = owner;
}

void fs_end_waits(const void* owner) {
    std::vector<std::shared_ptr<file_entry>> opened;
    {
        std::lock_guard guard(table_lock);
        std::ranges::copy_if(table, std::back_inserter(opened),
                             [&](const auto& entry) { return entry && entry->owner == owner; });
    }
    for (const std::shared_ptr<file_entry>& entry : opened) {
        entry->file->end_waits();
    }
}

namespace sys {

int open(const char* path, uint32_t flags, uint32_t mode) {
    if (!path || (flags & (open_read | open_write)) == 0) {
        return fail(einval);
    }
    std::string canonical;
    if (int error = may_wait() ? fs_canonical_path(path, canonical) : int(enodev)) {
        return fail(error);
    }
    return is_tool_path(canonical) ? open_tool(canonical, flags) : open_on_volume(canonical, flags, mode);
}

int end_waits(int file) {
    const std::shared_ptr<file_entry> entry = find_file(file);
    if (!entry) {
        return -1;
    }
    entry->file->end_waits(); // the descriptor stays until its owner closes it
    return 0;
}

int close(int file) {
    std::shared_ptr<file_entry> entry;
    {
        std::lock_guard guard(table_lock);
        if (auto* place = place_of(file)) {
            entry = std::move(*place);
        }
    }
    if (!entry) {
        return fail(ebadf);
    }
    return int(with_file(*entry, [&] {
        entry->closed = true;
        return -int64_t(entry->file->close());
    }));
}

ssize_t read(int file, void* buffer, size_t size) {
    auto entry = find_file(file);
    if (!entry) {
        return -1;
    }
    if ((entry->flags & open_read) == 0) {
        return fail(eacces);
    }
    return with_file(*entry, [&] {
        int64_t done = entry->file->read(entry->position, buffer, size);
        entry->position += std::max<int64_t>(done, 0);
        return done;
    });
}

ssize_t write(int file, const void* data, size_t size) {
    auto entry = find_file(file);
    if (!entry) {
        return -1;
    }
    if ((entry->flags & open_write) == 0) {
        return fail(eacces);
    }
    return with_file(*entry, [&]() -> int64_t {
        if (entry->flags & open_append) {
            int64_t end = file_size(*entry->file);
            if (end < 0) {
                return end;
            }
            entry->position = end;
        }
        int64_t done = entry->file->write(entry->position, data, size);
        entry->position += std::max<int64_t>(done, 0);
        return done;
    });
}

int64_t lseek(int file, int64_t offset, int whence) {
    auto entry = find_file(file);
    if (!entry) {
        return -1;
    }
    return with_file(*entry, [&]() -> int64_t {
        int64_t base = 0;
        if (whence == SEEK_CUR) {
            base = entry->position;
        } else if (whence == SEEK_END) {
            base = file_size(*entry->file);
        } else if (whence != SEEK_SET) {
            return -einval;
        }
        int64_t position;
        if (base < 0) {
            return base;
        }
        if (__builtin_add_overflow(base, offset, &position) || position < 0) {
            return -einval;
        }
        return entry->position = position;
    });
}

int ioctl(int file, uint32_t command, void* argument) {
    auto entry = find_file(file);
    return entry ? int(with_file(*entry, [&] { return entry->file->control(command, argument); })) : -1;
}

int fcntl(int file, uint32_t command, uintptr_t argument) {
    constexpr uint32_t KEPT_FLAGS = 0x7B;
    auto entry = find_file(file);
    if (!entry) {
        return -1;
    }
    if (command == FILE_GET_FLAGS) {
        return int(entry->flags);
    }
    if (command == FILE_SET_FLAGS) {
        entry->flags = (entry->flags & KEPT_FLAGS) | (uint32_t(argument) & ~KEPT_FLAGS);
        return 0;
    }
    bool takes_length = command == FILE_TRUNCATE || command == FILE_EXTEND || command == FILE_ALLOCATE_RUN;
    int64_t length = int64_t(argument);
    void* record = takes_length ? &length : reinterpret_cast<void*>(argument);
    return int(with_file(*entry, [&] { return entry->file->control(command, record); }));
}

int fstat(int file, file_status* status) {
    auto entry = find_file(file);
    return entry ? int(with_file(*entry, [&] { return -int64_t(entry->file->status(*status)); })) : -1;
}

int fsync(int file) {
    return fcntl(file, FILE_FLUSH, 0);
}

int ftruncate(int file, int64_t length) {
    return fcntl(file, FILE_TRUNCATE, uintptr_t(length));
}

int stat(const char* path, file_status* status) {
    place at(path);
    if (at) {
        return zero_or_fail(at.volume->stat(at.rest, *status));
    }
    if (!is_tool_path(at.path)) {
        return -1;
    }
    *status = {}; // opening it could have an effect, such as a call to another unit
    status->mode = mode_device | mode_all_permissions;
    return 0;
}

int access(const char* path, uint32_t flags) {
    constexpr uint32_t write_permissions = 0x920000;
    file_status status;
    if (stat(path, &status) != 0) {
        return (flags & open_write) && error() == enoent ? fail(eacces) : -1;
    }
    return (flags & open_write) && (status.mode & write_permissions) == 0 ? fail(eacces) : 0;
}

int unlink(const char* path) {
    place at(path);
    return at ? zero_or_fail(at.volume->unlink(at.rest)) : -1;
}

int mkdir(const char* path, uint32_t mode) {
    place at(path);
    return at ? zero_or_fail(at.volume->mkdir(at.rest, mode)) : -1;
}

int rmdir(const char* path) {
    place at(path);
    return at ? zero_or_fail(at.volume->rmdir(at.rest)) : -1;
}

using move_call = int (file_system::*)(std::string_view from, std::string_view to);

static int move(const char* from, const char* to, move_call call) {
    place source(from);
    if (!source) {
        return -1;
    }
    place target(to);
    if (!target) {
        return -1;
    }
    return source.volume == target.volume
               ? zero_or_fail((source.volume.get()->*call)(source.rest, target.rest))
               : fail(exdev);
}

int rename(const char* from, const char* to) {
    return move(from, to, &file_system::rename);
}

int replace(const char* from, const char* to) {
    return move(from, to, &file_system::replace);
}

int path_ioctl(const char* path, uint32_t command, void* argument) {
    place at(path);
    return at ? int(result_or_fail(at.volume->control(at.rest, command, argument))) : -1;
}

void sync() {
    for (auto& volume : fs_mounted_volumes()) {
        volume->control("", FS_SYNC, nullptr);
    }
}

struct directory {
    std::shared_ptr<file_system> volume;
    std::unique_ptr<open_folder> folder;
};

directory* opendir(const char* path) {
    place at(path);
    if (!at) {
        return nullptr;
    }
    auto opened = std::make_unique<directory>();
    if (int error = at.volume->opendir(at.rest, opened->folder)) {
        fail(error);
        return nullptr;
    }
    opened->volume = std::move(at.volume);
    return opened.release();
}

bool readdir(directory* folder, directory_entry* entry) {
    folder_entry found;
    if (int error = folder->folder->next(found)) {
        set_error(error);
        return false;
    }
    size_t length = found.name.copy(entry->name, sizeof entry->name - 1);
    entry->name[length] = 0;
    entry->is_directory = found.status.mode & mode_directory;
    entry->status = found.status;
    return true;
}

void rewinddir(directory* folder) {
    folder->folder->rewind();
}

int closedir(directory* folder) {
    delete folder;
    return 0;
}

} // namespace sys
