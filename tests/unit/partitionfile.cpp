// Partition files: their bytes, what a power cut leaves of them, and readers beside the writer.

#include "../files.h"
#include "../patience.h"
#include "base/files.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "memory_disk.h"
#include "recordings.h"
#include "store/partitionreader.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

constexpr int64_t MIB = 1 << 20;
constexpr int64_t T = 1700000000000; // ms
const std::string PATH = "/hdd0/video/DIR00000/VID00000.PAR";

class partition_file : public testing::Test {
  protected:
    void mount(int64_t size) {
        disk = mount_memory_disk(size, "/hdd0");
        ASSERT_TRUE(disk);
    }
    void TearDown() override { remove_disk(); }
    void remove_disk() {
        sys::umount("/hdd0");
        fs_device_remove("DT0");
        disk = nullptr;
    }
    std::shared_ptr<memory_disk> disk;
};

TEST_F(partition_file, has_the_bytes_that_other_systems_read) {
    mount(16 * MIB);
    ASSERT_NE(create_contiguous(PATH.c_str(), 10485760), 0);
    partition_writer writer;
    ASSERT_EQ(writer.open(PATH), 0);
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(write_picture(writer, picture_header(3, T + 250 + i * 40, 1000)), 0);
    }
    writer.set_content(SECTION_XML, "<cameras/>");
    ASSERT_EQ(writer.close(), 0);

    const std::string file = contents(PATH);
    ASSERT_EQ(file.size(), 10485760u);
    const auto hex = [&](size_t place, size_t size) {
        std::string text;
        for (const char c : file.substr(place, size)) {
            text += hex_byte(uint8_t(c));
        }
        return text;
    };
    EXPECT_EQ(hex(0, 4), "50415200");
    EXPECT_EQ(hex(20, 8), "A8010000"
                          "05000000"); // padding, sections
    EXPECT_EQ(hex(28, 12), "01000000"
                           "00020000"
                           "005A0200");
    EXPECT_EQ(hex(512, 8), "44415400"
                           "64000000");
    EXPECT_EQ(hex(1024, 4), "11DECADE");
    EXPECT_EQ(hex(0x9FE400, 20), "49445800"
                                 "64000000"
                                 "40000000"
                                 "00000000"
                                 "05000000");
    EXPECT_EQ(hex(0x9FE600, 64), "00020000"
                                 "90040000"
                                 "00F15365"
                                 "02000000" +
                                     std::string(88, '0') + "FA000000");
    const auto xml = load<section_entry>(reinterpret_cast<const uint8_t*>(&file[28 + 4 * 12]));
    EXPECT_EQ(hex(xml.offset, 4), "444E4900");
    EXPECT_EQ(file.substr(xml.offset + 512, 10), "<cameras/>");
}

} // namespace
