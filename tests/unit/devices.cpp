#include "disks/device.h"

#include "base/errors.h"
#include "base/files.h"
#include "disks/ramdisk.h"
#include "fs/mounts.h"
#include "fs/smallfs.h"

#include <gtest/gtest.h>
#include <numeric>

namespace {

class counting_driver : public device_driver {
  public:
    int open() override { return ++opened, 0; }
    int close() override { return ++closed, 0; }
    int64_t read(int64_t, void*, size_t size, int) override { return int64_t(size); }
    int64_t write(int64_t, const void*, size_t size, int) override { return int64_t(size); }
    int64_t ioctl(uint32_t command, void* argument) override {
        if (command != IOC_GET_MEDIAINFO) {
            return -sys::enotsup;
        }
        *static_cast<media_information*>(argument) = {capacity, 512, MEDIA_LOADED, 1, 1, 0};
        return 0;
    }
    int opened = 0, closed = 0;
    int64_t capacity = 1 << 20;
};

TEST(devices, open_their_disk_once_for_all_partitions) {
    auto driver = std::make_shared<counting_driver>();
    ASSERT_EQ(fs_device_install("T0", DEVICE_ANY_DISK, 0, driver), 0);
    EXPECT_EQ(fs_device_install("t0", DEVICE_ANY_DISK, 0, driver), sys::eexist);
    ASSERT_EQ(fs_device_duplicate("T0A", "T0"), 0);
    ASSERT_EQ(fs_device_duplicate("T0B", "T0"), 0);
    {
        open_device disk, a, b;
        ASSERT_EQ(disk.open("T0") | a.open("T0A") | b.open("t0b"), 0);
        EXPECT_EQ(driver->opened, 1);
        EXPECT_EQ(disk.close(), 0);
        EXPECT_EQ(driver->closed, 0);
        EXPECT_EQ(fs_device_remove("T0"), 0);
        EXPECT_EQ(a.read(0, nullptr, 512), -sys::eacces);
        open_device again;
        EXPECT_EQ(again.open("T0A"), sys::enodev);
    }
    EXPECT_EQ(driver->closed, 1);
    EXPECT_EQ(driver.use_count(), 1);
}

TEST(devices, tell_a_geometry_that_fits_their_size) {
    struct {
        int64_t blocks;
        uint32_t heads, sectors;
    } cases[] = {{2880, 2, 16}, {131'072, 16, 63}, {1'032'192, 32, 63}, {1ll << 33, 255, 63}};
    auto driver = std::make_shared<counting_driver>();
    ASSERT_EQ(fs_device_install("G0", DEVICE_ANY_DISK, 0, driver), 0);
    open_device disk;
    ASSERT_EQ(disk.open("G0"), 0);
    for (auto& c : cases) {
        driver->capacity = c.blocks * 512;
        disk_geometry geometry;
        ASSERT_EQ(fs_disk_geometry(disk, geometry), 0);
        EXPECT_EQ(geometry.heads, c.heads) << c.blocks;
        EXPECT_EQ(geometry.sectors_per_track, c.sectors) << c.blocks;
    }
}

TEST(devices, hold_a_ram_disk_with_windows) {
    EXPECT_EQ(ram_disk_install(1), sys::einval);
    ASSERT_EQ(ram_disk_install(0), 0);
    open_device disk, part;
    ASSERT_EQ(disk.open("DR0"), 0);
    ASSERT_EQ(fs_device_duplicate("DR0A", "DR0"), 0);
    ASSERT_EQ(part.open("DR0A"), 0);
    device_window window = {1024, 2048};
    ASSERT_EQ(part.ioctl(IOC_SET_WINDOW, &window), 0);

    std::vector<uint8_t> data(32768), back(1000);
    std::iota(data.begin(), data.end(), 0);
    data[1024] = 99;
    EXPECT_EQ(disk.write(0, data.data(), data.size()), 32768);
    EXPECT_EQ(part.read(100, back.data(), back.size()), 512) << "whole blocks from the start of the block";
    EXPECT_EQ(back[0], 99);
    EXPECT_EQ(part.read(2048, back.data(), 512), 0);
    media_information media;
    EXPECT_EQ(part.ioctl(IOC_GET_MEDIAINFO, &media), 0);
    EXPECT_EQ(media.capacity, 2048);

    ram_pages pages = {1, 1024};
    EXPECT_EQ(part.ioctl(IOC_SET_RAM_PAGES, &pages), -sys::eacces);
    EXPECT_EQ(disk.ioctl(IOC_SET_RAM_PAGES, &pages), 0);
    EXPECT_EQ(part.read(0, back.data(), 512), 0) << "the disk has shrunk below the window";
}

TEST(devices, are_files_below_their_mount) {
    ram_disk_install(0);
    ASSERT_EQ(fs_filesys_register(device_file_system()), 0);
    ASSERT_EQ(sys::mount("", "/DEVICE", "DEV_FS"), 0);
    EXPECT_EQ(sys::mount("", "/device", "DEV_FS"), -1);
    EXPECT_EQ(sys::error(), sys::eexist);

    sys::directory* root = sys::opendir("/");
    ASSERT_TRUE(root);
    sys::directory_entry entry;
    ASSERT_TRUE(sys::readdir(root, &entry));
    EXPECT_STREQ(entry.name, "DEVICE");
    EXPECT_FALSE(sys::readdir(root, &entry));
    sys::closedir(root);

    int file = sys::open("/device/dr0", sys::open_read);
    ASSERT_EQ(file, 10000);
    char block[512];
    EXPECT_EQ(sys::read(file, block, sizeof block), 512);
    EXPECT_EQ(sys::lseek(file, 0, SEEK_CUR), 512);
    EXPECT_EQ(sys::write(file, block, sizeof block), -1);
    EXPECT_EQ(sys::error(), sys::eacces);
    EXPECT_EQ(sys::close(file), 0);
    EXPECT_EQ(sys::close(file), -1);

    EXPECT_EQ(sys::open("/../etc/passwd", sys::open_read), -1);
    EXPECT_EQ(sys::error(), sys::enodev);
    EXPECT_EQ(sys::umount("/DEVICE/x"), -1);
    EXPECT_EQ(sys::error(), sys::enoent);
    EXPECT_EQ(sys::umount("/DEVICE"), 0);
}

} // namespace
