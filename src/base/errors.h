#pragma once

// The system's own error numbers. They are stored, sent and shown; the host's errno exists only in board/.

namespace sys {

enum error_number : int {
    eperm = 1,
    enoent = 2,
    eio = 5,
    ebadf = 9,
    eagain = 11,
    enomem = 12,
    enotblk = 15,
    einuse = 16,
    exdev = 18,
    enodev = 19,
    enotdir = 20,
    einval = 22,
    enfile = 23,
    emfile = 24,
    enospc = 28,
    erange = 34,
    enametoolong = 60,
    enotempty = 66,
    enotsup = 95,
    eeof = 200,
    enosupp = 201,
    ebadformat = 203,
    enomedium = 204,
    ebusy = 205, // open in a way that excludes the caller
    emediachanged = 206,
    emediarequest = 207,
    enxio = 300, // device not configured
    eacces = 301,
    eexist = 302,
    enotty = 303,
    etimedout = 360,
    econnreset = 361,
    econnrefused = 362,
    ehostunreach = 363,
    eaddrinuse = 364,
};

int error(); // the calling thread's last error
void set_error(int number);
int fail(int number); // sets it, for a call that then returns -1
int failure();        // why the last call failed: never 0
const char* error_text(int number);

} // namespace sys
