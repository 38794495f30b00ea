#include "../files.h"
#include "../patience.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "fs/fat/format.h"
#include "fs/fat/volume.h"
#include "fs/filesys.h"
#include "fs/mounts.h"
#include "memory_disk.h"
#include "os/timerfn.h"

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int64_t MIB = 1 << 20;

class fat_test : public testing::Test {
  protected:
    void SetUp() override {
        image = std::filesystem::temp_directory_path() / ("fat." + std::to_string(getpid()));
    }
    void TearDown() override {
        pull();
        std::filesystem::remove(image);
    }

    void insert(std::shared_ptr<memory_disk> inserted) {
        pull();
        disk = inserted;
        ASSERT_EQ(fs_device_install("DT0", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0, disk), 0);
    }
    void format(int64_t size) {
        insert(std::make_shared<memory_disk>(size));
        ASSERT_EQ(fat::format("DT0"), 0);
    }
    void mount() { ASSERT_EQ(fat::volume::mount("DT0", volume), 0); }
    void unmount() {
        ASSERT_EQ(volume->unmount(), 0);
        volume = nullptr;
    }
    void pull() {
        volume = nullptr;
        if (disk)
            fs_device_remove("DT0");
        disk = nullptr;
    }

    int write_file(const std::string& path, const std::string& text, uint32_t flags = sys::open_truncate) {
        std::unique_ptr<open_file> file;
        if (int error = volume->open(path, sys::open_write | sys::open_create | flags, 0x1FF0000, file))
            return error;
        int64_t written = file->write(0, text.data(), text.size());
        int error = file->close();
        return written == int64_t(text.size()) ? error : written < 0 ? int(-written) : int(sys::enospc);
    }
    std::string read_file(const std::string& path) {
        std::unique_ptr<open_file> file;
        if (int error = volume->open(path, sys::open_read, 0, file))
            return "error " + std::to_string(error);
        sys::file_status status;
        if (int error = file->status(status))
            return "error " + std::to_string(error);
        std::string text(size_t(status.size), 0);
        int64_t size = file->read(0, text.data(), text.size());
        text.resize(size_t(std::max<int64_t>(size, 0)));
        return size < 0 ? "error " + std::to_string(-size) : text;
    }
    std::vector<std::string> list(const std::string& path) {
        std::unique_ptr<open_folder> folder;
        std::vector<std::string> names;
        folder_entry entry;
        if (volume->opendir(path, folder) == 0)
            while (folder->next(entry) == 0)
                names.push_back(entry.name);
        return names;
    }
    // What the checker says about the disk as it is, without its first line and the summary.
    std::string check() {
        disk->save(image);
        std::string text = run("fsck.fat -n " + image);
        size_t first = text.find('\n') + 1;
        size_t last = text.rfind(image);
        return text.substr(first, last - first) + (text.ends_with("clusters\n") ? "" : text);
    }

    std::shared_ptr<memory_disk> disk;
    std::shared_ptr<file_system> volume;
    std::string image;
};

std::string pattern(size_t size, int seed) {
    std::string text(size, 0);
    uint32_t state = uint32_t(seed) * 2654435761u + 1;
    for (char& c : text)
        c = char((state = state * 1664525 + 1013904223) >> 24);
    return text;
}

TEST_F(fat_test, formats_what_other_systems_read) {
    struct {
        uint32_t sectors, tables;
        int bits;
        uint32_t cluster_sectors, table_sectors, root_entries, clusters;
    } const cases[] = {
        {2880, 2, 12, 1, 9, 224, 2847},     {4141, 2, 12, 1, 13, 512, 4082},
        {4142, 2, 12, 1, 17, 512, 4075},    {4151, 2, 12, 1, 17, 512, 4084},
        {4152, 2, 16, 1, 17, 512, 4085},    {4134, 1, 12, 1, 17, 512, 4084},
        {4135, 1, 16, 1, 17, 512, 4085},    {61440, 2, 16, 1, 240, 512, 60927},
        {65536, 2, 16, 1, 256, 512, 64991}, {66073, 2, 16, 1, 258, 512, 65524},
        {65814, 1, 16, 1, 257, 512, 65524}, {66074, 2, 16, 2, 129, 512, 32891},
        {66596, 2, 16, 2, 131, 512, 33150}, {66597, 2, 32, 1, 520, 0, 65525},
        {66077, 1, 32, 1, 520, 0, 65525},   {131072, 2, 32, 1, 1016, 0, 129008},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.sectors);
        fat::format_plan plan = fat::plan_format(expected.sectors, expected.tables);
        EXPECT_EQ(plan.bits, expected.bits);
        EXPECT_EQ(plan.cluster_sectors, expected.cluster_sectors);
        EXPECT_EQ(plan.table_sectors, expected.table_sectors);
        EXPECT_EQ(plan.root_entries, expected.root_entries);
        EXPECT_EQ(plan.clusters, expected.clusters);
        if (expected.tables == 2) {
            format(int64_t(expected.sectors) * 512);
            EXPECT_EQ(check(), "");
        }
    }
}

