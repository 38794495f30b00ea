/*
 * Works out how many partition files of one size a drive can hold, then makes the missing ones in
 * free stretches behind the reserved start. The wanted number comes from the drive's total size,
 * so files made earlier are counted in and not taken off. A loop then keeps files of the right
 * size and asks for a place for the others. Progress is shown through the shared realm_build and
 * its system variables, and the number reached goes back into the configuration.
 */
#include "store/realmbuild.h"

#include "base/files.h"
#include "base/format.h"
#include "base/path.h"
#include "fs/fileapi.h"
#include "os/log.h"
#include "store/variables.h"

#include <algorithm>

namespace {

constexpr int FOLDER_FILES = 64;
constexpr int64_t MIB = 1 << 20;

// Rounds up: parts(65, 64) is 2 and parts(0, 64) is 0. The divisor must be above zero, which is
// why cluster sizes are raised to at least 1 before they get here.
constexpr int64_t parts(int64_t size, int64_t of) {
    return (size + of - 1) / of;
}

// How many files leave room for their folders and for what is kept free at the start of the drive.
int files_that_fit(const std::string& drive, const realm_config& config) {
    const int64_t total = fs_get_total_size(drive.c_str());
    if (total <= 0) {
        return 0;
    }
    const int64_t cluster = std::max<int64_t>(fs_get_cluster_size(drive.c_str()), 1);
    const int64_t offset = int64_t(config.part_offset) * DISK_OFFSET_UNIT;
    // With no offset and nfiles = -1, a drive of exactly 102 files of 10485760 bytes and clusters
    // of 65536 gives most = 102 and 2 folders. The overhead is 3 clusters and the entries take 2,
    // so 327680 bytes go off and 101 files remain.
    const int64_t most = std::max<int64_t>(total - offset, 0) / config.filesize;
    const int64_t wanted = config.nfiles >= 0 ? std::min<int64_t>(config.nfiles, most) : most;
    const int64_t folders = parts(wanted, FOLDER_FILES);
    const int64_t overhead =
        cluster * (parts(FOLDER_FILES * folders, cluster) + folders * parts(4096, cluster));
    const int64_t entries = 2 * cluster * parts(FOLDER_FILES * wanted + FOLDER_FILES - 1, cluster);
    return int(std::clamp<int64_t>((total - offset - overhead - entries) / config.filesize, 0, wanted));
}

// Places for one file after the other in the free stretches of a drive, behind what is kept free.
class free_places {
  public:
    free_places(const std::string& on, const realm_config& config)
        : drive(on), size(config.filesize), offset(int64_t(config.part_offset) * DISK_OFFSET_UNIT) {
        list();
    }

    bool take(int64_t& place) { // -1: anywhere
        place = -1;
        if (!listed) {
            return true;
        }
        // Lists again at most once, and just when a place was taken since the last list. A fresh
        // list that is empty thus ends the search at once.
        for (bool again = taken; runs.empty() && again; again = false) {
            list();
        }
        if (runs.empty()) {
            return false;
        }
        byte_run& run = runs.front();
        place = run.start;
        taken = true;
        run.start += size;
        run.length -= size;
        if (run.length < size) {
            runs.erase(runs.begin());
        }
        return true;
    }

  private:
    void list() {
        taken = false;
        listed = get_free_list(drive.c_str(), runs, size) >= 0;
        if (!listed) {
            log_printf(LOG_DEBUG, "FSIMAGEP: get_free_list failed, nfree = %d, error = %d\n", -1,
                       sys::error());
            return;
        }
        const int64_t cluster = std::max<int64_t>(fs_get_cluster_size(drive.c_str()), 1);
        for (byte_run& run : runs) {
            // Skips whole clusters, so that the start keeps its position within a cluster. With
            // offset 65536, clusters of 16384 and a run at 20480, 3 clusters go and the run starts
            // at 69632.
            const int64_t skipped = parts(std::max<int64_t>(offset - run.start, 0), cluster) * cluster;
            run.start += skipped;
            run.length -= skipped;
        }
        std::erase_if(runs, [this](const byte_run& run) { return run.length < size; });
        log_printf(LOG_DEBUG, "FSIMAGEP: nfree = %d\n", int(runs.size()));
    }

    const std::string drive;
    const int64_t size;
    const int64_t offset;
    std::vector<byte_run> runs;
    bool listed = false;
    bool taken = false; // any since they were listed
};

bool has_size(const std::string& path, int64_t size) {
    sys::file_status status;
    return sys::stat(path.c_str(), &status) == 0 && status.size == size;
}

// The fields are set before the names are announced, so that a reader who reacts to the change
// finds the new values.
void show_progress(const std::string& realm, int files) {
    realm_build.path.set(realm);
    realm_build.files = files;
    realm_build.done = 0;
    realm_build.active = 1;
    for (const char* name : {"realm_build_path", "realm_build_nfiles", "realm_build_active"}) {
        sysvar_changed(name);
    }
}

void show_end() {
    realm_build.active = 0;
    sysvar_changed("realm_build_active");
}

// The number of files from the first to the last one.
int make_files(const std::string& realm, const realm_config& config, int wanted) {
    free_places places(path_root(realm), config);
    bool room = true;
    int end = 0;
    for (int file = 0; file < wanted; ++file) {
        const std::string path = partition_path(realm, file);
        if (file % FOLDER_FILES == 0) {
            log_printf(LOG_DEBUG, "FSIMAGEP: Initialising video directory %s (VID%05d to VID%05d)\n",
                       path_dir_part(path).c_str(), file, std::min(file + FOLDER_FILES, wanted) - 1);
        }
        int64_t place;
        const bool present = has_size(path, config.filesize);
        // Once room is false nothing more is made, but the loop goes on to count files that are
        // there. With 0 to 4 and 6 present and no room for 5, end is 7 while done is 6.
        if (!present && room) {
            room = places.take(place) && create_contiguous(path.c_str(), config.filesize, place) != 0;
            if (!room) {
                log_printf(LOG_DEBUG, "FSIMAGEP: fs_make_file failed on %s\n", path.c_str());
            }
        }
        if (present || room) {
            end = file + 1;
            ++realm_build.done;
            sysvar_changed("realm_build_ndone");
        }
    }
    return end;
}

} // namespace

std::string partition_path(const std::string& realm, int file) {
    return strprintf("%s/DIR%05d/VID%05d.PAR", realm.c_str(), file / FOLDER_FILES, file);
}

int fs_realm_create(const std::string& realm, realm_config& config) {
    log_printf(LOG_DEBUG, "FSIMAGEP: fs_realm_create root path %s, nfiles = %d\n", realm.c_str(),
               config.nfiles);
    int wanted = files_that_fit(path_root(realm), config);
    // Stops at the first file that is missing or has another size. A fixed nfiles is a limit and
    // isn't raised here.
    while (config.nfiles < 0 && has_size(partition_path(realm, wanted), config.filesize)) {
        ++wanted; // made when less was kept free
    }
    show_progress(realm, wanted);
    config.nfiles = make_files(realm, config, wanted);
    show_end();
    // Widened before the product, as 300 files of 10485760 bytes are already more than a signed
    // 32-bit number holds.
    log_printf(LOG_DEBUG, "FSIMAGEP: total bytes = %lldMB, total partitions = %d, nfiles = %d\n",
               (long long)(int64_t(config.nfiles) * config.filesize / MIB), wanted, config.nfiles);
    return config.nfiles > 0 ? 0 : -1;
}
