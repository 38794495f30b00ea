#include "services/smbview.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "board/smbd.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "services/ownersfiles.h"
#include "websrv/accounts.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace {

constexpr uint32_t WRITE_PERMISSIONS = 0x920000;

smb_config config; // changes no more once there are calls

struct place {
    const smb_share* share = nullptr; // null: a folder above the shares
    smb_right right;
    std::string path; // canonical
};

// Access is judged by the same path that is then used.
int find(const std::string& asked, place& found) {
    found = {};
    const size_t user_end = asked.find('/', 1);
    if (user_end == asked.npos) {
        return 0;
    }
    const std::string user = asked.substr(1, user_end - 1);
    const size_t number_end = std::min(asked.find('/', user_end + 1), asked.size());
    const auto number =
        whole_number<size_t>(std::string_view(asked).substr(user_end + 1, number_end - user_end - 1));
    const std::string rest = asked.substr(number_end);
    if (!number || *number >= config.shares.size()) {
        return sys::enoent;
    }
    if (rest.find_first_of("\\:") != rest.npos) { // would separate names, or begin a drive
        return sys::einval;
    }
    found.share = &config.shares[*number];
    found.right = config.right(user == SMB_GUEST ? "" : user, *found.share);
    if (!found.right.read && !found.right.write && !rest.empty()) { // the share itself is no secret
        return sys::eacces;
    }
    const int error = fs_canonical_path((found.share->path + rest).c_str(), found.path);
    found.right.write = found.right.write &&
                        !(accounts_exist() && (holds_secrets(found.path) || belongs_to_owner(found.path)));
    return error;
}

int find_writable(const std::string& asked, place& found) {
    const int error = find(asked, found);
    return error ? error : found.right.write ? 0 : int(sys::eacces);
}

int result_of(int result) {
    return result == 0 ? 0 : sys::failure();
}

// Devices are no files here.
int status_of(const std::string& path, sys::file_status& status) {
    if (path == "/") {
        status.mode = sys::mode_directory | sys::mode_all_permissions;
        return 0;
    }
    const int error = result_of(sys::stat(path.c_str(), &status));
    return error ? error : status.mode & (sys::mode_directory | sys::mode_regular) ? 0 : int(sys::enoent);
}

// A file that is open here, the same one for all clients: a volume lets only one write at a time, and neither
// removes nor renames what is open. So it is closed as soon as one client closes it, though the host tells
// the end of a file only later, and opens again when more is asked.
class shared_file {
  public:
    explicit shared_file(std::string path) : path(std::move(path)) {}
    ~shared_file() { close_now(); }

    int open(uint32_t flags) {
        std::lock_guard guard(lock);
        close_now();
        const uint32_t wanted = access | (flags & (sys::open_read | sys::open_write));
        file = sys::open(path.c_str(), flags | wanted, sys::mode_all_permissions);
        if (file < 0) {
            return sys::failure();
        }
        access = wanted;
        return 0;
    }
    int close() {
        std::lock_guard guard(lock);
        return close_now();
    }

    // A call on the open file
    template <class CALL> int64_t use(CALL call) {
        std::lock_guard guard(lock);
        if (file < 0) {
            file = sys::open(path.c_str(), access);
        }
        const int64_t result = file < 0 ? -1 : call(file);
        return result < 0 ? -sys::failure() : result;
    }

    int unlink() {
        std::lock_guard guard(lock);
        close_now();
        return result_of(sys::unlink(path.c_str()));
    }
    int rename(const std::string& to) {
        std::lock_guard guard(lock);
        close_now();
        const int error = result_of(sys::rename(path.c_str(), to.c_str()));
        path = error ? path : to;
        return error;
    }

  private:
    int close_now() { return file < 0 ? 0 : result_of(sys::close(std::exchange(file, -1))); }

    std::mutex lock;
    std::string path;
    uint32_t access = 0; // what any client has asked for
    int file = -1;
};

