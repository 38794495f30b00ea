// Kills and power cuts while files are written: what was closed a second before is there after the next
// start, whole, and the disk is sound.

#include "../files.h"
#include "../patience.h"
#include "board/disk.h"
#include "board/options.h"
#include "board/process.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "hub/hooks.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

namespace host = std::filesystem;
using steady = std::chrono::steady_clock;

// A file's content follows from its number and version, so that a note of a few bytes tells all of it.
struct note {
    int file;
    uint32_t version; // 0: deleted, BEGUN: not yet closed
    int64_t closed;   // steady clock, ms
};

constexpr uint32_t BEGUN = UINT32_MAX;

int64_t now_ms() {
    return steady::now().time_since_epoch() / std::chrono::milliseconds(1);
}

std::string path_of(int file) {
    return "/hdd0/folder " + std::to_string(file % 3) + "/report file " + std::to_string(file) + ".txt";
}

std::vector<uint32_t> content_of(int file, uint32_t version) {
    std::minstd_rand random(version * 1000 + uint32_t(file));
    std::vector<uint32_t> words(random() % (version % 10 == 0 ? 200000 : 5000) + 1);
    for (uint32_t& word : words) {
        word = uint32_t(random());
    }
    return words;
}

void start_unit(const host::path& folder) {
    options.data = folder;
    options.disks[0] = {folder / "disk0.img", 48 << 20};
    std::string problem;
    if (!init_file_systems(problem) || !disk_monitor_wait(60000) || check_drive_mounted("hdd0") != 0) {
        fprintf(stderr, "the unit doesn't start: %s\n", problem.c_str());
        _exit(3);
    }
}

// Writes, replaces and deletes files until it dies, and notes each on the pipe. After a while it is killed,
// or the power goes at a certain write.
[[noreturn]] void write_until_death(const host::path& folder, int notes, int cut_at, int life_ms) {
    start_unit(folder);
    std::mt19937 random(std::random_device{}());
    uint32_t version = uint32_t(now_ms() % 1'000'000) * 1000;
    static std::atomic<int> closed = 0;
    std::thread([=] {
        std::this_thread::sleep_for(std::chrono::milliseconds(life_ms));
        becomes_true([] { return closed > 10; });
        cut_at ? disks_cut_power_after(cut_at) : void(raise(SIGKILL));
    }).detach();
    for (;;) {
        const int number = int(random() % 40);
        note done = {number, random() % 8 ? ++version : 0, 0};
        const note begun = {number, BEGUN, now_ms()};
        [[maybe_unused]] ssize_t size = write(notes, &begun, sizeof begun);
        if (done.version) {
            const auto words = content_of(number, done.version);
            const int file =
                sys::open(path_of(number).c_str(), sys::open_write | sys::open_create | sys::open_truncate);
            if (sys::write(file, words.data(), words.size() * 4) != ssize_t(words.size() * 4) ||
                sys::close(file)) {
                pause(); // the power is going
            }
        } else {
            sys::unlink(path_of(number).c_str());
        }
        done.closed = now_ms();
        size = write(notes, &done, sizeof done);
        ++closed;
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 10));
    }
}

bool has_content(int file, uint32_t version) {
    const int descriptor = sys::open(path_of(file).c_str(), sys::open_read);
    if (version == 0 || descriptor < 0) {
        sys::close(descriptor);
        return version == 0 && descriptor < 0;
    }
    const auto expected = content_of(file, version);
    std::vector<uint32_t> words(expected.size() + 1);
    const ssize_t size = sys::read(descriptor, words.data(), words.size() * 4);
    words.pop_back();
    sys::close(descriptor);
    return size == ssize_t(expected.size() * 4) && words == expected;
}

// Files that nobody touched in the last second must be as they were closed.
[[noreturn]] void check_files(const host::path& folder, const std::map<int, note>& files) {
    start_unit(folder);
    int wrong = 0;
    for (auto& [file, last] : files) {
        if (!has_content(file, last.version)) {
            fprintf(stderr, "%s is not as it was closed (version %u)\n", path_of(file).c_str(), last.version);
            ++wrong;
        }
    }
    stop_hooks_run();
    _exit(wrong ? 5 : 0);
}

