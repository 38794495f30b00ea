#pragma once

// A volume for a disc (ISO 9660) while it is put together: a tree of folders and files that still lie in
// their places. Nothing is written before iso_image_burn(). One thread at a time uses an image.
//
//     blocks 0 to 15   zeros
//     16, 17           volume descriptor, terminator
//     from 18 on       path table for small-endian machines, and one for the others; folders; files
//     16 blocks        zeros, which some drives want to read ahead
//
// Calls return 0 or an iso_error.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

enum iso_error : int {
    ISO_OK = 0,
    ISO_NO_MEMORY = -1,
    ISO_BAD_IMAGE = -2,
    ISO_IMAGE_FULL = -3,
    ISO_BAD_FILE = -4,
    ISO_BAD_PARAMETER = -5,
    ISO_NO_TEMP_SPACE = -6,
    ISO_NO_TEMP_COPY = -7,
    ISO_DRIVE_ERROR = -8,
    ISO_TIMEOUT = -9,
    ISO_PROTECTED = -10,
    ISO_NO_DISC = -11,
    ISO_MEDIUM_FAULT = -12,
    ISO_READ_ERROR = -13,
    ISO_WRITE_ERROR = -14,
    ISO_DISC_FULL = -15,
    ISO_FILE_SYSTEM = -16,
};
const char* iso_error_text(int code);

struct iso_image;
struct iso_image_deleter {
    void operator()(iso_image* image) const;
};
using iso_image_pointer = std::unique_ptr<iso_image, iso_image_deleter>;

// Null when the capacity, in kB, is below 1 MiB or the drive for temporary files has less than 10 MiB free.
iso_image_pointer iso_image_start(const std::string& volume, uint32_t capacity,
                                  const std::string& temp_drive);

enum class iso_source : int {
    in_place = 0,
    copied = 1,    // a temporary copy goes onto the disc: the file may change meanwhile
    temporary = 2, // deleted with the image
};
int iso_image_add_file(iso_image* image, const std::string& source, const std::string& target,
                       iso_source how);
int iso_image_add_tree(iso_image* image, const std::string& folder, const std::string& target,
                       iso_source how); // the number of files that failed

struct iso_image_info { // kB
    uint32_t used = 0;
    uint32_t free = 0;
    int files = 0;
    int folders = 0;
    std::string volume;
};
int iso_image_get_info(const iso_image* image, iso_image_info& info);

using iso_written = std::function<void(int64_t bytes)>; // told of each piece
int iso_image_burn(iso_image* image, const std::string& drive, const iso_written& written = {});
int iso_image_verify(iso_image* image, const std::string& drive); // reads the disc and compares every file
