#include "base/errors.h"

namespace sys {

namespace {

thread_local int last_error = 0;

struct error_row {
    int number;
    const char* text;
};

constexpr error_row error_texts[] = {
    {0, "No error"},
    {eperm, "Operation not permitted"},
    {enoent, "No such file or directory"},
    {eio, "I/O error"},
    {ebadf, "Bad file handle"},
    {eagain, "Try again later"},
    {enomem, "Out of memory"},
    {enotblk, "Block device required"},
    {einuse, "Resource busy"},
    {exdev, "Not on the same drive"},
    {enodev, "No such device"},
    {enotdir, "Not a directory"},
    {einval, "Invalid argument"},
    {enfile, "Too many open files in system"},
    {emfile, "Too many open files"},
    {enospc, "No space left on device"},
    {erange, "Result too large"},
    {enametoolong, "File name too long"},
    {enotempty, "Directory not empty"},
    {enotsup, "Not supported"},
    {eeof, "End of file"},
    {enosupp, "Not supported by the device"},
    {ebadformat, "Invalid media format"},
    {enomedium, "No medium (in disk/tape drive)"},
    {ebusy, "Sharing error for file"},
    {emediachanged, "Media changed"},
    {emediarequest, "Media change request"},
    {enxio, "Device not configured"},
    {eacces, "Permission denied"},
    {eexist, "Exists already"},
    {enotty, "Not a terminal"},
    {etimedout, "Timed out"},
    {econnreset, "Connection closed by the other side"},
    {econnrefused, "Connection refused"},
    {ehostunreach, "Host not reachable"},
    {eaddrinuse, "Address in use"},
};

} // namespace

int error() {
    return last_error;
}

void set_error(int number) {
    last_error = number;
}

int fail(int number) {
    last_error = number;
    return -1;
}

int failure() {
    return last_error ? last_error : int(eio);
}

const char* error_text(int number) {
    for (const error_row& row : error_texts) {
        if (row.number == number) {
            return row.text;
        }
    }
    return "Unknown error";
}

} // namespace sys