int run(const std::function<void()>& child, pid_t* process = nullptr) {
    const pid_t id = fork();
    if (id == 0) {
        child();
    }
    if (process) {
        *process = id;
        return 0;
    }
    int status = 0;
    waitpid(id, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

void live_and_die(const host::path& folder, int cut_at, std::map<int, note>& files) {
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    pid_t writer;
    run([&] { write_until_death(folder, pipes[1], cut_at, 1300 + rand() % 700); }, &writer);
    close(pipes[1]);
    std::vector<note> notes;
    for (note next; read(pipes[0], &next, sizeof next) == sizeof next;) {
        notes.push_back(next);
    }
    close(pipes[0]);
    int status = 0;
    waitpid(writer, &status, 0);
    ASSERT_EQ(cut_at ? WEXITSTATUS(status) : WTERMSIG(status), cut_at ? int(END_POWER_CUT) : SIGKILL);
    ASSERT_GT(notes.size(), 20u);
    const int64_t death = notes.back().closed;
    for (const note& n : notes) {
        files[n.file] = n;
    }
    std::erase_if(files, [&](const auto& item) {
        return item.second.version == BEGUN || item.second.closed > death - 1000;
    });
}

void survive(const char* name, bool cut_power) {
    const char* wanted = getenv("POWER_CUT_ROUNDS");
    const int rounds = wanted ? atoi(wanted) : 20;
    const host::path folder = host::temp_directory_path() / (std::string(name) + std::to_string(getpid()));
    host::create_directories(folder);
    for (int round = 0; round < rounds && !testing::Test::HasFailure(); ++round) {
        std::map<int, note> files;
        live_and_die(folder, cut_power ? round + 1 : 0, files);
        EXPECT_EQ(run([&] { check_files(folder, files); }), 0) << "round " << round;
        EXPECT_EQ(volume_faults(folder), "") << "round " << round;
    }
    host::remove_all(folder);
}

TEST(disk, fails_as_it_is_told) {
    const host::path image = host::temp_directory_path() / ("fails." + std::to_string(getpid()));
    std::ofstream(image) << std::string(8192, 'o');
    std::string problem;
    const auto disk = disk_image::open(image, problem);
    ASSERT_TRUE(disk) << problem;
    const std::string data(8192, 'x');
    disk->shorten_writes(1);
    EXPECT_EQ(disk->write(0, data.data(), data.size()), 4096);
    disk->fail_writes(1);
    EXPECT_EQ(disk->write(0, data.data(), data.size()), -1);
    EXPECT_EQ(disk->write(0, data.data(), data.size()), 8192);
    std::string read(8192, 0);
    disk->damage(3, 1);
    EXPECT_EQ(disk->read(1024, read.data(), 1024), -1);
    EXPECT_EQ(disk->read(2048, read.data(), 1024), 1024);
    EXPECT_EQ(disk->write(1536, data.data(), 512), 512);
    EXPECT_EQ(disk->read(0, read.data(), read.size()), 8192);
    disk->take_out();
    EXPECT_EQ(disk->write(0, data.data(), data.size()), -1);
    host::remove(image);
}

// As the disk of a user whom its file's mode binds; another unit must not take it meanwhile.
TEST(disk, is_read_while_it_is_protected_and_written_once_it_is_not) {
    constexpr uid_t NOBODY = 65534;
    const host::path image = host::temp_directory_path() / ("protected." + std::to_string(getpid()));
    std::ofstream(image) << std::string(512, 'o');
    const bool is_root = geteuid() == 0;
    ASSERT_TRUE(!is_root || (chown(image.c_str(), NOBODY, gid_t(-1)) == 0 && seteuid(NOBODY) == 0));
    host::permissions(image, host::perms::owner_read);
    std::string problem;
    const auto disk = disk_image::open(image, problem);
    EXPECT_NE(problem, "");
    ASSERT_TRUE(disk);
    std::string data(512, 0);
    EXPECT_EQ(disk->read(0, data.data(), data.size()), 512);
    EXPECT_EQ(data[0], 'o');
    EXPECT_EQ(disk->write(0, data.data(), data.size()), -1);
    host::permissions(image, host::perms::owner_read | host::perms::owner_write);
    EXPECT_EQ(disk->write(0, data.data(), data.size()), 512);
    EXPECT_FALSE(disk_image::open(image, problem));
    EXPECT_TRUE(!is_root || seteuid(0) == 0);
    host::remove(image);
}

// Large writes over old data, as a store of recordings makes them
TEST(disk, loses_a_part_of_what_was_not_synced) {
    constexpr size_t BLOCK = 4096;
    constexpr size_t SIZE = 8 << 20;
    const host::path image = host::temp_directory_path() / ("undo." + std::to_string(getpid()));
    std::ofstream(image) << std::string(2 * SIZE, 'o');
    std::string problem;
    int lost = 0;
    for (int cut = 0; cut < 10; ++cut) {
        const auto disk = disk_image::open(image, problem);
        ASSERT_TRUE(disk) << problem;
        const std::string synced(SIZE, char('a' + cut));
        const std::string written(SIZE, char('A' + cut));
        ASSERT_EQ(disk->write(0, synced.data(), SIZE), int64_t(SIZE));
        ASSERT_TRUE(disk->sync());
        ASSERT_EQ(disk->write(0, written.data(), SIZE / 2), int64_t(SIZE / 2));
        disk->cut_power(uint32_t(cut));

        std::string left(SIZE, 0);
        std::ifstream(image).read(left.data(), SIZE);
        for (size_t at = 0; at < SIZE; at += BLOCK) {
            const bool kept = at < SIZE / 2 && left[at] == written[0];
            const std::string& whole = kept ? written : synced;
            ASSERT_EQ(left.compare(at, BLOCK, whole, at, BLOCK), 0) << at;
            lost += at < SIZE / 2 && !kept;
        }
    }
    const int blocks = int(10 * SIZE / 2 / BLOCK);
    EXPECT_GT(lost, blocks / 20);
    EXPECT_LT(lost, blocks - blocks / 20);
    host::remove(image);
}

TEST(files, survive_kills) {
    survive("kills.", false);
}

TEST(files, survive_power_cuts) {
    survive("power_cuts.", true);
}

} // namespace
