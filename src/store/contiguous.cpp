#include "store/contiguous.h"

#include "base/errors.h"
#include "base/files.h"
#include "disks/transfer.h"
#include "fs/fileapi.h"

#include <utility>

int contiguous_file::open(const std::string& path, bool writes) {
    close();
    file = sys::open(path.c_str(), writes ? sys::open_read | sys::open_write : sys::open_read);
    sys::file_status status;
    file_address address;
    int error =
        file < 0 || sys::fstat(file, &status) != 0 || file_extent(file, address) != 0 ? sys::failure() : 0;
    if (!error && writes) {
        error = device.open(address.device);
    }
    if (error) {
        close();
        return sys::fail(error);
    }
    start = address.start;
    length = status.size;
    return 0;
}

int contiguous_file::close() {
    const int closing = std::exchange(file, -1);
    const int error = device.close();
    return closing >= 0 && sys::close(closing) != 0 ? -1 : error ? sys::fail(error) : 0;
}

int contiguous_file::read(int64_t position, void* buffer, size_t size) const {
    if (sys::lseek(file, position, SEEK_SET) < 0) {
        return -1;
    }
    const ssize_t done = sys::read(file, buffer, size);
    return done < 0 ? -1 : size_t(done) < size ? sys::fail(sys::eeof) : 0;
}

int contiguous_file::write(int64_t position, const void* data, size_t size) const {
    if (position < 0 || position > length - int64_t(size)) {
        return sys::fail(sys::enospc);
    }
    const int error = write_all(device, start + position, data, size);
    return error ? sys::fail(error) : 0;
}

int contiguous_file::sync() const {
    const int64_t result = device.ioctl(IOC_SYNC_CACHE);
    return result < 0 ? sys::fail(int(-result)) : 0;
}

int contiguous_file::truncate(int64_t size) {
    if (sys::ftruncate(file, size) != 0) {
        return -1;
    }
    length = size;
    return 0;
}
