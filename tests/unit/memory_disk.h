#pragma once

// A disk in memory that remembers what a power cut may forget: each sector written since the last sync is
// afterwards any of the versions it had, independent of the others.

#include "base/errors.h"
#include "base/files.h"
#include "disks/device.h"
#include "fs/fat/fat.h"
#include "fs/fat/format.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <vector>

class memory_disk : public device_driver {
  public:
    explicit memory_disk(int64_t size) : bytes(size_t(size)) {}

    int64_t read(int64_t position, void* buffer, size_t size, int) override {
        if (broken)
            return -broken;
        std::lock_guard guard(lock);
        size = std::min(size, bytes.size() - std::min(bytes.size(), size_t(position)));
        if (const auto next = unreadable.lower_bound(position);
            next != unreadable.end() && *next < position + int64_t(size))
            return -sys::eio;
        std::memcpy(buffer, &bytes[size_t(position)], size);
        return int64_t(size);
    }

    int64_t write(int64_t position, const void* data, size_t size, int) override {
        if (broken || (writes_left >= 0 && writes_left-- == 0))
            return -(broken ? int(broken) : int(sys::eio));
        std::lock_guard guard(lock);
        size = std::min(size, bytes.size() - std::min(bytes.size(), size_t(position)));
        if (remembers)
            for (size_t at = size_t(position); at < size_t(position) + size; at += 512)
                versions[at].emplace_back(&bytes[at], &bytes[at] + 512);
        std::memcpy(&bytes[size_t(position)], data, size);
        unreadable.erase(unreadable.lower_bound(position), unreadable.lower_bound(position + int64_t(size)));
        ++writes;
        if (cut_after >= 0 && cut_after-- == 0)
            cut_power();
        return int64_t(size);
    }

    int64_t ioctl(uint32_t command, void* argument) override {
        switch (command) {
        case IOC_CHECK_ALIVE:
            return broken ? -sys::enxio : 0;
        case IOC_SYNC_CACHE: {
            std::lock_guard guard(lock);
            versions.clear();
            ++syncs;
            return -broken;
        }
        case IOC_GET_MEDIAINFO:
            *static_cast<media_information*>(argument) = {
                int64_t(bytes.size()),
                512,
                MEDIA_LOADED | MEDIA_BLOCK_READABLE | MEDIA_BLOCK_WRITABLE,
                1,
                1,
                0};
            return 0;
        default:
            return -sys::enotsup;
        }
    }

    // Notes what would be on the disk if the power went after so many more writes.
    void cut_power_after(int more_writes, unsigned seed = 1) {
        std::lock_guard guard(lock);
        random.seed(seed);
        left.clear();
        cut_after = more_writes;
    }
    bool is_cut() {
        std::lock_guard guard(lock);
        return !left.empty();
    }
    std::vector<uint8_t> after_power_cut() {
        std::lock_guard guard(lock);
        if (left.empty())
            cut_power();
        cut_after = -1;
        return left;
    }

    void save(const std::string& path) {
        std::lock_guard guard(lock);
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<char*>(bytes.data()), int64_t(bytes.size()));
    }
    void load(const std::string& path) {
        std::ifstream(path, std::ios::binary)
            .read(reinterpret_cast<char*>(bytes.data()), int64_t(bytes.size()));
    }

    std::vector<uint8_t> bytes;
    std::atomic<int> broken = 0;       // the error that everything gets
    std::atomic<int> writes_left = -1; // then one fails
    std::atomic<int> writes = 0;
    std::atomic<int> syncs = 0;
    bool remembers = false;
    std::set<int64_t> unreadable; // places of sectors, until they are written

  private:
    void cut_power() {
        left = bytes;
        for (auto& [at, older] : versions)
            if (size_t version = random() % (older.size() + 1); version < older.size())
                std::copy(older[version].begin(), older[version].end(), left.begin() + int64_t(at));
    }

    std::mt19937 random{1};
    std::vector<uint8_t> left;
    int cut_after = -1;
    std::mutex lock;
    std::map<size_t, std::vector<std::vector<uint8_t>>> versions;
};

// As "DT0", mounted as it is or after formatting it
inline bool mount_memory_disk(std::shared_ptr<memory_disk> disk, const char* path, bool format = false) {
    static const int registered = rtfs_fs_register();
    return registered == 0 &&
           fs_device_install("DT0", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0, disk) == 0 &&
           (!format || fat::format("DT0") == 0) && sys::mount("DT0", path, "FAT") == 0;
}

// A new one. Null when that failed.
inline std::shared_ptr<memory_disk> mount_memory_disk(int64_t size, const char* path) {
    auto disk = std::make_shared<memory_disk>(size);
    return mount_memory_disk(disk, path, true) ? disk : nullptr;
}
