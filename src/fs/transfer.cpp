#include "fs/transfer.h"

#include "platform/errors.h"

namespace {

int complete(int64_t done, size_t wanted) {
    return done == int64_t(wanted) ? 0 : done < 0 ? int(-done) : int(sys::eio);
}

} // namespace

int read_all(const open_device& device, int64_t place, void* buffer, size_t size) {
    return complete(device.read(place, buffer, size), size);
}

int write_all(const open_device& device, int64_t place, const void* data, size_t size) {
    return complete(device.write(place, data, size), size);
}
