// The recording store against the bare image file, and how fast a picture is found among many.
//
// usage: bench_store [MiB to write] [pictures to find among] [folder]

#include "board/options.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "store/partition.h"
#include "store/reading.h"
#include "store/realmsetup.h"
#include "store/storestart.h"
#include "store/writing.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <random>
#include <unistd.h>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;

constexpr int CAMERAS = 32;
constexpr int ROUNDS = 3;
constexpr int64_t PARTITION = 209715200;
constexpr int32_t START = 1'700'000'000; // seconds
constexpr size_t LARGE = 30000 - sizeof(pic_struct);
constexpr size_t SMALL = 512 - sizeof(pic_struct);

std::filesystem::path folder = std::filesystem::temp_directory_path() / "bench_store";
const std::vector<uint8_t> data(LARGE, 0x55);
write_control* control = nullptr;
int64_t pictures_written = 0;

double seconds(const std::function<void()>& work) {
    const auto start = steady::now();
    work();
    return std::chrono::duration<double>(steady::now() - start).count();
}

void check(bool succeeded, const char* what) {
    if (!succeeded) {
        printf("%s failed: %s\n", what, sys::error_text(sys::error()));
        fflush(stdout);
        _exit(1);
    }
}

void start_store(int64_t size) {
    options.data = folder;
    options.disks[0] = {folder / "disk0.img", size};
    std::string problem;
    check(init_file_systems(problem) && disk_monitor_wait(60000), problem.c_str());
    constexpr const char* config = "/hdd0/video/realm.vidcfg.ini";
    fs_mktree(config);
    write_whole_file(config, "file_size=" + std::to_string(PARTITION) + "\r\n");
    check(fs_configure_realm("/hdd0/video", {}) && fs_init_realms("") == 0, "start");
    control = fs_open_write(domain_number::primary, true);
}

// Cameras in turn, each with 25 pictures a second
void write_pictures(int64_t count, size_t size) {
    pic_struct header{};
    header.version = PIC_VERSION;
    header.vid_format = PIC_MODE_JPEG_411;
    header.size = int32_t(size);
    for (int64_t i = 0; i < count; ++i, ++pictures_written) {
        header.cam = int32_t(pictures_written % CAMERAS) + 1;
        pic_header_set_time(&header, START * INT64_C(1000) + pictures_written / CAMERAS * 40);
        check(fs_write_pic(control, header, {data.data(), size}) == WRITE_STORED, "fs_write_pic");
    }
    check(fs_flush_write(control) == 0, "fs_flush_write");
}

void write_bare(int64_t count) {
    static const std::vector<uint8_t> piece(1 << 20, 0x55);
    const int file = open((folder / "bare").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    auto synced = steady::now();
    for (int64_t left = count * int64_t(LARGE + sizeof(pic_struct)); left > 0;
         left -= int64_t(piece.size())) {
        check(write(file, piece.data(), piece.size()) == ssize_t(piece.size()), "bare write");
        if (steady::now() - synced > std::chrono::seconds(1)) {
            fdatasync(file);
            synced = steady::now();
        }
    }
    fdatasync(file);
    close(file);
}

void compare_writing(int64_t size) {
    const int64_t pictures = size / 30000;
    double ours = 1e9, theirs = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        theirs = std::min(theirs, seconds([&] { write_bare(pictures); }));
        ours = std::min(ours, seconds([&] { write_pictures(pictures, LARGE); }));
    }
    const double megabytes = double(size) / 1e6;
    printf("write    %.0f MB/s, the bare file %.0f MB/s: %.0f %%\n", megabytes / ours, megabytes / theirs,
           100 * theirs / ours);
}

void find_pictures(int64_t among) {
    const int64_t first = pictures_written;
    write_pictures(among, SMALL);
    constexpr int SEARCHES = 5000;
    std::vector<double> times;
    std::mt19937_64 random(1);
    read_control* reader = fs_open_read();
    for (int i = 0; i < SEARCHES; ++i) {
        const int64_t wanted = first + int64_t(random() % uint64_t(among));
        const int64_t clock = wanted / CAMERAS * 40;
        const int camera = int(wanted % CAMERAS) + 1;
        std::vector<uint8_t> picture;
        times.push_back(
            1000 * seconds([&] {
                check(fs_find_pic(reader, int32_t(START + clock / 1000), int(clock % 1000), camera) > 0 &&
                          fs_read_pic(reader, picture) == 0,
                      "fs_find_pic");
            }));
        const auto* header = reinterpret_cast<const pic_struct*>(picture.data());
        check(header->cam == camera && int64_t(header->ms % 1000) == clock % 1000,
              "finding the right picture");
    }
    fs_close_read(reader);
    std::sort(times.begin(), times.end());
    printf("find     among %lld pictures: %.3f ms, 99 %% within %.3f ms, all within %.3f ms\n",
           static_cast<long long>(among), times[SEARCHES / 2], times[SEARCHES * 99 / 100], times.back());
}

} // namespace

int main(int argc, char** argv) {
    const int64_t size = int64_t(argc > 1 ? atoi(argv[1]) : 2000) << 20;
    const int64_t among = argc > 2 ? atoll(argv[2]) : 10'000'000;
    folder = argc > 3 ? std::filesystem::path(argv[3]) / "bench_store" : folder;
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    start_store(ROUNDS * size * 5 / 4 + (among / INDEX_CAPACITY + 10) * PARTITION);
    compare_writing(size);
    find_pictures(among);
    fs_close_write(control);
    std::filesystem::remove_all(folder);
    fflush(stdout);
    _exit(0);
}
