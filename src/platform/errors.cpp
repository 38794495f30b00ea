#include "platform/errors.h"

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
    {eio, "Input or output error"},
    {ebadf, "Bad file number"},
    {eagain, "No data or no room at the moment"},
    {enomem, "Out of memory"},
    {enotblk, "Not a block device"},
    {exdev, "Not on the same drive"},
    {enodev, "No such device"},
    {enotdir, "Not a directory"},
    {einval, "Invalid argument"},
    {enfile, "Too many files open in the system"},
    {emfile, "Too many open files"},
    {enospc, "No space left on the drive"},
    {erange, "Result too large"},
    {enametoolong, "Name too long"},
    {enotempty, "Directory not empty"},
    {enotsup, "Not supported"},
    {eeof, "End of file"},
    {enosupp, "Not supported by the device"},
    {ebadformat, "Unknown or damaged format"},
    {enomedium, "No medium in the drive"},
    {ebusy, "In use"},
    {enxio, "Device not configured"},
    {eacces, "Access denied"},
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

const char* error_text(int number) {
    for (const error_row& row : error_texts) {
        if (row.number == number) {
            return row.text;
        }
    }
    return "Unknown error";
}

} // namespace sys
