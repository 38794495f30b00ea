#include "hub/framestoretext.h"

#include <cstddef>
#include <iterator>

namespace {

constexpr const char* errors[] = {
    "no error",
    "invalid parameter",
    "framestore has not been initialised",
    "operation not yet implemented",
    "invalid option within framestore request",
    "overlap with uncompleted operation",
    "memory allocation failure",
    "framestore hardware not responding",
    "too many simultaneous requests",
    "invalid call from non-task context",
    "framestore access is inhibited",
};

constexpr const char* results[] = {
    "operation completed with no error",
    "timeout during operation",
    "incoming video signal failure (live cameras only)",
    "framestore operation halted",
    "error in decompress operation",
};

constexpr const char* stages[] = {
    "request queued on hold",
    "request queued on disabled camera",
    "request queued for preclamping",
    "waiting for preclamp settling",
    "request queued for collection",
    "waiting for vsync",
    "collecting into the framestore",
    "halt request being actioned",
    "request queued waiting for post-halt",
    "request queued for the JPEG codec",
    "JPEG decompression in progress",
    "request queued for IP camera collection",
    "acquiring image from IP camera",
    "image received from IP camera",
    "request queued for IP camera delay",
};

template <size_t N> const char* text_of(const char* const (&texts)[N], long index, const char* otherwise) {
    return index >= 0 && index < long(N) ? texts[index] : otherwise;
}

} // namespace

const char* fsto_error_text(int code) {
    return text_of(errors, -long(code), "unknown error");
}

const char* fsto_status_text(int status) {
    return status <= 0 ? text_of(results, -long(status), "unknown status, request completed")
                       : text_of(stages, long(status) - 1, "unknown status, request in progress");
}
