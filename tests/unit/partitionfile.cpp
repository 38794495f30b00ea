// Partition files: their bytes, what a power cut leaves of them, and readers beside the writer.

#include "../files.h"
#include "../patience.h"
#include "base/files.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "memory_disk.h"
#include "recordings.h"
#include "store/livepartition.h"
#include "store/partitionreader.h"
#include "store/partitionseries.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <set>
#include <thread>
#include <utility>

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

// What a reader finds, oldest first. Everything in it must be whole.
std::vector<int64_t> times_in(const std::string& path) {
    partition_reader reader;
    std::vector<int64_t> times;
    std::vector<uint8_t> block;
    if (reader.open(path) != 0) {
        return times;
    }
    for (index_info info; reader.step(1, info);) {
        EXPECT_TRUE(reader.read_block(info, block) == 0 && is_whole_picture(block)) << times.size();
        times.push_back(info.time * int64_t(1000) + info.ms);
    }
    return times;
}

// Eight commits of two pictures whose sizes have no pattern
struct recording {
    int64_t start;
    bool in_whole_sectors;
    std::string text = {};
    std::vector<int64_t> written = {};
    size_t durable = 0; // pictures that may not be missing after the power cut

    void write(memory_disk& disk) {
        partition_writer writer;
        ASSERT_EQ(writer.open(PATH), 0);
        std::minstd_rand random(7);
        size_t committed = 0;
        for (int i = 0; i < 16; ++i) {
            written.push_back(start + i * 40);
            const pic_struct header = picture_header(1, written.back(), int32_t(random() % 9000 + 1));
            ASSERT_EQ(write_picture(writer, header, in_whole_sectors), 0);
            if (i % 2 == 1) {
                ASSERT_EQ(writer.commit(), 0);
                durable = disk.is_cut() ? durable : std::exchange(committed, written.size());
            }
        }
        ASSERT_EQ(writer.set_content(SECTION_TEXT, text), 0);
        ASSERT_EQ(writer.close(), 0);
        durable = disk.is_cut() ? durable : written.size();
    }
};

// The partition holds what it held before, or the first pictures of the new recording.
void check_after_power_cut(const recording& old, const recording& made) {
    partition_writer writer;
    const bool is_open = writer.recover(PATH) == 0;
    if (!is_open && sys::error() != sys::eexist) {
        EXPECT_EQ(sys::error(), sys::enoent);
        EXPECT_EQ(made.durable, 0u);
        return;
    }
    const bool grows = is_open && writer.may_grow();
    if (grows) {
        ASSERT_EQ(write_picture(writer, picture_header(2, T + 90000, 5000), made.in_whole_sectors), 0);
    }
    ASSERT_EQ(writer.close(), 0);
    std::vector<int64_t> found = times_in(PATH);
    ASSERT_GT(found.size(), 1u);
    if (grows) {
        EXPECT_EQ(found.back(), T + 90000);
        found.pop_back();
    }
    const bool is_old = found[0] == old.start;
    const auto& expected = is_old ? old.written : made.written;
    EXPECT_GE(found.size(), is_old ? old.written.size() : made.durable);
    EXPECT_TRUE(found.size() <= expected.size() && std::equal(found.begin(), found.end(), expected.begin()));
}

