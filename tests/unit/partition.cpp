#include "disks/partition.h"

#include "../files.h"
#include "../patience.h"
#include "memory_disk.h"
#include "os/timerfn.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {

constexpr int64_t MIB = 1 << 20;

class partition_test : public testing::Test {
  protected:
    void SetUp() override {
        image = std::filesystem::temp_directory_path() / ("partition." + std::to_string(getpid()));
    }
    void TearDown() override {
        fs_device_remove("DT0");
        std::filesystem::remove(image);
    }
    void insert(int64_t size) {
        fs_device_remove("DT0");
        disk = std::make_shared<memory_disk>(size);
        ASSERT_EQ(fs_device_install("DT0", DEVICE_ANY_DISK | DEVICE_FIXED, 0, disk), 0);
    }
    std::string first_entry() {
        std::string text;
        char byte[4];
        for (int i = 446; i < 462; ++i) {
            snprintf(byte, sizeof byte, "%02x ", disk->bytes[size_t(i)]);
            text += byte;
        }
        return text;
    }
    int make(int kind, std::vector<partition_entry> entries) {
        partition_info info;
        info.kind = kind;
        info.last_index = int(entries.size()) - 1;
        info.entries = std::move(entries);
        return make_partitions("DT0", info);
    }

    std::shared_ptr<memory_disk> disk;
    std::string image;
};

partition_entry automatic(int64_t size = -1) {
    partition_entry entry;
    entry.start = -1;
    entry.size = size;
    entry.type = -1;
    entry.flags = PARTITION_ACTIVE;
    return entry;
}

TEST_F(partition_test, writes_a_master_boot_record) {
    insert(64 * MIB);
    ASSERT_EQ(make(PARTITIONS_MBR, {automatic()}), 0);
    EXPECT_EQ(first_entry(), "80 01 01 00 0c 0f 3f 81 3f 00 00 00 a1 ff 01 00 ");
    disk->save(image);
    std::string dump = run("sfdisk -d " + image);
    EXPECT_NE(dump.find("start=          63, size=      130977, type=c, bootable"), dump.npos) << dump;

    insert(128 * MIB);
    ASSERT_EQ(make(PARTITIONS_MBR, {automatic()}), 0);
    EXPECT_EQ(first_entry(), "80 01 02 00 0c 01 41 04 40 00 00 00 c0 ff 03 00 ");
}

TEST_F(partition_test, refuses_partitions_that_touch_or_pass_the_end) {
    insert(64 * MIB);
    partition_entry first, second;
    first.start = MIB;
    first.size = 8 * MIB;
    second.start = 9 * MIB;
    second.size = 8 * MIB;
    EXPECT_EQ(make(PARTITIONS_MBR, {first, second}), sys::ebadformat);
    EXPECT_EQ(disk->writes, 0);
    second.start += 512;
    EXPECT_EQ(make(PARTITIONS_MBR, {first, second}), 0);
    second.size = 60 * MIB;
    EXPECT_EQ(make(PARTITIONS_MBR, {first, second}), sys::ebadformat);
}

TEST_F(partition_test, writes_a_guid_table_and_mends_it) {
    insert(64 * MIB);
    partition_entry named = automatic(16 * MIB);
    named.name = std::string(40, 'n') + "\xE9";
    ASSERT_EQ(make(PARTITIONS_GPT, {named, automatic()}), 0);
    disk->save(image);
    std::string report = run("sgdisk -v " + image);
    EXPECT_NE(report.find("No problems found"), report.npos) << report;
    report = run("sgdisk -i 1 " + image);
    EXPECT_NE(report.find("First sector: 128 "), report.npos) << report;
    EXPECT_NE(report.find("'" + std::string(35, 'n') + "'"), report.npos) << report;

    partition_info info;
    for (size_t damaged : {size_t(512 + 16), size_t(1024 + 3), size_t(64 * MIB - 512 + 60)}) {
        SCOPED_TRACE(damaged);
        auto before = disk->bytes;
        disk->bytes[damaged] ^= 0x5A;
        ASSERT_EQ(read_partitions("DT0", info), 0);
        EXPECT_TRUE(disk->bytes == before);
        EXPECT_EQ(info.kind, PARTITIONS_GPT);
        EXPECT_EQ(info.last_index, 1);
        EXPECT_EQ(info.entries[0].size, 16 * MIB);
    }

    ASSERT_EQ(make(PARTITIONS_MBR, {automatic()}), 0);
    for (size_t at : {size_t(512), size_t(64 * MIB - 512)})
        EXPECT_TRUE(
            std::all_of(&disk->bytes[at], &disk->bytes[at] + 512, [](uint8_t byte) { return byte == 0; }));
}

