#include "disks/scsi.h"

#include "base/errors.h"
#include "disks/device.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <utility>

namespace {

// A unit that answers as told, and remembers what it was asked.
struct scripted_unit {
    uint32_t blocks = 1 << 20;
    uint8_t sense_key = 0, sense_code = 0; // of the next command that may fail
    uint32_t failure = 0;                  // of the transport
    bool is_protected = false;
    std::vector<scsi_request> asked;

    int answer(scsi_request& request) {
        asked.push_back(request);
        const uint8_t command = request.block[0];
        if (failure && command != 0x12) {
            request.status = failure;
            return 0;
        }
        if (sense_key && command != 0x03 && command != 0x12) {
            request.status = SCSI_CHECK_CONDITION;
            return 0;
        }
        auto* data = static_cast<uint8_t*>(request.buffer);
        request.actual = std::abs(request.count);
        if (command == 0x12) {
            memset(data, ' ', 36);
            memcpy(data, "\0\x80\4\2", 4);
            memcpy(data + 8, "MAKER", 5);
        } else if (command == 0x03) {
            memset(data, 0, 18);
            data[0] = 0x70;
            data[2] = std::exchange(sense_key, 0);
            data[12] = sense_code;
        } else if (command == 0x25) {
            const uint32_t words[] = {__builtin_bswap32(blocks - 1), __builtin_bswap32(512)};
            memcpy(data, words, 8);
        } else if (command == 0x1A) {
            memset(data, 0, 12);
            data[2] = is_protected ? 0x80 : 0;
        }
        return 0;
    }

    scsi_bus bus(int subclass = 6) {
        scsi_bus result;
        result.type = DEVICE_BUS_USB;
        result.subclass = subclass;
        result.transport = [this](scsi_request& request) { return answer(request); };
        return result;
    }
    int count(uint8_t command) const {
        return int(
            std::count_if(asked.begin(), asked.end(), [&](const auto& r) { return r.block[0] == command; }));
    }
};

TEST(scsi_units, are_disks_of_their_size) {
    scripted_unit unit;
    std::shared_ptr<scsi_device> device;
    ASSERT_EQ(lun_discover(unit.bus(4), device), 0);
    for (const scsi_request& request : unit.asked) {
        EXPECT_EQ(request.length, 12) << "a unit of this kind takes only long blocks";
    }
    open_device disk;
    ASSERT_EQ(disk.open(device->units[0].device), 0);
    media_information media;
    ASSERT_EQ(disk.ioctl(IOC_GET_MEDIAINFO, &media), 0);
    EXPECT_EQ(media.capacity, 512ll << 20);
    EXPECT_TRUE(media.flags & MEDIA_REMOVABLE);

    std::vector<uint8_t> data(0x10000 * 512);
    unit.asked.clear();
    EXPECT_EQ(disk.read(0x1234 * 512, data.data(), data.size()), int64_t(data.size()));
    ASSERT_EQ(unit.count(0x28), 2) << "one command moves 65535 blocks";
    EXPECT_EQ(unit.asked[1].block[3] << 16 | unit.asked[1].block[4] << 8 | unit.asked[1].block[5],
              0x1234 + 0xFFFF);
    EXPECT_EQ(disk.read(media.capacity - 512, data.data(), 1024), 512);
    scsi_detach(device);
    EXPECT_EQ(disk.read(0, data.data(), 512), -sys::eacces);
}

TEST(scsi_units, tell_why_a_transfer_failed) {
    struct {
        uint8_t key, code;
        int error;
        int commands; // reads sent
    } cases[] = {
        {0, 0, 0, 1},
        {3, 0x11, sys::eio, 1},    // medium error
        {7, 0x27, sys::eacces, 1}, // write protected
        {6, 0x29, 0, 2},           // reset: repeated
        {6, 0x28, 206, 1},         // another medium
        {2, 0x3A, sys::enomedium, 1},
        {5, 0x24, sys::einval, 1},
    };
    scripted_unit unit;
    std::shared_ptr<scsi_device> device;
    ASSERT_EQ(lun_discover(unit.bus(), device), 0);
    open_device disk;
    ASSERT_EQ(disk.open(device->units[0].device), 0);
    uint8_t block[512];
    for (auto& c : cases) {
        unit.asked.clear();
        unit.sense_key = c.key;
        unit.sense_code = c.code;
        EXPECT_EQ(disk.read(0, block, sizeof block), c.error ? -c.error : 512) << int(c.code);
        EXPECT_EQ(unit.count(0x28), c.commands) << int(c.code);
    }
    scsi_detach(device);
}

TEST(scsi_units, say_whether_they_can_be_written_and_make_it_last) {
    for (const bool is_protected : {false, true}) {
        scripted_unit unit;
        unit.is_protected = is_protected;
        std::shared_ptr<scsi_device> device;
        ASSERT_EQ(lun_discover(unit.bus(), device), 0);
        open_device disk;
        ASSERT_EQ(disk.open(device->units[0].device), 0);
        media_information media;
        ASSERT_EQ(disk.ioctl(IOC_GET_MEDIAINFO, &media), 0);
        EXPECT_EQ(bool(media.flags & MEDIA_WRITE_PROTECTED), is_protected);
        unit.asked.clear();
        EXPECT_EQ(disk.ioctl(IOC_SYNC_CACHE), 0);
        EXPECT_EQ(unit.count(0x35), 1);
        scsi_detach(device);
    }
}

TEST(scsi_units, that_do_not_respond_are_skipped) {
    scripted_unit unit;
    unit.failure = SCSI_NOT_RESPONDING;
    std::shared_ptr<scsi_device> device;
    EXPECT_EQ(lun_discover(unit.bus(), device), sys::enodev);
}

} // namespace