// Older indexes hold the entries in the order of writing.
TEST_F(partition_file, reads_indexes_of_all_types) {
    mount(2 * MIB);
    const int64_t start = create_contiguous(PATH.c_str(), MIB / 4);
    recording made = {T, true};
    made.write(*disk);
    partition_reader reader;
    ASSERT_EQ(reader.open(PATH), 0);
    std::vector<index_info> entries(made.written.size());
    for (size_t i = 0; i < entries.size(); ++i) {
        ASSERT_TRUE(reader.get_index_info(int(i), entries[i]));
    }
    reader.close();
    uint8_t* const index = &disk->bytes[size_t(start) + MIB / 4 - 1536];
    for (const auto& [type, size] : {std::pair{1u, 16u}, {2u, 52u}, {3u, 20u}, {4u, 56u}}) {
        SCOPED_TRACE(type);
        store(index, index_header{INDEX_MAGIC_NO, uint32_t(entries.size()), size, 0, type, 488});
        uint8_t* entry = index + 512;
        for (auto info = entries.rbegin(); info != entries.rend(); ++info, entry += size) {
            std::fill_n(entry, size, uint8_t(0));
            store(entry, info->offset);
            store(entry + 4, info->length);
            store(entry + 8, info->time);
            store(entry + 12, uint16_t(info->ms));
        }
        EXPECT_EQ(times_in(PATH), made.written);
    }
    const uint8_t old[56] = {0, 2, 0, 0, 9, 0, 0, 0, 7, 0, 0, 0, 250, 0, 0x45, 0x41, 60, 0, 1, 2};
    const index_info info = index_decode(4, old);
    EXPECT_EQ(info.camera, 6);
    EXPECT_EQ(info.flags, 0x141u); // MPEG-4, predicted; an alarm and its text
    EXPECT_EQ(info.utc_offset, 60);
    EXPECT_EQ(info.activity[0], 0x201);
}

TEST_F(partition_file, survives_any_power_cut_with_whole_pictures) {
    const struct {
        bool in_whole_sectors;
        const char* text;
        unsigned seed;
    } rounds[] = {{true, "", 1}, {false, "", 2}, {true, "Till", 5}};
    for (const auto& [in_whole_sectors, text, seed] : rounds) {
        bool cut = true;
        for (int writes = 0; cut && !HasFailure(); ++writes) {
            SCOPED_TRACE(std::to_string(writes) + " writes, seed " + std::to_string(seed));
            mount(2 * MIB);
            ASSERT_NE(create_contiguous(PATH.c_str(), MIB / 4), 0);
            recording old = {T - 604800000, in_whole_sectors, text}, made = {T, in_whole_sectors, text};
            old.write(*disk);
            sys::sync();
            disk->remembers = true;
            disk->cut_power_after(writes, seed);
            made.write(*disk);
            cut = disk->is_cut();
            const std::vector<uint8_t> left = disk->after_power_cut();
            remove_disk();

            disk = std::make_shared<memory_disk>(2 * MIB);
            disk->bytes = left;
            ASSERT_TRUE(mount_memory_disk(disk, "/hdd0"));
            check_after_power_cut(old, made);
            remove_disk();
        }
    }
}

// Over an old recording of a week before: whatever is damaged, only what lies there is missing, nothing of
// the old one comes back, and texts stay.
TEST_F(partition_file, loses_no_more_than_what_is_damaged) {
    constexpr int64_t PICTURES = 2 * SECTOR_SIZE;
    const struct {
        const char* what;
        bool closed;
        int64_t place; // from the start of the file; -1: behind the last picture
        size_t missing;
    } cases[] = {
        {"table of sections", true, 0, 0},     {"head of the data", true, SECTOR_SIZE, 0},
        {"index", true, MIB / 4 - 1536, 0},    {"first picture", false, PICTURES, 1},
        {"end of the pictures", false, -1, 0},
    };
    for (const auto& damage : cases) {
        for (const bool readable : {false, true}) {
            SCOPED_TRACE(std::string(damage.what) + (readable ? " with other bytes" : ""));
            mount(2 * MIB);
            const int64_t start = create_contiguous(PATH.c_str(), MIB / 4);
            recording old = {T - 604800000, true}, made = {T, true};
            old.write(*disk);
            std::unique_ptr<partition_writer> writer = std::make_unique<partition_writer>();
            ASSERT_EQ(writer->open(PATH), 0);
            int64_t end = PICTURES;
            for (int i = 0; i < 10; ++i) {
                made.written.push_back(T + i * 40);
                const pic_struct header = picture_header(1, made.written.back(), 700);
                ASSERT_EQ(write_picture(*writer, header, true), 0);
                end += int64_t(whole_sectors(sizeof header + header.start_offset + 700));
            }
            writer->set_content(SECTION_TEXT, "of a till");
            ASSERT_EQ(damage.closed ? writer->close() : writer->commit(), 0);
            writer = nullptr;

            const int64_t place = start + (damage.place < 0 ? end : damage.place);
            if (readable) {
                std::fill_n(disk->bytes.begin() + place, SECTOR_SIZE, uint8_t(0xA5));
            } else {
                disk->unreadable.insert(place);
            }
            partition_writer found;
            ASSERT_EQ(found.recover(PATH), 0);
            EXPECT_FALSE(found.may_grow());
            ASSERT_EQ(found.close(), 0);
            const std::vector<int64_t> expected(made.written.begin() + ptrdiff_t(damage.missing),
                                                made.written.end());
            EXPECT_EQ(times_in(PATH), expected);
            partition_reader reader;
            std::string text;
            ASSERT_EQ(reader.open(PATH), 0);
            EXPECT_EQ(reader.read_content(SECTION_TEXT, text), 0);
            EXPECT_EQ(text, damage.closed ? "of a till" : "");
            reader.close();
            remove_disk();
        }
    }
}

