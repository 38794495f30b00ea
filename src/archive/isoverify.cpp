#include "archive/isotree.h"

#include "base/errors.h"
#include "base/files.h"
#include "fs/fileapi.h"
#include "os/log.h"

#include <cstring>

namespace {

constexpr size_t PIECE = 1 << 18;

int code_of_file_error(int error) {
    switch (error) {
    case sys::eio:
        return ISO_READ_ERROR;
    case sys::ebadf:
    case sys::emfile:
        return ISO_FILE_SYSTEM;
    case sys::enomem:
        return ISO_NO_MEMORY;
    case sys::enodev:
        return ISO_DRIVE_ERROR;
    default:
        return ISO_BAD_FILE;
    }
}

struct read_file {
    explicit read_file(const std::string& path) : number(sys::open(path.c_str(), sys::open_read)) {
        sys::file_status status;
        size = number >= 0 && sys::fstat(number, &status) == 0 ? status.size : -1;
    }
    ~read_file() {
        if (number >= 0) {
            sys::close(number);
        }
    }
    read_file(const read_file&) = delete;
    read_file& operator=(const read_file&) = delete;

    const int number;
    int64_t size;
};

int compare(const std::string& path, const std::string& source) {
    log_printf(LOG_DEBUG, "ISO_BURN: image_verify, file = %s\n", path.c_str());
    const auto failed = [&](int code, const std::string& why) {
        log_printf(LOG_DEBUG, "ISO_BURN: verify_cd_file fail, file %s, %s\n", path.c_str(), why.c_str());
        return code;
    };
    const read_file disc(path);
    if (disc.number < 0) {
        const int code = code_of_file_error(sys::failure());
        return failed(code, iso_error_text(code));
    }
    const read_file original(source);
    if (original.number < 0) {
        return failed(ISO_BAD_FILE, "unable to open source file");
    }
    if (disc.size != original.size) {
        return failed(ISO_BAD_FILE, "file size mismatch (act " + std::to_string(disc.size) + " vs. req " +
                                        std::to_string(original.size) + ")");
    }
    std::vector<char> found(PIECE);
    std::vector<char> wanted(PIECE);
    for (int64_t done = 0; done < disc.size;) {
        const size_t size = size_t(std::min<int64_t>(PIECE, disc.size - done));
        if (sys::read(disc.number, found.data(), size) != ssize_t(size)) {
            return failed(ISO_READ_ERROR, "CD read fail at " + std::to_string(done) + " bytes");
        }
        if (sys::read(original.number, wanted.data(), size) != ssize_t(size)) {
            return failed(ISO_BAD_FILE, "source read fail at " + std::to_string(done) + " bytes");
        }
        done += int64_t(size);
        if (std::memcmp(found.data(), wanted.data(), size) != 0) {
            return failed(ISO_BAD_FILE, "data mismatch at " + std::to_string(done) + " bytes");
        }
    }
    return ISO_OK;
}

std::string path_of(const iso_node& folder) {
    return folder.parent == &folder ? "" : path_of(*folder.parent) + "/" + folder.name;
}

} // namespace

int iso_image_verify(iso_image* image, const std::string& drive) {
    if (!image) {
        log_printf(LOG_DEBUG, "ISO_BURN: iso_image_verify fail, invalid image control block\n");
        return ISO_BAD_IMAGE;
    }
    const std::string mount = fs_unique_name("/!", "");
    if (sys::mount(drive.substr(0, drive.find(':')).c_str(), mount.c_str(), "ISO9660") != 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: iso_image_verify fail, cannot mount media\n");
        return code_of_file_error(sys::failure());
    }
    int result = ISO_OK;
    for (const iso_node* folder : iso_folders(*image)) {
        for (const auto& child : folder->children) {
            if (!child->is_folder && result == ISO_OK) {
                result = compare(mount + path_of(*folder) + "/" + child->name, child->source);
            }
        }
    }
    sys::umount(mount.c_str());
    return result;
}
