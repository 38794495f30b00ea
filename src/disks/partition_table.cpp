#include "disks/partition_table.h"

#include "base/errors.h"
#include "disks/transfer.h"
#include "os/log.h"

int partition_disk::inspect(const char* caller, uint32_t needed_flags) {
    media_information media;
    if (device.ioctl(IOC_GET_MEDIAINFO, &media) < 0) {
        log_printf(LOG_DEBUG, "%s, get media info fail\n", caller);
        return sys::enomedium;
    }
    if ((media.flags & MEDIA_LOADED) == 0) {
        log_printf(LOG_DEBUG, "%s, ENOMEDIUM\n", caller);
        return sys::enomedium;
    }
    if (media.block_size < 512 || media.capacity < media.block_size ||
        (media.flags & needed_flags) != needed_flags) {
        log_printf(LOG_DEBUG, "%s, EBADFORMAT, blocksize %u, capacity %lld, media flags 0x%X\n", caller,
                   media.block_size, static_cast<long long>(media.capacity), media.flags);
        return sys::ebadformat;
    }
    device_window window;
    if (device.ioctl(IOC_GET_WINDOW, &window) < 0) {
        log_printf(LOG_DEBUG, "%s, get log addr fail\n", caller);
        return sys::enotsup;
    }
    capacity = media.capacity;
    block_size = media.block_size;
    absolute_start = window.start;
    return fs_disk_geometry(device, geometry);
}

int partition_disk::read(int64_t block, void* buffer, size_t size) const {
    return read_all(device, block * block_size, buffer, size);
}

int partition_disk::write(int64_t block, const void* data, size_t size) const {
    return write_all(device, block * block_size, data, size);
}