TEST_F(partition_file, gives_a_reader_beside_the_writer_every_picture_once) {
    constexpr int PICTURES = 4000;
    mount(16 * MIB);
    ASSERT_NE(create_contiguous(PATH.c_str(), 12 * MIB), 0);
    partition_writer writer;
    ASSERT_EQ(writer.open(PATH), 0);
    // Pictures of several cameras come a little out of order.
    const auto clock_of = [](int i) { return T + (i / 4 * 4 + (i * 7 + i / 64) % 4) * 10; };
    ASSERT_EQ(write_picture(writer, picture_header(1, clock_of(0), 100)), 0);
    ASSERT_EQ(writer.commit(), 0);

    std::atomic<bool> done = false;
    std::thread recorder([&] {
        for (int i = 1; i < PICTURES; ++i) {
            ASSERT_EQ(write_picture(writer, picture_header(1, clock_of(i), 100 + i % 1000)), 0);
            std::this_thread::sleep_for(std::chrono::microseconds(i % 16 == 0 ? 100 : 0));
        }
        done = true;
    });
    std::thread committer([&] {
        while (!done) {
            ASSERT_EQ(writer.commit(), 0);
        }
        ASSERT_EQ(writer.close(), 0);
    });
    partition_reader reader;
    ASSERT_EQ(reader.open(PATH), 0);
    std::multiset<int64_t> found, written;
    std::vector<uint8_t> block;
    EXPECT_TRUE(becomes_true([&] {
        for (index_info info; reader.step(1, info);) {
            EXPECT_TRUE(reader.read_block(info, block) == 0 && is_whole_picture(block));
            found.insert(info.time * int64_t(1000) + info.ms);
        }
        return found.size() >= PICTURES;
    }));
    recorder.join();
    committer.join();
    for (int i = 0; i < PICTURES; ++i) {
        written.insert(clock_of(i));
    }
    EXPECT_EQ(found, written);
    const std::vector<int64_t> stored = times_in(PATH);
    EXPECT_TRUE(std::equal(stored.begin(), stored.end(), written.begin(), written.end())); // by time
}

TEST_F(partition_file, loses_nothing_when_single_writes_fail) {
    mount(4 * MIB);
    const std::string other = "/hdd0/video/DIR00000/VID00001.PAR";
    ASSERT_NE(create_contiguous(PATH.c_str(), MIB), 0);
    ASSERT_NE(create_contiguous(other.c_str(), MIB), 0);
    for (int failing = 0; failing < 20; ++failing) {
        SCOPED_TRACE(failing);
        const int64_t start = T + failing * 1000;
        std::vector<int64_t> written;
        partition_writer writer, next;
        ASSERT_EQ(writer.open(PATH), 0);
        ASSERT_EQ(next.open(other), 0);
        partition_writer* used = &writer;
        sys::sync();
        disk->writes_left = failing / 2;
        for (int i = 0; i < 6; ++i) {
            written.push_back(start + i * 40);
            ASSERT_EQ(write_picture(*used, picture_header(1, written.back(), 700)), 0);
            if (used->commit() != 0 && failing % 2 == 1) { // else the next commit tries again
                ASSERT_EQ(next.take_uncommitted(writer), 0);
                used = &next;
            }
        }
        EXPECT_EQ(writer.span().entries + next.span().entries, 6);
        ASSERT_EQ(next.close(), 0);
        writer.close(); // may be what fails
        ASSERT_EQ(writer.close(), 0);
        std::vector<int64_t> found = times_in(PATH);
        std::ranges::copy(times_in(other), std::back_inserter(found));
        std::erase_if(found, [start](int64_t time) { return time < start; });
        EXPECT_EQ(found, written);
    }
}

