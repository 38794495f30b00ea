#include "disks/transfer.h"

#include "base/errors.h"

#include <algorithm>
#include <array>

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

int clear_all(const open_device& device, int64_t place, uint64_t size) {
    static constexpr std::array<uint8_t, 65536> zeros{};
    for (uint64_t part; size > 0; place += int64_t(part), size -= part) {
        part = std::min<uint64_t>(size, zeros.size());
        if (int error = write_all(device, place, zeros.data(), size_t(part)))
            return error;
    }
    return 0;
}