std::mutex files_lock;
std::map<std::string, std::weak_ptr<shared_file>, less_without_case> files;

std::shared_ptr<shared_file> file_at(const std::string& path) {
    std::lock_guard guard(files_lock);
    std::erase_if(files, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr<shared_file> file = files[path].lock();
    if (!file) {
        file = std::make_shared<shared_file>(path);
        files[path] = file;
    }
    return file;
}

int rename_file(const std::string& from, const std::string& to) {
    const std::shared_ptr<shared_file> file = file_at(from);
    const int error = file->rename(to);
    if (!error) {
        std::lock_guard guard(files_lock);
        files.erase(from);
        files[to] = file;
    }
    return error;
}

class drive_file : public view_file { // of one client
  public:
    drive_file(std::shared_ptr<shared_file> file, std::string path, bool readable)
        : file(std::move(file)), path(std::move(path)), readable(readable) {}

    int64_t read(int64_t position, void* buffer, size_t size) override {
        if (!readable) {
            return -sys::eacces;
        }
        return file->use([&](int open) {
            return sys::lseek(open, position, SEEK_SET) < 0 ? -1 : sys::read(open, buffer, size);
        });
    }
    int64_t write(int64_t position, const void* data, size_t size) override {
        return change([&](int open) {
            return sys::lseek(open, position, SEEK_SET) < 0 ? -1 : sys::write(open, data, size);
        });
    }
    int resize(int64_t size) override {
        return int(-change([&](int open) { return sys::ftruncate(open, size); }));
    }
    int sync() override {
        return int(-file->use([](int open) { return sys::fsync(open); }));
    }
    int settle() override { return file->close(); }

  private:
    template <class CALL> int64_t change(CALL call) {
        return file->use([&](int open) -> int64_t {
            const int64_t before = sys::lseek(open, 0, SEEK_END);
            const int64_t result = call(open);
            if (sys::lseek(open, 0, SEEK_END) > before && has_no_room_for_others(path)) {
                sys::ftruncate(open, before);
                return sys::fail(sys::enospc);
            }
            return result;
        });
    }

    const std::shared_ptr<shared_file> file;
    const std::string path; // when it was opened
    const bool readable;
};

bool is_dos_name(std::string_view path) {
    const std::string_view name = path.substr(path.rfind('/') + 1);
    const size_t dot = std::min(name.find('.'), name.size());
    return dot >= 1 && dot <= 8 && name.size() - dot <= 4 && name.find_first_of(". ", dot + 1) == name.npos &&
           name.find(' ') == name.npos;
}

int find_new(const std::string& asked, place& at) {
    const int error = find_writable(asked, at);
    return error ? error : at.share && at.share->dos_names && !is_dos_name(at.path) ? int(sys::einval) : 0;
}

int stat_entry(const std::string& asked, view_entry& entry) {
    place at;
    if (const int error = find(asked, at)) {
        return error;
    }
    entry.id = std::hash<std::string>()(str_copy_upper(at.share ? at.path : "//" + asked));
    entry.is_folder = !at.share;
    if (!at.share) {
        return 0;
    }
    sys::file_status status;
    const int error = status_of(at.path, status);
    entry.is_folder = status.mode & sys::mode_directory;
    entry.closed = !at.right.read && !at.right.write;
    entry.read_only = !entry.is_folder && (!at.right.write || !(status.mode & WRITE_PERMISSIONS));
    entry.size = status.size;
    entry.modified = status.modified;
    return error;
}

// Whoever may only write sees no names: the file server looks for one in other letters before it makes a
// file, so this can't be refused.
int list_folder(const std::string& asked, const std::function<void(const char*)>& found) {
    place at;
    if (const int error = find(asked, at)) {
        return error;
    }
    if (!at.right.read) {
        return at.right.write ? 0 : int(sys::eacces);
    }
    const std::unique_ptr<sys::directory, int (*)(sys::directory*)> folder(sys::opendir(at.path.c_str()),
                                                                           sys::closedir);
    if (!folder) {
        return sys::failure();
    }
    sys::directory_entry entry;
    while (sys::readdir(folder.get(), &entry)) {
        const std::string_view name = entry.name;
        if (name != "." && name != ".." && (entry.is_directory || entry.status.mode & sys::mode_regular)) {
            found(entry.name);
        }
    }
    return 0;
}

int open_place(const std::string& asked, uint32_t flags, std::unique_ptr<view_file>& file) {
    place at;
    const bool writes = flags & (sys::open_write | sys::open_create | sys::open_truncate);
    if (const int error = flags & sys::open_create ? find_new(asked, at) : find(asked, at)) {
        return error;
    }
    const bool readable = at.right.read && !holds_secrets(at.path);
    if (!at.share || (writes ? !at.right.write : !readable)) {
        return sys::eacces;
    }
    sys::file_status status;
    const int missing = status_of(at.path, status);
    if (missing && !(flags & sys::open_create && fs_get_total_size(at.path.c_str()) > 0)) {
        return missing;
    }
    if (missing && has_no_room_for_others(at.path)) {
        return sys::enospc;
    }
    std::shared_ptr<shared_file> opened = file_at(at.path);
    const int error = opened->open(flags);
    if (!error) {
        file = std::make_unique<drive_file>(std::move(opened), at.path, readable);
    }
    return error;
}

int remove_file(const std::string& asked) {
    place at;
    const int error = find_writable(asked, at);
    return error ? error : file_at(at.path)->unlink();
}

int make_folder(const std::string& asked) {
    place at;
    const int error = find_new(asked, at);
    return error ? error
           : has_no_room_for_others(at.path)
               ? int(sys::enospc)
               : result_of(sys::mkdir(at.path.c_str(), sys::mode_all_permissions));
}

int remove_folder(const std::string& asked) {
    place at;
    const int error = find_writable(asked, at);
    return error ? error : result_of(sys::rmdir(at.path.c_str()));
}

int rename_entry(const std::string& asked_from, const std::string& asked_to, bool replace) {
    place from, to;
    if (const int error = find_writable(asked_from, from)) {
        return error;
    }
    if (const int error = find_new(asked_to, to)) {
        return error;
    }
    if (from.share != to.share || leads_to_secrets(from.path)) {
        return sys::eacces;
    }
    int error = rename_file(from.path, to.path);
    if (error == sys::eexist && replace) {
        error = file_at(to.path)->unlink();
        error = error ? error : rename_file(from.path, to.path);
    }
    return error;
}

int set_read_only(const std::string& asked, bool read_only) {
    place at;
    sys::file_status status;
    if (const int error = find_writable(asked, at)) {
        return error;
    }
    const int error = status_of(at.path, status);
    if (error || status.mode & sys::mode_directory || read_only == !(status.mode & WRITE_PERMISSIONS)) {
        return error;
    }
    return result_of(path_setattr(at.path.c_str(), read_only ? FILE_ARCHIVE | FILE_READ_ONLY : FILE_ARCHIVE));
}

int set_modified(const std::string& asked, int64_t time) {
    place at;
    const int error = find_writable(asked, at);
    return error ? error : result_of(path_set_modified(at.path.c_str(), time));
}

int tell_room(const std::string& asked, view_room& room) {
    place at;
    if (const int error = find(asked, at)) {
        return error;
    }
    room = {fs_get_cluster_size(at.path.c_str()), std::max<int64_t>(fs_get_total_size(at.path.c_str()), 0),
            std::max<int64_t>(fs_get_free_space(at.path.c_str()), 0)};
    return 0;
}

} // namespace

const view_calls smb_view = {stat_entry,    list_folder,  open_place,    remove_file,  make_folder,
                             remove_folder, rename_entry, set_read_only, set_modified, tell_room};

void smb_view_set(const smb_config& wanted) {
    config = wanted;
}
