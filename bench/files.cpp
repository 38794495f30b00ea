// The unit's files against the host's, in one run: large files through sys:: and on a bare file, and many
// small ones. Prints ratios, each from the fastest of five rounds in turn.
//
// usage: bench_files [MiB in each of four large files] [small files] [folder]

#include "base/files.h"
#include "board/disk.h"
#include "disks/device.h"
#include "disks/hostdisk.h"
#include "drives/formatdrive.h"
#include "fs/fat/fat.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr int ROUNDS = 5;
constexpr int LARGE_FILES = 4;
constexpr size_t PIECE = 1 << 20;

std::filesystem::path folder = std::filesystem::temp_directory_path() / "bench_files";
int64_t large_size = int64_t(1) << 30;
int small_files = 10000;
std::vector<char> piece(PIECE, 'x');

double seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void check(bool succeeded, const char* what) {
    if (!succeeded) {
        printf("%s failed: %s\n", what, sys::error_text(sys::error()));
        _exit(1);
    }
}

// Runs both in turn; the ratio says how many times as long ours takes.
void compare(const char* name, const std::function<void()>& ours, const std::function<void()>& theirs) {
    double best_ours = 1e9, best_theirs = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        best_theirs = std::min(best_theirs, seconds(theirs));
        best_ours = std::min(best_ours, seconds(ours));
    }
    printf("%-8s %7.3f s, the host %7.3f s: %3.0f %% of its speed\n", name, best_ours, best_theirs,
           100 * best_theirs / best_ours);
    fflush(stdout);
}

std::string large_name(int i) {
    return "/hdd0/large" + std::to_string(i);
}

void write_large() {
    for (int i = 0; i < LARGE_FILES; ++i) {
        const int file =
            sys::open(large_name(i).c_str(), sys::open_write | sys::open_create | sys::open_truncate);
        for (int64_t done = 0; done < large_size; done += PIECE) {
            check(sys::write(file, piece.data(), PIECE) == PIECE, "write");
        }
        check(sys::fsync(file) == 0 && sys::close(file) == 0, "close");
    }
}

void read_large() {
    for (int i = 0; i < LARGE_FILES; ++i) {
        const int file = sys::open(large_name(i).c_str(), sys::open_read);
        for (int64_t done = 0; done < large_size; done += PIECE) {
            check(sys::read(file, piece.data(), PIECE) == PIECE, "read");
        }
        sys::close(file);
    }
}

std::string bare_name(int i) {
    return folder / ("bare" + std::to_string(i));
}

void write_bare() {
    for (int i = 0; i < LARGE_FILES; ++i) {
        const int file = open(bare_name(i).c_str(), O_WRONLY | O_CREAT, 0600);
        for (int64_t done = 0; done < large_size; done += PIECE) {
            check(write(file, piece.data(), PIECE) == PIECE, "bare write");
        }
        fdatasync(file);
        close(file);
    }
}

void read_bare() {
    for (int i = 0; i < LARGE_FILES; ++i) {
        const int file = open(bare_name(i).c_str(), O_RDONLY);
        for (int64_t done = 0; done < large_size; done += PIECE) {
            check(read(file, piece.data(), PIECE) == PIECE, "bare read");
        }
        close(file);
    }
}

std::string small_name(int i) {
    char name[32];
    snprintf(name, sizeof name, "report file %05d.txt", i);
    return name;
}

void for_each_small(const std::string& in, const std::function<bool(const char*)>& work, const char* what) {
    for (int i = 1; i <= small_files; ++i) {
        check(work((in + small_name(i)).c_str()), what);
    }
}

void compare_small_files() {
    const std::string host = (folder / "small/").string(), unit = "/hdd0/small/";
    std::filesystem::create_directories(host);
    check(sys::mkdir("/hdd0/small") == 0, "mkdir");
    double ours[3] = {1e9, 1e9, 1e9}, theirs[3] = {1e9, 1e9, 1e9};
    const std::function<bool(const char*)> our_work[] = {
        [](const char* path) { return sys::close(sys::open(path, sys::open_write | sys::open_create)) == 0; },
        [](const char* path) {
            sys::file_status status;
            return sys::stat(path, &status) == 0;
        },
        [](const char* path) { return sys::unlink(path) == 0; },
    };
    const std::function<bool(const char*)> host_work[] = {
        [](const char* path) { return close(open(path, O_WRONLY | O_CREAT, 0600)) == 0; },
        [](const char* path) {
            struct stat status;
            return stat(path, &status) == 0;
        },
        [](const char* path) { return unlink(path) == 0; },
    };
    const char* names[] = {"create", "find", "delete"};
    for (int round = 0; round < ROUNDS; ++round) {
        for (int step = 0; step < 3; ++step) {
            theirs[step] =
                std::min(theirs[step], seconds([&] { for_each_small(host, host_work[step], names[step]); }));
            ours[step] =
                std::min(ours[step], seconds([&] { for_each_small(unit, our_work[step], names[step]); }));
        }
    }
    for (int step = 0; step < 3; ++step) {
        printf("%-8s %d files %.3f s, the host %.3f s: %.2f times\n", names[step], small_files, ours[step],
               theirs[step], ours[step] / theirs[step]);
    }
}

// A seek must cost the same anywhere: many jumps in the first and in the last part of a file.
void compare_seeks() {
    const int file = sys::open(large_name(0).c_str(), sys::open_read);
    const auto jump = [&](int64_t from) {
        for (int i = 0; i < 100000; ++i) {
            char byte;
            sys::lseek(file, from + (i * 7919) % 1000000, SEEK_SET);
            check(sys::read(file, &byte, 1) == 1, "read");
        }
    };
    jump(0);
    const double front = seconds([&] { jump(0); });
    const double back = seconds([&] { jump(large_size - 2000000); });
    printf("seek     %.2f us at the front, %.2f us at the end of a file of %lld MiB\n", front * 10, back * 10,
           static_cast<long long>(large_size >> 20));
    sys::close(file);
}

} // namespace

int main(int argc, char** argv) {
    large_size = argc > 1 ? int64_t(atoi(argv[1])) << 20 : large_size;
    small_files = argc > 2 ? atoi(argv[2]) : small_files;
    folder = argc > 3 ? std::filesystem::path(argv[3]) / "bench_files" : folder;
    std::filesystem::create_directories(folder);

    const std::string image = folder / "disk0.img";
    std::string problem;
    std::shared_ptr<disk_image> disk;
    rtfs_fs_register();
    const bool made =
        disk_make(image, 2 * LARGE_FILES * large_size + (64 << 20), problem, [](auto) { return true; });
    disk = made ? disk_image::open(image, problem) : nullptr;
    check(disk && host_disk_install("DH0", disk_bay::hard_disk, 0, disk) == 0 && format_and_mount("DH0") == 0,
          problem.c_str());

    compare("write", write_large, write_bare);
    compare("read", read_large, read_bare);
    compare_seeks();
    compare_small_files();
    sys::umount("/hdd0");
    std::filesystem::remove_all(folder);
    fflush(stdout);
    _exit(0);
}
