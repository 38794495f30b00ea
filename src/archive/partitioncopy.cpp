#include "archive/partitioncopy.h"

#include "archive/chosencameras.h"
#include "archive/wholepartition.h"
#include "base/format.h"
#include "store/timelist.h"

#include <cstdio>

namespace {

constexpr const char* MOUNT = "/!copies";
constexpr const char* TYPE = "COPIES";

// "/2-17-F.PAR": realm, file and cameras
class copies : public file_system {
  public:
    int open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) override {
        partition_place place;
        unsigned long long cameras;
        if (flags & sys::open_write) {
            return sys::eacces;
        }
        if (std::sscanf(std::string(path).c_str(), "/%d-%d-%llx", &place.realm, &place.file, &cameras) != 3) {
            return sys::enoent;
        }
        const std::string partition = fs_partition_path(place);
        return cameras == 0 ? open_whole_partition(partition, file)
                            : open_chosen_cameras(partition, mask64(cameras), file);
    }
    int stat(std::string_view path, sys::file_status& status) override {
        std::unique_ptr<open_file> file;
        const int error = open(path, sys::open_read, 0, file);
        return error ? error : file->status(status);
    }
};

int mount_copies(const std::string&, std::shared_ptr<file_system>& volume) {
    volume = std::make_shared<copies>();
    return 0;
}

} // namespace

void partition_copies_init() {
    fs_filesys_register({TYPE, mount_copies});
    sys::mount("", MOUNT, TYPE);
}

std::string partition_copy_path(partition_place place, mask64 cameras) {
    return strprintf("%s/%d-%d-%llX.PAR", MOUNT, place.realm, place.file,
                     static_cast<unsigned long long>(cameras.bits()));
}