TEST_F(fat_test, takes_no_half_formatted_disk_for_a_whole_one) {
    for (const int64_t size : {12 * MIB, 35 * MIB}) {
        bool cut = true;
        for (int writes = 0; cut; writes += 1 + writes) {
            SCOPED_TRACE(std::to_string(size) + " bytes, cut after " + std::to_string(writes) + " writes");
            format(size);
            mount();
            ASSERT_EQ(write_file("/old", pattern(100'000, 1)), 0);
            unmount();
            disk->remembers = true;
            disk->cut_power_after(writes, unsigned(writes));
            ASSERT_EQ(fat::format("DT0"), 0);
            cut = disk->is_cut();
            auto left = std::make_shared<memory_disk>(size);
            left->bytes = disk->after_power_cut();
            insert(left);
            if (fat::volume::mount("DT0", volume) == 0) {
                unmount();
                EXPECT_EQ(check(), "");
            }
        }
    }
}

TEST_F(fat_test, gives_other_systems_its_files) {
    for (int64_t size : {1440 * 1024, int(16 * MIB), int(64 * MIB)}) {
        SCOPED_TRACE(size);
        format(size);
        mount();
        for (int i = 1; i <= 10; ++i)
            ASSERT_EQ(write_file(
                          "/report file " + std::string(i < 10 ? "0" : "") + std::to_string(i) + ".txt", "x"),
                      0);
        std::string big = pattern(300'000, 1);
        ASSERT_EQ(volume->mkdir("/folder", 0x1FF0000), 0);
        ASSERT_EQ(volume->mkdir("/folder/with a long name", 0x1FF0000), 0);
        ASSERT_EQ(write_file("/folder/with a long name/big.bin", big), 0);
        unmount();
        EXPECT_EQ(check(), "");
        std::string listing = run("mdir -i " + image + " ::");
        for (const char* line : {"REPORT~1 TXT", "REPORT~9 TXT", "REPOR~10 TXT"})
            EXPECT_NE(listing.find(line), listing.npos) << listing;
        EXPECT_NE(listing.find("report file 10.txt"), listing.npos);
        run("mcopy -n -i " + image + " '::folder/with a long name/big.bin' " + image + ".out");
        std::ifstream copied(image + ".out", std::ios::binary);
        EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(copied), {}) == big);
        std::filesystem::remove(image + ".out");
    }
}

TEST_F(fat_test, writes_its_records_byte_for_byte) {
    format(64 * MIB);
    EXPECT_EQ(load<uint32_t>(&disk->bytes[512 + 488]), 129007u); // free clusters
    mount();
    timerfn_set_clock(INT64_C(1296554400) * 1000);
    ASSERT_EQ(write_file("/FILE.TXT", "text"), 0);
    unmount();
    const uint8_t* entry = &disk->bytes[(32 + 2 * 1016) * 512 + 2 * 32]; // behind the label and the long name
    EXPECT_EQ(std::string(entry, entry + 11), "FILE    TXT");
    const uint8_t expected[] = {0x00, 0x50, 0x41, 0x3e};
    EXPECT_TRUE(std::equal(expected, expected + 4, entry + 22));
}

TEST_F(fat_test, reads_what_other_systems_wrote) {
    for (const char* kind : {"-F 12 -C IMAGE 2880", "-F 16 -C IMAGE 20000", "-F 32 -C IMAGE 70000"}) {
        SCOPED_TRACE(kind);
        std::string big = pattern(200'000, 2);
        std::ofstream(image + ".in", std::ios::binary) << big;
        std::string arguments = kind;
        arguments.replace(arguments.find("IMAGE"), 5, image);
        run("rm -f " + image);
        ASSERT_EQ(run("mkfs.fat " + arguments).find("status"), std::string::npos);
        run("mmd -i " + image + " '::a folder' && mcopy -i " + image + " " + image +
            ".in '::a folder/Long Name.bin' && " + "mcopy -i " + image + " " + image +
            ".in '::SHORT.BIN' && mcopy -i " + image + " " + image + ".in '::Übergröße.txt'");
        insert(std::make_shared<memory_disk>(int64_t(std::filesystem::file_size(image))));
        disk->load(image);
        mount();
        EXPECT_TRUE(read_file("/A FOLDER/long name.BIN") == big);
        EXPECT_TRUE(read_file("/short.bin") == big);
        auto names = list("/");
        ASSERT_EQ(names.size(), 3u);
        EXPECT_TRUE(read_file("/" + names[2]) == big) << names[2];
        EXPECT_EQ(volume->unlink("/" + names[2]), 0);
        EXPECT_EQ(volume->unlink("/a folder/Long Name.bin"), 0);
        EXPECT_EQ(volume->rmdir("/a folder"), 0);
        unmount();
        EXPECT_EQ(check(), "");
        std::filesystem::remove(image + ".in");
    }
}

TEST_F(fat_test, keeps_its_rules_for_names_and_use) {
    format(12 * MIB);
    mount();
    ASSERT_EQ(volume->mkdir("/Folder", 0), 0);
    ASSERT_EQ(write_file("/folder/Read me.TXT", "text"), 0);
    ASSERT_EQ(write_file("/FOLDER/read ME.txt", "other"), 0);
    EXPECT_EQ(list("/folder"), std::vector<std::string>{"Read me.TXT"});
    ASSERT_EQ(volume->mkdir("/names", 0), 0);
    for (const char* name : {"Büro Müller 2026.txt", "Łódź Москва 😀.txt"}) {
        ASSERT_EQ(write_file("/names/" + std::string(name), name), 0);
        EXPECT_EQ(read_file("/names/" + std::string(name)), name);
    }
    EXPECT_EQ(read_file("/names/bÜro mÜller 2026.TXT"), "Büro Müller 2026.txt");
    EXPECT_EQ(read_file("/names/łÓDŹ МОСКВА 😀.TXT"), "Łódź Москва 😀.txt");
    EXPECT_EQ(list("/names").size(), 2u);
    EXPECT_EQ(write_file("/names/\xC1\x95SER.DB", "no other way to write it"), sys::einval);

    ASSERT_EQ(write_file("/names/newer", "newer"), 0);

    std::unique_ptr<open_file> file, second;
    std::unique_ptr<open_folder> folder;
    constexpr uint32_t write = sys::open_write, create = sys::open_create;
    struct {
        int result, expected;
    } const cases[] = {
        {volume->open("/nothing", sys::open_read, 0, file), sys::enoent},
        {volume->open("/nothing/file", write | create, 0, file), sys::enoent},
        {volume->open("/folder/read me.txt/file", sys::open_read, 0, file), sys::enotdir},
        {volume->open("/folder", write, 0, file), sys::eacces},
        {volume->open("/folder/read me.txt", write | create | sys::open_exclusive, 0, file), sys::eexist},
        {volume->open("/a:b", write | create, 0, file), sys::einval},
        {volume->open("/folder/read me.txt", write, 0, file), 0},
        {volume->open("/folder/read me.txt", write, 0, second), sys::ebusy},
        {volume->open("/folder/read me.txt", sys::open_read | sys::open_exclusive_share, 0, second),
         sys::ebusy},
        {volume->open("/folder/read me.txt", sys::open_read, 0, second), 0},
        {volume->unlink("/folder/read me.txt"), sys::eacces},
        {volume->rename("/folder/read me.txt", "/b"), sys::eacces},
        {volume->replace("/names/newer", "/folder/read me.txt"), sys::eacces},
        {volume->replace("/names/newer", "/folder"), sys::eacces},
        {volume->mkdir("/folder", 0), sys::eexist},
        {volume->rmdir("/folder"), sys::enotempty},
        {volume->rmdir("/folder/read me.txt"), sys::enotdir},
        {volume->rename("/folder", "/folder/inside"), sys::einval},
        {volume->rename("/folder", "/FOLDER"), 0},
        {volume->mkdir("/empty", 0), 0},
        {volume->opendir("/empty", folder), 0},
        {volume->rmdir("/empty"), sys::einuse},
    };
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(cases[i].result, cases[i].expected) << "case " << i;
    EXPECT_EQ(list("/"), (std::vector<std::string>{"FOLDER", "names", "empty"}));

    file = nullptr;
    second = nullptr;
    folder = nullptr;
    uint32_t attributes = FILE_READ_ONLY;
    ASSERT_EQ(volume->control("/folder/read me.txt", FS_SET_ATTRIBUTES, &attributes), 0);
    EXPECT_EQ(volume->open("/folder/read me.txt", write, 0, file), sys::eacces);
    EXPECT_EQ(volume->unlink("/folder/read me.txt"), sys::eacces);
    EXPECT_EQ(volume->replace("/names/newer", "/folder/read me.txt"), sys::eacces);
    EXPECT_EQ(read_file("/folder/read me.txt") + read_file("/names/newer"), "othernewer");
    unmount();
    EXPECT_EQ(check(), "");
}

TEST_F(fat_test, changes_the_length_of_files) {
    format(12 * MIB);
    mount();
    std::string content = pattern(100'000, 3);
    ASSERT_EQ(write_file("/old", pattern(3 * MIB, 4)), 0);
    ASSERT_EQ(volume->unlink("/old"), 0);
    ASSERT_EQ(write_file("/file", content), 0);

    std::unique_ptr<open_file> file;
    ASSERT_EQ(volume->open("/file", sys::open_write | sys::open_read, 0, file), 0);
    int64_t length = 1234;
    ASSERT_EQ(file->control(FILE_TRUNCATE, &length), 0);
    length = 70'000;
    ASSERT_EQ(file->control(FILE_EXTEND, &length), 0);
    ASSERT_EQ(file->write(90'001, "end", 3), 3);
    for (int i = 0; i < 600; ++i) // small pieces that end anywhere in a sector
        ASSERT_EQ(file->write(90'004 + i * 7, "1234567", 7), 7);
    ASSERT_EQ(file->close(), 0);

    std::string expected = content.substr(0, 1234) + std::string(90'001 - 1234, 0) + "end";
    for (int i = 0; i < 600; ++i)
        expected += "1234567";
    EXPECT_TRUE(read_file("/file") == expected);
    ASSERT_EQ(volume->open("/file", sys::open_read, 0, file), 0);
    char part[1000];
    for (int64_t from : {0, 511, 512, 1233, 69'999, 90'000, 94'000}) {
        int64_t count = file->read(from, part, sizeof part);
        EXPECT_EQ(std::string(part, size_t(count)), expected.substr(size_t(from), sizeof part)) << from;
    }
    unmount();
    EXPECT_EQ(check(), "");
}

TEST_F(fat_test, uses_a_disk_to_the_last_cluster) {
    format(MIB);
    mount();
    int64_t room = 0;
    ASSERT_EQ(volume->control("", FS_GET_FREE_SPACE, &room), 0);
    std::string content = pattern(size_t(room), 5);
    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(write_file("/everything", content), 0);
        EXPECT_EQ(write_file("/more", "x"), sys::enospc);
        EXPECT_EQ(volume->mkdir("/folder", 0), sys::enospc);
        EXPECT_TRUE(read_file("/everything") == content);
        ASSERT_EQ(volume->unlink("/everything"), 0);
    }
    for (int i = 0;; ++i) // the root holds 112 entries
        if (int error = write_file("/file " + std::to_string(i), ""); error != 0) {
            EXPECT_EQ(error, sys::enospc);
            EXPECT_EQ(i, 54);
            break;
        }
    unmount();
    EXPECT_EQ(check(), "");
}

TEST_F(fat_test, places_files_in_one_run) {
    format(40 * MIB);
    mount();
    ASSERT_EQ(write_file("/first", pattern(MIB, 1)), 0);
    ASSERT_EQ(write_file("/second", pattern(MIB, 2)), 0);
    ASSERT_EQ(volume->unlink("/first"), 0);
    free_run_request free;
    free.minimum = MIB / 2;
    ASSERT_EQ(volume->control("", FS_GET_FREE_RUNS, &free), 0);
    ASSERT_EQ(free.runs.size(), 2u);

    contiguous_request request{10 * MIB, free.runs[1].start + MIB, 0};
    ASSERT_EQ(volume->control("/placed", FS_CREATE_CONTIGUOUS, &request), 0);
    EXPECT_EQ(request.result, free.runs[1].start + MIB);
    contiguous_request again = request;
    EXPECT_EQ(volume->control("/again", FS_CREATE_CONTIGUOUS, &again), -sys::enospc);
    EXPECT_EQ(list("/"), (std::vector<std::string>{"placed", "second"}));

    std::fill_n(&disk->bytes[size_t(request.result)], 4, uint8_t('!')); // as the recording store writes
    EXPECT_EQ(read_file("/placed").substr(0, 4), "!!!!");
    std::unique_ptr<open_file> file;
    std::vector<byte_run> extents;
    ASSERT_EQ(volume->open("/placed", sys::open_read, 0, file), 0);
    EXPECT_EQ(file->control(FILE_GET_EXTENTS, &extents), 1);
    EXPECT_EQ(extents[0].start, request.result);
    unmount();
    EXPECT_EQ(check(), "");
}

// Keeps only what isn't zero.
class sparse_disk : public device_driver {
  public:
    explicit sparse_disk(int64_t capacity) : size(capacity) {}

    int64_t read(int64_t position, void* buffer, size_t length, int) override {
        std::memset(buffer, 0, length);
        for (size_t at = 0; at < length; at += 512)
            if (auto sector = sectors.find(position + int64_t(at)); sector != sectors.end())
                sector->second.copy(static_cast<char*>(buffer) + at, 512);
        return int64_t(length);
    }
    int64_t write(int64_t position, const void* data, size_t length, int) override {
        static const std::string zeros(512, 0);
        for (size_t at = 0; at < length; at += 512)
            if (std::string_view sector(static_cast<const char*>(data) + at, 512); sector != zeros)
                sectors[position + int64_t(at)] = sector;
            else if (!sectors.empty())
                sectors.erase(position + int64_t(at));
        return int64_t(length);
    }
    int64_t ioctl(uint32_t command, void* argument) override {
        if (command != IOC_GET_MEDIAINFO)
            return 0;
        constexpr uint32_t flags = MEDIA_LOADED | MEDIA_BLOCK_READABLE | MEDIA_BLOCK_WRITABLE;
        *static_cast<media_information*>(argument) = {size, 512, flags, 1, 1, 0};
        return 0;
    }

  private:
    int64_t size;
    std::map<int64_t, std::string> sectors;
};

TEST_F(fat_test, places_files_anywhere_on_a_large_disk) {
    constexpr int64_t GIB = 1024 * MIB;
    ASSERT_EQ(fs_device_install("DT0", DEVICE_ANY_DISK | DEVICE_FIXED | DEVICE_BUS_IDE, 0,
                                std::make_shared<sparse_disk>(2000 * GIB)),
              0);
    ASSERT_EQ(fat::format("DT0"), 0);
    mount();
    for (int64_t wanted : {10 * GIB, 1023 * GIB, 1025 * GIB, 1900 * GIB}) {
        const std::string path = "/at " + std::to_string(wanted / GIB);
        contiguous_request request{GIB, wanted, 0};
        ASSERT_EQ(volume->control(path, FS_CREATE_CONTIGUOUS, &request), 0) << path;
        EXPECT_GE(request.result, wanted);
        EXPECT_LT(request.result, wanted + MIB);
    }
    contiguous_request behind_the_end{GIB, 3000 * GIB, 0};
    EXPECT_EQ(volume->control("/none", FS_CREATE_CONTIGUOUS, &behind_the_end), -sys::enospc);
    unmount();
    fs_device_remove("DT0");
}

TEST_F(fat_test, keeps_files_together_that_grow_side_by_side) {
    format(40 * MIB);
    mount();
    std::unique_ptr<open_file> files[4];
    std::string piece = pattern(4096, 1);
    for (int i = 0; i < 4; ++i)
        ASSERT_EQ(volume->open("/file " + std::to_string(i), sys::open_write | sys::open_create, 0, files[i]),
                  0);
    for (int64_t position = 0; position < 4 * MIB; position += 4096)
        for (auto& file : files)
            ASSERT_EQ(file->write(position, piece.data(), piece.size()), 4096);
    for (auto& file : files) {
        std::vector<byte_run> extents;
        EXPECT_LE(file->control(FILE_GET_EXTENTS, &extents), 12);
        EXPECT_EQ(file->close(), 0);
    }
    unmount();
    EXPECT_EQ(check(), "");
}

TEST_F(fat_test, finds_names_in_deep_and_large_folders) {
    format(40 * MIB);
    mount();
    std::string path;
    for (int depth = 0; depth < 60; ++depth)
        ASSERT_EQ(volume->mkdir(path += "/d" + std::to_string(depth % 10), 0), 0);
    ASSERT_EQ(write_file(path + "/deep", "deep"), 0);
    ASSERT_EQ(volume->mkdir("/many", 0), 0);
    auto name = [](int i) { return "/many/report file " + std::to_string(100000 + i) + ".txt"; };
    for (int i = 0; i < 10000; ++i)
        ASSERT_EQ(write_file(name(i), ""), 0);
    for (int i = 0; i < 10000; i += 3)
        ASSERT_EQ(volume->unlink(name(i)), 0);
    EXPECT_EQ(list("/many").size(), 6666u);
    unmount();
    EXPECT_EQ(check(), "");
    mount();
    EXPECT_EQ(read_file(path + "/deep"), "deep");
    sys::file_status status;
    EXPECT_EQ(volume->stat(name(9998), status), 0);
    EXPECT_EQ(volume->stat(name(9999), status), sys::enoent);
}

TEST_F(fat_test, reports_what_a_failing_disk_did_not_take) {
    format(12 * MIB);
    mount();
    std::string before = pattern(50'000, 1), after = pattern(400'000, 2);
    ASSERT_EQ(write_file("/kept", before), 0);
    for (int writes = 0; writes < 12; ++writes) {
        disk->writes_left = writes;
        int error = write_file("/file " + std::to_string(writes), after);
        bool hit = disk->writes_left < 0 && writes < 4;
        EXPECT_TRUE(!hit || error == sys::eio) << writes << ": " << error;
        disk->writes_left = -1;
        EXPECT_TRUE(error != 0 || read_file("/file " + std::to_string(writes)) == after);
    }
    EXPECT_TRUE(read_file("/kept") == before);
    unmount();
    mount(); // mends what the failures left half done
    unmount();
    EXPECT_EQ(check(), "");

    mount();
    std::unique_ptr<open_file> file;
    ASSERT_EQ(volume->open("/kept", sys::open_read, 0, file), 0);
    fs_device_remove("DT0");
    char byte;
    EXPECT_EQ(file->read(0, &byte, 1), -sys::eacces);
    EXPECT_NE(write_file("/new", "x"), 0);
    EXPECT_NE(volume->unmount(), 0);
    EXPECT_EQ(file->close(), sys::eacces);
}

// It takes writes into its memory, and loses them: so do many disks and cards that are worn out.
class forgetful_disk : public memory_disk {
  public:
    using memory_disk::memory_disk;

    int64_t write(int64_t position, const void* data, size_t size, int timeout) override {
        has_new = true;
        return memory_disk::write(position, data, size, timeout);
    }
    int64_t ioctl(uint32_t command, void* argument) override {
        const bool loses = command == IOC_SYNC_CACHE && has_new.exchange(false) && is_worn;
        return loses ? -sys::eio : memory_disk::ioctl(command, argument);
    }

    std::atomic<bool> is_worn = false;

  private:
    std::atomic<bool> has_new = false;
};

TEST_F(fat_test, knows_a_disk_that_takes_no_writes_until_one_lasts) {
    kernel::make_time_movable();
    const auto worn = std::make_shared<forgetful_disk>(16 * MIB);
    insert(worn);
    ASSERT_EQ(fat::format("DT0"), 0);
    mount();
    EXPECT_EQ(write_file("a", "a"), 0);
    worn->is_worn = true;
    EXPECT_EQ(write_file("b", "b"), 0);
    EXPECT_TRUE(becomes_true([&] { return volume->write_error() == sys::eio; }));
    EXPECT_TRUE(becomes_true([&] { return volume->control("", FS_SYNC, nullptr) == 0; })); // nothing new
    EXPECT_EQ(volume->write_error(), sys::eio);
    worn->is_worn = false;
    EXPECT_EQ(write_file("c", "c"), 0);
    EXPECT_TRUE(becomes_true([&] { return volume->write_error() == 0; }));

    worn->is_worn = true;
    EXPECT_EQ(write_file("d", "d"), 0);
    EXPECT_EQ(volume->unmount(), sys::eio); // as after a power cut it is still marked as in use
    mount();
    EXPECT_EQ(read_file("a"), "a");
    EXPECT_EQ(write_file("e", "e"), sys::eacces);
    EXPECT_EQ(volume->control("", FS_SYNC, nullptr), 0);
    EXPECT_EQ(volume->write_error(), sys::eio);
    static std::atomic<bool> is_mended = false;
    volume_mended.listen([](const std::string& device) { is_mended = device == "DT0"; });
    worn->is_worn = false;
    EXPECT_TRUE(becomes_true([] { return time_pass(10s) && is_mended; }));
    unmount();
    mount();
    EXPECT_EQ(write_file("e", "e"), 0);
}

TEST_F(fat_test, refuses_a_device_that_is_not_there) {
    EXPECT_EQ(fat::volume::mount("DT9", volume), sys::enodev);
}

TEST_F(fat_test, leaves_another_medium_alone) {
    format(12 * MIB);
    mount();
    ASSERT_EQ(write_file("/file", "first medium"), 0);
    disk->broken = sys::emediachanged; // as the drive tells once
    EXPECT_EQ(read_file("/file"), "error 206");
    disk->broken = 0;
    auto other = disk->bytes = std::vector<uint8_t>(disk->bytes.size(), 'x');
    EXPECT_EQ(read_file("/file"), "error 206");
    EXPECT_EQ(write_file("/new", "text"), sys::emediachanged);
    EXPECT_EQ(volume->unmount(), sys::emediachanged);
    EXPECT_TRUE(disk->bytes == other);
}

// Walks, reads and empties a volume, whatever is on it.
void use_everything(file_system& volume, const std::string& path, int depth) {
    std::unique_ptr<open_folder> folder;
    if (depth > 8 || volume.opendir(path, folder) != 0)
        return;
    std::vector<folder_entry> entries;
    for (folder_entry entry; entries.size() < 200 && folder->next(entry) == 0;)
        entries.push_back(entry);
    folder = nullptr;
    std::vector<char> buffer(100'000);
    for (const folder_entry& entry : entries) {
        std::string name = path + "/" + entry.name;
        std::unique_ptr<open_file> file;
        if (entry.status.mode & sys::mode_directory) {
            use_everything(volume, name, depth + 1);
            volume.rmdir(name);
        } else if (volume.open(name, sys::open_read | sys::open_write, 0, file) == 0 ||
                   volume.open(name, sys::open_read, 0, file) == 0) {
            file->read(0, buffer.data(), buffer.size());
            file->read(entry.status.size - 10, buffer.data(), buffer.size());
            file->write(entry.status.size, "more", 4);
            file->close();
            volume.unlink(name);
        }
    }
}

TEST_F(fat_test, survives_any_damage) {
    std::mt19937 random(1);
    for (int64_t size : {MIB, 6 * MIB, 34 * MIB}) {
        format(size);
        mount();
        for (int i = 0; i < 6; ++i) {
            std::string folder = "/folder " + std::to_string(i);
            ASSERT_EQ(volume->mkdir(folder, 0), 0);
            for (int j = 0; j < 5; ++j)
                ASSERT_EQ(write_file(folder + "/a file " + std::to_string(j), pattern(random() % 9000, j)),
                          0);
        }
        unmount();
        auto good = disk->bytes;
        std::vector<size_t> used;
        for (size_t at = 0; at < good.size(); at += 512)
            if (std::any_of(&good[at], &good[at] + 512, [](uint8_t byte) { return byte != 0; }))
                used.push_back(at);
        for (int round = 0; round < 400; ++round) {
            disk->bytes = good;
            for (int i = 0; i < 20; ++i) {
                size_t at = used[random() % (i < 10 ? std::min<size_t>(used.size(), 20) : used.size())];
                disk->bytes[at + random() % (at == 0 ? 90 : 512)] =
                    uint8_t(random() % 3 ? random() % 64 : random());
            }
            if (round % 2)
                std::copy_n(good.begin(), 512, disk->bytes.begin());
            disk->bytes[size == 34 * MIB ? 65 : 37] = uint8_t(round % 4 > 1);
            if (fat::volume::mount("DT0", volume) == 0) {
                use_everything(*volume, "", 0);
                volume->unmount();
            }
            volume = nullptr;
        }
    }
}

// A chain that leads into another's middle
TEST_F(fat_test, gives_no_file_the_data_of_another) {
    format(12 * MIB);
    mount();
    std::string mine = pattern(20'000, 1), other = pattern(20'000, 2);
    ASSERT_EQ(write_file("/mine", mine), 0);
    ASSERT_EQ(write_file("/other", other), 0);
    sys::file_status first, second;
    ASSERT_EQ(volume->stat("/mine", first) | volume->stat("/other", second), 0);
    unmount();
    auto entry = [&](uint32_t cluster) { return &disk->bytes[512 + cluster * 2]; };
    uint32_t wrong = second.first_cluster + 20;
    for (uint32_t in_use : {0, 1}) {
        std::memcpy(entry(first.first_cluster + 9), &wrong, 2);
        disk->bytes[37] = uint8_t(in_use);
        mount();
        EXPECT_TRUE(read_file("/mine") == mine.substr(0, 10 * 512));
        EXPECT_EQ(volume->unlink("/mine"), 0);
        unmount();
        mount();
        EXPECT_TRUE(read_file("/other") == other);
        ASSERT_EQ(write_file("/mine", mine), 0);
        ASSERT_EQ(volume->stat("/mine", first), 0);
        unmount();
    }
}

// On cards and disks that are worn out, whole sectors read as something else without an error.
TEST_F(fat_test, takes_from_each_table_what_the_other_has_lost) {
    std::mt19937 random(1);
    const std::function<uint8_t()> contents[] = {[] { return uint8_t(0); }, [] { return uint8_t(0xFF); },
                                                 [&] { return uint8_t(random()); }};
    for (const int64_t size : {12 * MIB, 34 * MIB}) { // FAT16, FAT32
        format(size);
        mount();
        const std::string text = pattern(3'000'000, 1);
        ASSERT_EQ(write_file("/file", text), 0);
        unmount();
        const std::vector<uint8_t> good = disk->bytes;
        const size_t start = load<uint16_t>(&good[14]) * size_t(512);
        const size_t length =
            (size == 12 * MIB ? load<uint16_t>(&good[22]) : load<uint32_t>(&good[36])) * size_t(512);
        for (const auto& content : contents)
            for (const size_t copy : {0, 1})
                for (const uint8_t in_use : {0, 1}) {
                    disk->bytes = good;
                    std::generate_n(disk->bytes.begin() + int64_t(start + copy * length), length, content);
                    disk->bytes[size == 12 * MIB ? 37 : 65] = in_use;
                    mount();
                    EXPECT_TRUE(read_file("/file") == text);
                    EXPECT_EQ(write_file("/new", text), 0);
                    EXPECT_TRUE(read_file("/file") == text);
                    unmount();
                    EXPECT_TRUE(!in_use || check() == "");
                }
    }
}

// Else nothing could be written into it any more, such as settings.
TEST_F(fat_test, keeps_a_folder_whose_first_sector_reads_wrong) {
    format(12 * MIB);
    mount();
    ASSERT_EQ(volume->mkdir("/etc", 0x1FF0000), 0);
    for (int i = 0; i < 40; ++i) { // in three sectors
        ASSERT_EQ(write_file("/etc/" + std::to_string(i) + ".ini", "text"), 0);
    }
    sys::file_status folder;
    ASSERT_EQ(volume->stat("/etc", folder), 0);
    unmount();
    const std::vector<uint8_t> text(512, 'x');
    const int64_t start = 1 + 2 * load<uint16_t>(&disk->bytes[22]) + load<uint16_t>(&disk->bytes[17]) / 16;
    std::ranges::copy(text, disk->bytes.begin() + (start + folder.first_cluster - 2) * 512);
    mount();
    EXPECT_EQ(read_file("/etc/39.ini"), "text");
    EXPECT_EQ(write_file("/etc/0.ini", "again"), 0);
    EXPECT_EQ(read_file("/etc/0.ini"), "again");
    unmount();
    EXPECT_EQ(check(), "");
}

TEST_F(fat_test, serves_several_threads) {
    format(40 * MIB);
    mount();
    std::string shared = pattern(2 * MIB, 9);
    ASSERT_EQ(write_file("/shared", shared), 0);
    std::vector<std::thread> threads;
    for (int number = 0; number < 6; ++number)
        threads.emplace_back([&, number] {
            std::mt19937 random{unsigned(number)};
            for (int round = 0; round < 30; ++round) {
                std::string path = "/thread " + std::to_string(number) + " " + std::to_string(round % 4);
                std::string content = pattern(random() % 200'000, int(random()));
                EXPECT_EQ(write_file(path, content), 0);
                EXPECT_TRUE(read_file(path) == content);
                EXPECT_TRUE(read_file("/shared") == shared);
                if (round % 4 == 2) {
                    EXPECT_EQ(write_file(path + " beside", shared), 0);
                    EXPECT_EQ(volume->replace(path + " beside", path), 0);
                    EXPECT_TRUE(read_file(path) == shared);
                }
                if (round % 4 == 3) {
                    EXPECT_EQ(volume->unlink(path), 0);
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    unmount();
    EXPECT_EQ(check(), "");
}

// Random work, a sync, and the power goes amid more random work. What was there at the sync and was left
// alone since must be there, and what was on its way to another name must be at one of the two.
class power_cut_test : public fat_test, public testing::WithParamInterface<int> {
  protected:
    std::string some_path() {
        return "/folder " + std::to_string(random() % 4) + "/some file " + std::to_string(random() % 40) +
               ".bin";
    }

    void write(const std::string& path) {
        std::string content = pattern(random() % 3 ? random() % 3000 : random() % 60000, int(random()));
        int error = write_file(path, content);
        ASSERT_TRUE(error == 0 || error == sys::enospc) << error;
        files[path] = content;
        if (error != 0) {
            volume->unlink(path);
            files.erase(path);
        }
    }

    void make_or_remove_folder() {
        std::string name =
            "/folder " + std::to_string(random() % 4) + "/sub " + std::to_string(random() % 30);
        if (volume->mkdir(name, 0) != 0)
            volume->rmdir(name);
    }

    // There is always one of the two files.
    void replace() {
        const std::string beside = "/folder " + std::to_string(random() % 4) + "/beside";
        newer = pattern(random() % 60000, int(random()));
        target = "";
        if (write_file(beside, newer) == 0 && volume->replace(beside, path) == 0) {
            files[path] = newer;
            durable = files;
        }
    }

    void work(int operations) {
        for (int i = 0; i < operations && !disk->is_cut(); ++i) {
            path = some_path();
            target = some_path();
            newer = "";
            durable_before = durable;
            unsigned kind = random() % 24;
            if (kind > 21) {
                replace();
                continue;
            }
            if (kind < 2) {
                if (kind == 1 && path != target) { // replaces what is there
                    durable_before.erase(target);
                    volume->unlink(target);
                    files.erase(target);
                    durable.erase(target);
                }
                if (volume->rename(path, target) == 0) {
                    files[target] = files.extract(path).mapped();
                    durable = files;
                }
                continue;
            }
            target = path;
            if (kind < 4) {
                make_or_remove_folder();
                continue;
            }
            durable.erase(path);
            if (kind < 8) {
                volume->unlink(path);
                files.erase(path);
            } else {
                write(path);
            }
        }
    }

    void start_again() {
        auto left = std::make_shared<memory_disk>(int64_t(disk->bytes.size()));
        left->bytes = disk->after_power_cut();
        left->remembers = true;
        insert(left);
        mount();
    }

    void learn_files() {
        files.clear();
        for (int folder = 0; folder < 4; ++folder)
            for (auto& name : list("/folder " + std::to_string(folder)))
                if (name.starts_with("some")) {
                    std::string found = "/folder " + std::to_string(folder) + "/" + name;
                    files[found] = read_file(found);
                }
    }

    std::mt19937 random;
    std::map<std::string, std::string> files, durable;
    std::map<std::string, std::string> durable_before; // the last operation, on these two:
    std::string path, target, newer;
};

TEST_P(power_cut_test, loses_nothing_that_was_durable) {
    random.seed(unsigned(GetParam()));
    constexpr int64_t sizes[] = {1, 12, 35}; // the first one is full most of the time
    format(sizes[GetParam() % 3] * MIB);
    disk->remembers = true;
    mount();
    for (int i = 0; i < 4; ++i)
        ASSERT_EQ(volume->mkdir("/folder " + std::to_string(i), 0), 0);
    for (int cut = 0; cut < 4; ++cut) {
        work(int(random() % 200));
        ASSERT_EQ(volume->control("", FS_SYNC, nullptr), 0);
        durable = files;
        disk->cut_power_after(int(random() % 300));
        work(200);
        start_again();
        for (auto& [name, content] : durable_before) {
            bool is_there = read_file(name) == content;
            bool was_in_use = name == path || name == target;
            bool is_replaced = name == path && !newer.empty() && read_file(name) == newer;
            EXPECT_TRUE(is_there || is_replaced || (was_in_use && path == target) ||
                        read_file(target) == content)
                << name << " after cut " << cut;
        }
        unmount();
        ASSERT_EQ(check(), "") << "after cut " << cut;
        mount();
        learn_files();
    }
}

INSTANTIATE_TEST_SUITE_P(seeds, power_cut_test,
                         testing::Range(0,
                                        getenv("POWER_CUT_ROUNDS") ? atoi(getenv("POWER_CUT_ROUNDS")) : 20));

} // namespace