TEST_F(partition_file, is_not_read_on_when_it_is_written_anew) {
    mount(4 * MIB);
    ASSERT_NE(create_contiguous(PATH.c_str(), MIB), 0);
    recording old = {T - 604800000, true}, made = {T, true};
    old.write(*disk);
    partition_reader reader;
    index_info info;
    std::vector<uint8_t> block;
    ASSERT_EQ(reader.open(PATH), 0);
    ASSERT_TRUE(reader.step(1, info));
    EXPECT_TRUE(partition_is_read(PATH));
    {
        partition_writer writer, second;
        ASSERT_EQ(writer.open(PATH), 0);
        EXPECT_EQ(reader.read_block(info, block), 0); // nothing is written yet
        EXPECT_FALSE(reader.is_recycled());
        EXPECT_EQ(second.open(PATH), -1);
        EXPECT_EQ(sys::error(), sys::ebusy);
    }
    made.write(*disk);
    EXPECT_TRUE(reader.is_recycled());
    EXPECT_EQ(reader.read_block(info, block), -1);
    reader.close();
    EXPECT_FALSE(partition_is_read(PATH));
    EXPECT_EQ(times_in(PATH), made.written);
}

TEST_F(partition_file, fills_one_file_after_another_to_be_taken_away) {
    constexpr int PICTURES = 52;
    mount(105 * MIB);
    partition_series series;
    ASSERT_EQ(series.open("/hdd0/archive/door"), 0);
    std::vector<int64_t> written, found;
    for (int i = 0; i < PICTURES; ++i) {
        written.push_back(T + i * 1000);
        const pic_struct header = picture_header(1, written.back(), MIB);
        ASSERT_EQ(series.write_data({reinterpret_cast<const uint8_t*>(&header), sizeof header},
                                    picture_data(header)),
                  0);
    }
    ASSERT_EQ(series.close(), 0);
    EXPECT_EQ(series.files(), 2);
    int64_t size = 0;
    for (const char* path : {"/hdd0/archive/door.par", "/hdd0/archive/door_001.par"}) {
        std::ranges::copy(times_in(path), std::back_inserter(found));
        sys::file_status status;
        ASSERT_EQ(sys::stat(path, &status), 0);
        size += status.size;
    }
    EXPECT_EQ(found, written);
    EXPECT_LT(size, PICTURES * MIB + 50000);
}

TEST_F(partition_file, survives_any_damage) {
    mount(2 * MIB);
    const int64_t start = create_contiguous(PATH.c_str(), MIB / 4);
    ASSERT_NE(start, 0);
    recording made = {T, true};
    made.write(*disk);
    sys::sync();
    const std::vector<uint8_t> whole = disk->bytes;
    const int64_t index = MIB / 4 - 1536;
    std::minstd_rand random(1);
    for (int i = 0; i < 1000; ++i) {
        for (int damages = int(random() % 3); damages >= 0; --damages) {
            constexpr uint32_t values[] = {0, 1, 5, 511, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0xFFFFFE00};
            const int64_t areas[] = {0, 512, 1024, index, index + 512};
            const int64_t place = start + areas[random() % 5] + int64_t(random() % 22 * 4);
            store(&disk->bytes[size_t(place)], random() % 4 ? values[random() % 8] : uint32_t(random()));
        }
        partition_reader reader;
        std::vector<uint8_t> block;
        std::string text;
        if (reader.open(PATH) == 0) {
            reader.find_time(int32_t(T / 1000), 300);
            for (index_info info; reader.step(1, info);) {
                reader.read_block(info, block);
            }
            reader.read_content(SECTION_XML, text);
        }
        reader.close();
        partition_span span;
        partition_read_span(PATH, span);
        partition_writer writer;
        if (writer.recover(PATH) == 0) {
            write_picture(writer, picture_header(1, T + 5000, 100));
            EXPECT_EQ(writer.close(), 0);
        }
        disk->bytes = whole;
    }
}

} // namespace
