#include "archive/isoimage.h"

#include "archive/isotree.h"
#include "base/errors.h"
#include "base/path.h"
#include "fs/descriptor.h"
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

int compare(const std::string& path, const std::string& source) {
    log_printf(LOG_DEBUG, "ISO_BURN: image_verify, file = %s\n", path.c_str());
    const auto failed = [&](int code, const std::string& why) {
        log_printf(LOG_DEBUG, "ISO_BURN: verify_cd_file fail, file %s, %s\n", path.c_str(), why.c_str());
        return code;
    };
    const descriptor disc(path, sys::open_read);
    if (!disc) {
        const int code = code_of_file_error(sys::failure());
        return failed(code, iso_error_text(code));
    }
    const descriptor original(source, sys::open_read);
    if (!original) {
        return failed(ISO_BAD_FILE, "unable to open source file");
    }
    const int64_t length = disc.size();
    if (length < 0 || length != original.size()) {
        return failed(ISO_BAD_FILE, "file size mismatch (act " + std::to_string(length) + " vs. req " +
                                        std::to_string(original.size()) + ")");
    }
    std::vector<char> found(PIECE);
    std::vector<char> wanted(PIECE);
    for (int64_t done = 0; done < length;) {
        const size_t size = size_t(std::min<int64_t>(PIECE, length - done));
        if (disc.read(done, found.data(), size) != int64_t(size)) {
            return failed(ISO_READ_ERROR, "CD read fail at " + std::to_string(done) + " bytes");
        }
        if (original.read(done, wanted.data(), size) != int64_t(size)) {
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
    if (sys::mount(path_bare_name(drive).c_str(), mount.c_str(), "ISO9660") != 0) {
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
