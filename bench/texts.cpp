// How long a text is looked for among many, one partition after the other. The files are in the host's cache;
// the ratio tells how much of the time a bare search of the same texts in memory takes.
//
// usage: bench_texts [partitions] [lines in each] [folder]

#include "board/options.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "store/pendingtext.h"
#include "store/reading.h"
#include "store/realmsetup.h"
#include "store/storestart.h"
#include "store/textblock.h"
#include "store/writing.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;

constexpr int ROUNDS = 5;
constexpr int32_t START = 1'700'000'000; // seconds
constexpr const char* WANTED = "REFUND*17.40";

std::filesystem::path folder = std::filesystem::temp_directory_path() / "bench_texts";
text_block block; // of the next partition
std::atomic<bool> is_stored = false;

double milliseconds(const std::function<void()>& work) {
    double best = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        const auto start = steady::now();
        work();
        best = std::min(best, std::chrono::duration<double, std::milli>(steady::now() - start).count());
    }
    return best;
}

void check(bool succeeded, const char* what) {
    if (!succeeded) {
        printf("%s failed: %s\n", what, sys::error_text(sys::error()));
        _exit(1);
    }
}

write_control* start_store(int partitions) {
    options.data = folder;
    options.disks[0] = {folder / "disk0.img", int64_t(partitions + 100) << 20};
    std::string problem;
    check(init_file_systems(problem) && disk_monitor_wait(60000), problem.c_str());
    constexpr const char* config = "/hdd0/video/realm.vidcfg.ini";
    fs_mktree(config);
    write_whole_file(config, "file_size=1048576\r\n");
    check(fs_configure_realm("/hdd0/video", {}) && fs_init_realms("") == 0, "start");
    store_text_hook_set({[](domain_number) { return is_stored ? 0 : block.size(); },
                         [](domain_number) { return block.bytes(); },
                         [](domain_number, bool stored) { is_stored = stored; }});
    return fs_open_write(domain_number::primary, true);
}

std::string store_texts(write_control* control, int partitions, int lines) {
    std::string all;
    for (int partition = 0; partition < partitions; ++partition) {
        block = {};
        const int32_t time = START + partition * 100;
        for (int line = 0; line < lines; ++line) {
            const bool is_wanted = partition == partitions - 1 && line == lines - 1;
            const std::string text =
                is_wanted ? "REFUND 17.40\n" : "ARTICLE " + std::to_string(line) + " COFFEE 2.40 CASH 5.00\n";
            block.add({.time = time, .channel = uint16_t(line % 4)}, text);
            all += text;
        }
        is_stored = false;
        const layout_header layout = {LAYOUT_VERSION, 1, time, 0, 0};
        check(fs_write_layout(control, layout, {}) == WRITE_STORED && fs_write_text(control) == WRITE_STORED,
              "writing");
        while (!is_stored) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    }
    return all;
}

int search(std::vector<char>& buffer) {
    int matches = 0;
    read_control* reader = fs_open_read();
    fs_find_pic(reader, START, -1, 0);
    const text_search wanted = {.pattern = WANTED};
    found_text found;
    for (int size; (size = fs_read_textblock(reader, buffer.data(), {}, buffer.size(), 0, 0)) >= 0;) {
        for (int record = 0;
             text_searchblock({buffer.data(), size_t(size)}, wanted, record, found) == TEXT_FOUND; ++record) {
            ++matches;
        }
    }
    fs_close_read(reader);
    return matches;
}

} // namespace

int main(int argc, char** argv) {
    const int partitions = argc > 1 ? atoi(argv[1]) : 1000;
    const int lines = argc > 2 ? atoi(argv[2]) : 500;
    folder = argc > 3 ? std::filesystem::path(argv[3]) / "bench_texts" : folder;
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    write_control* control = start_store(partitions);
    const std::string all = store_texts(control, partitions, lines);
    std::vector<char> buffer(2 << 20);
    const double ours = milliseconds([&] { check(search(buffer) == 1, "finding the text"); });
    const double bare = milliseconds([&] { check(all.find("REFUND") != all.npos, "finding it in memory"); });
    printf("find     a text among %d lines in %d partitions: %.1f ms, in memory %.1f ms: %.0f %%\n",
           partitions * lines, partitions, ours, bare, 100 * bare / ours);
    fs_close_write(control);
    std::filesystem::remove_all(folder);
    fflush(stdout);
    _exit(0);
}
