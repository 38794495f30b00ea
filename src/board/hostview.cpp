#include "board/hostview.h"

#include "base/errors.h"
#include "base/files.h"
#include "board/hostfile.h"
#include "board/program.h"

#include <algorithm>
#include <cerrno>
#include <sys/mount.h>

#ifdef HAVE_FUSE
#define FUSE_USE_VERSION 31
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <fuse3/fuse.h>
#include <fuse3/fuse_lowlevel.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#endif

namespace {

std::string mounted_at;

// One that nobody serves any more answers every call with an error, also the ones that would mount anew.
void unmount(const std::string& folder) {
    while (umount2(folder.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0) {
    }
    if (errno == EPERM) {
        host_program helper; // which may do it for the user who has mounted
        std::string problem;
        if (helper.start({{"fusermount3", "-u", "-z", "-q", folder}, {}}, problem)) {
            helper.wait();
        }
    }
}

} // namespace

void host_view_unmount() {
    if (!mounted_at.empty()) {
        unmount(mounted_at);
    }
}

#ifdef HAVE_FUSE

namespace {

fuse_session* session = nullptr;
std::string last_complaint; // of the library

constexpr struct {
    int own;
    int host;
} ERRORS[] = {
    {sys::eperm, EPERM},
    {sys::enoent, ENOENT},
    {sys::eio, EIO},
    {sys::ebadf, EBADF},
    {sys::eagain, EAGAIN},
    {sys::enomem, ENOMEM},
    {sys::einuse, ETXTBSY},
    {sys::ebusy, ETXTBSY},
    {sys::exdev, EXDEV},
    {sys::enodev, ENODEV},
    {sys::enotdir, ENOTDIR},
    {sys::einval, EINVAL},
    {sys::enfile, ENFILE},
    {sys::emfile, EMFILE},
    {sys::enospc, ENOSPC},
    {sys::enametoolong, ENAMETOOLONG},
    {sys::enotempty, ENOTEMPTY},
    {sys::enotsup, EOPNOTSUPP},
    {sys::eacces, EACCES},
    {sys::eexist, EEXIST},
    {sys::enomedium, ENOMEDIUM},
};

int answer(int error) {
    const auto known = std::ranges::find(ERRORS, error, [](const auto& row) { return row.own; });
    return error == 0 ? 0 : known == std::end(ERRORS) ? -EIO : -known->host;
}

int answer_count(int64_t result) {
    return result < 0 ? answer(int(-result)) : int(result);
}

const view_calls& calls() {
    return *static_cast<const view_calls*>(fuse_get_context()->private_data);
}

view_file& file_of(const fuse_file_info* opened) {
    return *reinterpret_cast<view_file*>(opened->fh);
}

// The firmware changes files and folders too, so the host must not keep anything of them.
void* begin(fuse_conn_info* connection, fuse_config* how) {
    connection->want &= ~unsigned(FUSE_CAP_SPLICE_READ); // would copy what is written once more
    how->direct_io = 1;
    how->entry_timeout = how->attr_timeout = how->negative_timeout = 0;
    how->use_ino = 1;
    how->hard_remove = 1;
    return fuse_get_context()->private_data;
}

int get_status(const char* path, struct stat* status, fuse_file_info*) {
    view_entry entry;
    if (!path) {
        return -ENOENT; // removed while it was open
    }
    if (const int error = calls().stat(path, entry)) {
        return answer(error);
    }
    // The functions alone decide who may do what; this is what the client is told.
    const mode_t permissions = entry.closed ? 0 : entry.read_only ? 0444 : 0777;
    status->st_mode = entry.is_folder ? S_IFDIR | permissions : S_IFREG | permissions;
    status->st_nlink = 1;
    status->st_ino = entry.id;
    status->st_size = entry.size;
    status->st_blocks = (entry.size + 511) / 512;
    status->st_mtime = status->st_atime = status->st_ctime = entry.modified;
    return 0;
}

int read_folder(const char* path, void* buffer, fuse_fill_dir_t fill, off_t, fuse_file_info*,
                fuse_readdir_flags) {
    if (!path) {
        return -ENOENT;
    }
    const auto add = [&](const char* name) { fill(buffer, name, nullptr, 0, fuse_fill_dir_flags(0)); };
    add(".");
    add("..");
    return answer(calls().list(path, add));
}

int open_with(const char* path, fuse_file_info* opened, uint32_t more) {
    const int access = opened->flags & O_ACCMODE;
    uint32_t flags = more;
    flags |= access != O_WRONLY ? uint32_t(sys::open_read) : 0;
    flags |= access != O_RDONLY ? uint32_t(sys::open_write) : 0;
    flags |= opened->flags & O_TRUNC ? uint32_t(sys::open_truncate) : 0;
    std::unique_ptr<view_file> file;
    const int error = calls().open(path, flags, file);
    opened->fh = reinterpret_cast<uintptr_t>(file.release());
    return answer(error);
}

int open_file(const char* path, fuse_file_info* opened) {
    return open_with(path, opened, 0);
}

int create_file(const char* path, mode_t, fuse_file_info* opened) {
    const uint32_t only_new = opened->flags & O_EXCL ? uint32_t(sys::open_exclusive) : 0;
    return open_with(path, opened, sys::open_create | only_new);
}

int resize(const char* path, off_t size, fuse_file_info* opened) {
    if (opened) {
        return answer(file_of(opened).resize(size));
    }
    std::unique_ptr<view_file> file;
    int error = calls().open(path, sys::open_write, file);
    error = error ? error : file->resize(size);
    return answer(error ? error : file->settle());
}

int change_mode(const char* path, mode_t mode, fuse_file_info*) {
    return path ? answer(calls().set_read_only(path, !(mode & S_IWUSR))) : -ENOENT;
}

// Of the two times the unit keeps that of the last change, which it sets to now by itself.
int set_times(const char* path, const timespec* times, fuse_file_info*) {
    const timespec& modified = times[1];
    const bool is_given = modified.tv_nsec != UTIME_OMIT && modified.tv_nsec != UTIME_NOW;
    return is_given && path ? answer(calls().set_modified(path, modified.tv_sec)) : 0;
}

int tell_room(const char* path, struct statvfs* status) {
    view_room room;
    if (const int error = calls().room(path, room)) {
        return answer(error);
    }
    status->f_bsize = status->f_frsize = size_t(std::max<int64_t>(room.unit, 1));
    status->f_blocks = uint64_t(room.total) / status->f_frsize;
    status->f_bfree = status->f_bavail = uint64_t(room.free) / status->f_frsize;
    status->f_namemax = 255;
    return 0;
}

fuse_operations operations() {
    fuse_operations all = {};
    all.init = begin;
    all.getattr = get_status;
    all.readdir = read_folder;
    all.open = open_file;
    all.create = create_file;
    all.truncate = resize;
    all.chmod = change_mode;
    all.statfs = tell_room;
    all.read = [](const char*, char* buffer, size_t size, off_t position, fuse_file_info* opened) {
        return answer_count(file_of(opened).read(position, buffer, size));
    };
    all.write = [](const char*, const char* data, size_t size, off_t position, fuse_file_info* opened) {
        return answer_count(file_of(opened).write(position, data, size));
    };
    all.fsync = [](const char*, int, fuse_file_info* opened) { return answer(file_of(opened).sync()); };
    all.flush = [](const char*, fuse_file_info* opened) { return answer(file_of(opened).settle()); };
    all.release = [](const char*, fuse_file_info* opened) {
        delete &file_of(opened);
        return 0;
    };
    all.unlink = [](const char* path) { return answer(calls().unlink(path)); };
    all.mkdir = [](const char* path, mode_t) { return answer(calls().mkdir(path)); };
    all.rmdir = [](const char* path) { return answer(calls().rmdir(path)); };
    all.rename = [](const char* from, const char* to, unsigned flags) {
        constexpr unsigned KEEP = 1, EXCHANGE = 2;
        return flags & EXCHANGE ? -EINVAL : answer(calls().rename(from, to, !(flags & KEEP)));
    };
    all.utimens = set_times;
    return all;
}

void keep_complaint(fuse_log_level, const char* format, va_list arguments) {
    char text[200];
    vsnprintf(text, sizeof text, format, arguments);
    last_complaint = text;
    last_complaint.erase(last_complaint.find_last_not_of("\n ") + 1);
}

} // namespace

bool host_view_mount(const std::string& folder, const view_calls& calls, std::string& problem) {
    unmount(folder);
    if (!host_make_folder(folder)) {
        problem = host_problem();
        return false;
    }
    fuse_set_log_func(keep_complaint);
    static const fuse_operations all = operations();
    char program[] = "unit", options[] = "-ofsname=unit,nosuid,nodev,noexec";
    char* words[] = {program, options, nullptr};
    fuse_args arguments = FUSE_ARGS_INIT(2, words);
    fuse* view = fuse_new(&arguments, &all, sizeof all, const_cast<view_calls*>(&calls));
    fuse_opt_free_args(&arguments);
    if (!view || fuse_mount(view, folder.c_str()) != 0) {
        problem = last_complaint.empty() ? "FUSE can't be mounted" : last_complaint;
        return false;
    }
    session = fuse_get_session(view);
    mounted_at = folder;
    return true;
}

void host_view_serve() {
    fuse_buf request = {};
    for (int size = 1; size > 0 || size == -EINTR;) {
        size = fuse_session_receive_buf(session, &request);
        if (size > 0) {
            fuse_session_process_buf(session, &request);
        }
    }
    free(request.mem);
}

#else

bool host_view_mount(const std::string&, const view_calls&, std::string& problem) {
    problem = "this program was built without FUSE";
    return false;
}

void host_view_serve() {}

#endif
