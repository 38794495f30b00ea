#include "archive/archivesettings.h"
#include "archive/filetree.h"
#include "archive/target.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/path.h"
#include "fs/fileapi.h"
#include "os/log.h"

#include <vector>

namespace {

constexpr size_t PIECE = 1 << 20;
constexpr const char* UNFINISHED = ".part"; // until it is whole

class drive_folder : public archive_target {
  public:
    explicit drive_folder(archive_progress& progress) : progress(progress) {}

    int open() override;
    int put(archive_source& source, std::string& path, const std::string& tag) override;
    int put_viewer(const std::string& folder) override;
    int finish() override;
    bool has(const std::string& path) override;
    void remove(const std::string& path) override { sys::unlink(place(path).c_str()); }
    std::string heading() const override { return "Drive Archive, " + root; }

  private:
    file_sample look_into(const std::string& path) override { return sample_of(place(path)); }
    int copy(archive_source& source, const std::string& target);
    std::string place(const std::string& path) const { return root + "/" + path; }
    int why_not() const; // a write failed

    archive_progress& progress;
    std::string root;
};

int drive_folder::open() {
    const std::string drive = archive_drive_root();
    if (!archive_drive_is_there()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Archive drive gone\n");
        return ARCHIVE_NO_DRIVE;
    }
    root = path_cat(drive, drive_directory.get());
    return ARCHIVE_DONE;
}

int drive_folder::why_not() const {
    return !archive_drive_is_there()     ? ARCHIVE_NO_DRIVE
           : sys::error() == sys::enospc ? ARCHIVE_FULL
                                         : ARCHIVE_NO_FOLDER;
}

bool drive_folder::has(const std::string& path) {
    sys::file_status status;
    return sys::stat(place(path).c_str(), &status) == 0;
}

int drive_folder::put(archive_source& source, std::string& path, const std::string& tag) {
    path = free_path(path, tag);
    return copy(source, place(path));
}

int drive_folder::copy(archive_source& source, const std::string& target) {
    if (!source.open()) {
        return ARCHIVE_INCOMPLETE;
    }
    const std::string unfinished = target + UNFINISHED;
    fs_mktree(target.c_str());
    const int file = sys::open(unfinished.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        return why_not();
    }
    std::vector<char> buffer(PIECE);
    ssize_t got;
    int result = ARCHIVE_DONE;
    while (result == ARCHIVE_DONE && (got = source.read(buffer.data(), buffer.size())) != 0) {
        if (got < 0) {
            result = source.is_aborted() ? ARCHIVE_ABORTED : ARCHIVE_INCOMPLETE;
        } else if (const ssize_t written = sys::write(file, buffer.data(), size_t(got)); written != got) {
            result = written >= 0 ? int(ARCHIVE_FULL) : why_not();
        }
    }
    if (sys::close(file) != 0 && result == ARCHIVE_DONE) {
        result = why_not();
    }
    if (result == ARCHIVE_DONE) {
        result = sys::replace(unfinished.c_str(), target.c_str()) == 0 ? int(ARCHIVE_DONE) : why_not();
    }
    if (result != ARCHIVE_DONE) {
        sys::unlink(unfinished.c_str());
    }
    return result;
}

int drive_folder::put_viewer(const std::string& folder) {
    int result = ARCHIVE_DONE;
    file_op_walk_tree(folder, 0, [&](const std::string& file, const FS_DSTAT&) {
        archive_source source(file, progress);
        const int copied = copy(source, path_root(root) + file.substr(folder.size()));
        result = result ? result : copied;
    });
    return result;
}

// People pull a drive as soon as they are told that it is done.
int drive_folder::finish() {
    return sys::path_ioctl(root.c_str(), FS_SYNC, nullptr) == 0 ? ARCHIVE_DONE : why_not();
}

} // namespace

std::unique_ptr<archive_target> drive_target(archive_progress& progress) {
    return std::make_unique<drive_folder>(progress);
}