TEST_F(partition_test, reads_tables_of_other_systems) {
    insert(64 * MIB);
    disk->save(image);
    run("sgdisk -n 1:2048:+10M -t 1:0700 -c 1:data " + image);
    disk->load(image);
    std::fill_n(&disk->bytes[446 + 12], 4, uint8_t(0xFF)); // as one common system counts the blocks
    partition_info info;
    ASSERT_EQ(load_partitions("DT0", info), 0);
    EXPECT_EQ(info.entries[0].name, "data");
    EXPECT_EQ(info.entries[0].device, "DT0A");
    open_device partition;
    ASSERT_EQ(partition.open("DT0A"), 0);
    device_window window;
    EXPECT_EQ(partition.ioctl(IOC_GET_WINDOW, &window), 0);
    EXPECT_EQ(window.start, MIB);
    EXPECT_EQ(window.size, 10 * MIB);
    partition.close();

    run("sgdisk -Z " + image +
        "; printf 'start=2048, size=2048, type=c\\nstart=8192, size=4096, type=83\\n' | sfdisk " + image);
    disk->load(image);
    ASSERT_EQ(load_partitions("DT0", info), 0);
    EXPECT_EQ(info.kind, PARTITIONS_MBR);
    EXPECT_EQ(info.entries[1].device, "DT0B");
    EXPECT_EQ(info.entries[1].type, 0x83);
    disk->bytes[446 + 16 + 9] = 8; // the second now begins inside the first
    EXPECT_EQ(load_partitions("DT0", info), sys::ebadformat);
    EXPECT_EQ(info.entries[0].device, "");
}

TEST_F(partition_test, survives_any_table) {
    std::mt19937 random(7);
    insert(2 * MIB);
    ASSERT_EQ(make(PARTITIONS_GPT, {automatic()}), 0);
    auto good = disk->bytes;
    partition_info info;
    for (int round = 0; round < 1000; ++round) {
        disk->bytes = good;
        for (int i = 0; i < 8; ++i) {
            size_t at = random() % 1536;
            disk->bytes[at] = uint8_t(random());
            disk->bytes[disk->bytes.size() - 1 - at] = uint8_t(random());
        }
        disk->bytes[510] = 0x55;
        disk->bytes[511] = 0xAA;
        if (load_partitions("DT0", info) != 0)
            continue;
        for (const partition_entry& entry : info.entries)
            EXPECT_TRUE(entry.size == 0 || entry.start + entry.size <= 2 * MIB);
    }
}

TEST(guid, counts_within_a_millisecond) {
    uuid first, second;
    const auto both = [&] { // a busy machine may not make both within the millisecond
        timerfn_set_clock(INT64_C(1296554400) * 1000 + 250);
        uuid_create(first);
        uuid_create(second);
        return uuid_to_text(first).substr(0, 18) + " " + uuid_to_text(second).substr(0, 18);
    };
    EXPECT_TRUE(becomes_true([&] { return both() == "0817f5a0-2dea-11e0 0817f5a1-2dea-11e0"; })) << both();
    std::array<uint8_t, 16> bytes;
    uuid_to_disk(first, bytes);
    EXPECT_EQ(uuid_from_disk(bytes), first);
}

} // namespace
