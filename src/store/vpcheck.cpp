#include "store/vpcheck.h"

#include "base/files.h"
#include "fs/fileapi.h"
#include "fs/filesys.h"
#include "hub/command.h"
#include "store/partitionreader.h"
#include "store/realmbuild.h"
#include "store/realms.h"
#include "store/timelist.h"

namespace {

constexpr uint32_t ANY_WRITE = 0222 << 16;

int check_partition(const std::string& path, int64_t size) {
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) != 0) {
        console_printf("Cannot read attributes for %s\r\n", path.c_str());
        return 1;
    }
    int errors = 0;
    if ((status.mode & ANY_WRITE) == 0) {
        ++errors;
        console_printf("ERROR: file %s is read only", path.c_str());
        console_printf(path_setattr(path.c_str(), FILE_ARCHIVE) == 0 ? " - corrected\r\n"
                                                                     : " - failed to correct<<<<<<<<<<\r\n");
    }
    if (status.size != size) {
        ++errors;
        console_printf("Incorrect file size for %s (expected %d, actual %d)\r\n", path.c_str(), int(size),
                       int(status.size));
    }
    return errors;
}

// Its pictures are found again soon.
int check_recordings(partition_place place, const std::string& path) {
    partition_record record;
    partition_reader reader;
    if (!fs_get_partition(place, record) || record.entries == 0 || reader.open(path) == 0) {
        return 0;
    }
    console_printf("ERROR: file %s can't be read - its pictures are looked for\r\n", path.c_str());
    fs_report_damage(place);
    return 1;
}

void check_all(tn_session&) {
    const std::vector<realm_pointer> used = used_realms();
    for (const realm_pointer& realm : used) {
        std::unique_lock guard(store_lock);
        const bool disabled = realm->disabled;
        const int files = int(realm->partitions.size());
        const int size = realm->config.filesize;
        guard.unlock();
        console_printf("Realm %d/%d  :%s, ", realm->number, int(used.size()), realm->path.c_str());
        if (disabled) {
            console_printf("Disabled\r\n");
            continue;
        }
        console_printf("(%d files)\r\n", files);
        int errors = 0;
        for (int file = 0; file < files; ++file) {
            const std::string path = partition_path(realm->path, file);
            errors += check_partition(path, size) + check_recordings({realm->number, file}, path);
        }
        console_printf("Realm %s check complete, %d errors found\r\n\r\n", realm->path.c_str(), errors);
    }
    console_printf("VPCHECK finished\r");
}

} // namespace

void vpcheck_init() {
    tn_cmd_add("VPCHECK", check_all, "Runs Video partition check\r\n");
}
