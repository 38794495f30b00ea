#include "fs/fat/disk.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "os/log.h"

#include <algorithm>
#include <bit>

namespace fat {

int disk::attach() {
    media_information media;
    if (int64_t result = device.ioctl(IOC_GET_MEDIAINFO, &media); result < 0)
        return int(-result);
    if ((media.flags & MEDIA_LOADED) == 0)
        return sys::enomedium;
    if (media.block_size != SECTOR)
        return sys::ebadformat;
    write_protected = media.flags & MEDIA_WRITE_PROTECTED || (media.flags & MEDIA_BLOCK_WRITABLE) == 0;
    if (int error = read(0, boot.data(), boot.size()))
        return error;
    if (int error = read_geometry(boot, media.capacity, volume))
        return error;
    entries.attach(*this, volume);
    return 0;
}

int disk::clear(cluster_run run) const {
    return medium::clear(volume.cluster_place(run.first), uint64_t(run.count) * volume.cluster_size());
}

int disk::read_chain(uint32_t first, uint32_t clusters, std::vector<cluster_run>& runs) {
    uint32_t landmark = 0; // a run that a loop comes back to: Brent's method
    uint32_t steps = 0;
    uint32_t cluster = first;
    while (clusters > 0) {
        if (!volume.is_cluster(cluster) || cluster == landmark)
            return sys::ebadformat;
        if (std::has_single_bit(++steps))
            landmark = cluster;
        cluster_run run{cluster, 0};
        if (int error = entries.get_run(cluster, clusters, run.count, cluster))
            return error;
        if (cluster == FREE) // so the run's last cluster is free itself
            --run.count;
        if (run.count > 0)
            runs.push_back(run);
        if (cluster == FREE)
            return sys::ebadformat;
        clusters -= run.count;
    }
    return 0;
}

int disk::read_folder(uint32_t cluster, folder& result) {
    result.cluster = cluster;
    if (cluster == 0) {
        result.bytes.resize((volume.data_start - volume.root_start) * SECTOR);
        if (int error = read(int64_t(volume.root_start) * SECTOR, result.bytes.data(), result.bytes.size()))
            return error;
        result.build_index();
        return 0;
    }
    uint32_t most = std::max(1u, MAX_FOLDER_ENTRIES * ENTRY / volume.cluster_size());
    for (uint32_t next = cluster, clusters = 0; next != LAST;) {
        cluster_run run{next, 0};
        if (int error = entries.get_run(next, most + 1, run.count, next))
            return error;
        clusters += run.count;
        if (clusters > most || next == FREE)
            return sys::ebadformat;
        result.runs.push_back(run);
        result.bytes.resize(size_t(clusters) * volume.cluster_size());
    }
    uint8_t* bytes = result.bytes.data();
    for (const cluster_run& run : result.runs) {
        size_t size = size_t(run.count) * volume.cluster_size();
        if (int error = read(volume.cluster_place(run.first), bytes, size))
            return error;
        bytes += size;
    }
    result.build_index();
    return 0;
}

int disk::write_folder(folder& changed) {
    if (int error = entries.flush())
        return error;
    auto is_changed = [&](uint32_t sector) {
        return (changed.changed[sector / 64] >> (sector % 64) & 1) != 0;
    };
    auto write_sectors = [&](int64_t place, uint32_t first, uint32_t count) {
        for (uint32_t sector = first; sector < first + count; ++sector) {
            if (changed.changed[sector / 64] == 0)
                sector |= 63;
            if (!is_changed(sector) || sector >= first + count)
                continue;
            uint32_t end = sector + 1;
            while (end < first + count && is_changed(end))
                ++end;
            if (int error = write(place + int64_t(sector - first) * SECTOR,
                                  &changed.bytes[size_t(sector) * SECTOR], size_t(end - sector) * SECTOR))
                return error;
            for (; sector < end; ++sector)
                changed.changed[sector / 64] &= ~(1ull << (sector % 64));
        }
        return 0;
    };
    if (changed.cluster == 0)
        return write_sectors(int64_t(volume.root_start) * SECTOR, 0, uint32_t(changed.bytes.size() / SECTOR));
    uint32_t sector = 0;
    for (const cluster_run& run : changed.runs) {
        uint32_t count = run.count * volume.cluster_sectors;
        if (int error = write_sectors(volume.cluster_place(run.first), sector, count))
            return error;
        sector += count;
    }
    return 0;
}

int disk::write_state(bool in_use) {
    uint8_t& state = boot[volume.state_place()];
    state = uint8_t(in_use ? state | 1 : state & ~1);
    return write(0, boot.data(), boot.size());
}

// The boot sector and the table tell the kind of medium, as the disk does.
int disk::correct_media_byte() {
    disk_geometry geometry;
    if (fs_disk_geometry(device, geometry) != 0 || geometry.media == 0 || geometry.media == volume.media)
        return 0;
    log_printf(LOG_DEBUG, "FORMAT: Correcting media descriptor byte for drive %s\n", device.name());
    volume.media = boot[BOOT_MEDIA] = geometry.media;
    if (int error = entries.set_media(volume.media))
        return error;
    if (int error = entries.flush())
        return error;
    uint32_t backup = volume.bits == 32 ? load<uint16_t>(&boot[BOOT_BACKUP]) : 0;
    if (backup > 0 && backup < volume.table_start)
        if (int error = write(int64_t(backup) * SECTOR, boot.data(), boot.size()))
            return error;
    return write(0, boot.data(), boot.size());
}

int disk::write_information(uint32_t free_clusters, uint32_t next) {
    if (volume.information == 0)
        return 0;
    std::array<uint8_t, SECTOR> sector;
    int64_t place = int64_t(volume.information) * SECTOR;
    if (int error = read(place, sector.data(), sector.size()))
        return error;
    if (load<uint32_t>(&sector[INFORMATION_SIGNATURE]) != 0x61417272)
        return 0;
    store(&sector[INFORMATION_FREE], free_clusters);
    store(&sector[INFORMATION_NEXT], next);
    return write(place, sector.data(), sector.size());
}

} // namespace fat
