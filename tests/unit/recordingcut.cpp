// Kills and power cuts while 32 cameras record: after the next start recording goes on within seconds, and
// all but the last second is found, whole.

#include "../files.h"
#include "../patience.h"
#include "board/disk.h"
#include "board/options.h"
#include "board/process.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "hub/hooks.h"
#include "os/timerfn.h"
#include "recorded.h"
#include "store/realmsetup.h"
#include "store/rebuild.h"
#include "store/storestart.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

namespace host = std::filesystem;

constexpr int CAMERAS = 32;
constexpr int PICTURE_MS = 40;

int64_t now_ms() {
    return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

[[noreturn]] void fail(const char* text) {
    fprintf(stderr, "%s\n", text);
    _exit(3);
}

void start_unit(const host::path& folder, int64_t clock) {
    options.data = folder;
    options.disks[0] = {folder / "disk0.img", 64 << 20};
    std::string problem;
    if (!init_file_systems(problem) || !disk_monitor_wait(60000) || check_drive_mounted("hdd0") != 0) {
        fail("the unit doesn't start");
    }
    timerfn_set_clock(clock);
    constexpr const char* config = "/hdd0/video/realm.vidcfg.ini";
    fs_mktree(config);
    write_whole_file(config, "file_size=1048576\r\n");
    if (!fs_configure_realm("/hdd0/video", {}) || fs_init_realms("") != 0) {
        fail("the store doesn't start");
    }
}

// Tells on a pipe what must be found from now on. Readers see what the disk has been given; it is durable
// when something later is seen.
class promises {
  public:
    promises(int pipe, int64_t first) : notes(pipe), seen(first - PICTURE_MS), promised(seen) {}

    void look(int64_t newest) {
        const int64_t before = seen;
        while (seen < newest && find_picture(CAMERAS, seen + PICTURE_MS)) {
            seen += PICTURE_MS;
        }
        while (seen != before && promised < before) {
            promised += PICTURE_MS;
            if (write(notes, &promised, sizeof promised) != sizeof promised) {
                fail("nobody listens");
            }
            any = true;
        }
    }

    std::atomic<bool> any = false;

  private:
    const int notes;
    int64_t seen;
    int64_t promised;
};

// After a while it is killed, or the power goes at a certain write.
[[noreturn]] void record_until_death(const host::path& folder, int notes, int cut_at, int life_ms) {
    int64_t clock = now_ms() / PICTURE_MS * PICTURE_MS;
    start_unit(folder, clock);
    if (timerfn_clock() < clock) {
        fail("the clock went back");
    }
    write_control* control = fs_open_write(domain_number::primary, true);
    clock = now_ms() / PICTURE_MS * PICTURE_MS;
    promises told(notes, clock);
    std::thread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(life_ms));
        becomes_true([&] { return told.any.load(); });
        cut_at ? disks_cut_power_after(cut_at) : void(raise(SIGKILL));
    }).detach();
    for (;; clock += PICTURE_MS) {
        for (int camera = 1; camera <= CAMERAS; ++camera) {
            if (write_picture(control, camera, clock) != WRITE_STORED) {
                pause(); // the power is going
            }
        }
        told.look(clock);
        std::this_thread::sleep_for(std::chrono::milliseconds(clock + PICTURE_MS - now_ms()));
    }
}

[[noreturn]] void check_recordings(const host::path& folder, const std::vector<int64_t>& times) {
    start_unit(folder, 0); // a clock that has lost its time goes on where the recordings end
    if (timerfn_clock() < times.back() / 1000 * 1000) {
        fail("the clock stays behind");
    }
    while (rebuild_next_partition()) {
    }
    int missing = 0;
    for (const int64_t clock : times) {
        for (int camera = 1; camera <= CAMERAS; ++camera) {
            if (!find_picture(camera, clock)) {
                ++missing;
                fprintf(stderr, "camera %d has no picture at %lld, %lld ms before the end\n", camera,
                        (long long)clock, (long long)(times.back() - clock));
            }
        }
    }
    stop_hooks_run();
    _exit(missing ? 5 : 0);
}

int end_of(pid_t process) {
    int status = 0;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

pid_t start(const std::function<void()>& child) {
    const pid_t process = fork();
    if (process == 0) {
        child();
    }
    return process;
}

// The times that must be found
std::vector<int64_t> live_and_die(const host::path& folder, int cut_at) {
    int pipes[2];
    EXPECT_EQ(pipe(pipes), 0);
    const int life = 700 + rand() % 1000;
    const pid_t process = start([&] { record_until_death(folder, pipes[1], cut_at, life); });
    close(pipes[1]);
    std::vector<int64_t> times;
    for (int64_t clock; read(pipes[0], &clock, sizeof clock) == sizeof clock;) {
        times.push_back(clock);
    }
    close(pipes[0]);
    EXPECT_EQ(end_of(process), cut_at ? int(END_POWER_CUT) : 128 + SIGKILL);
    EXPECT_FALSE(times.empty());
    return times;
}

void survive(const char* name, bool cut_power) {
    const char* wanted = getenv("POWER_CUT_ROUNDS");
    const int rounds = wanted ? atoi(wanted) : 20;
    const host::path folder = host::temp_directory_path() / (std::string(name) + std::to_string(getpid()));
    host::create_directories(folder);
    std::vector<int64_t> before;
    for (int round = 0; round < rounds && !testing::Test::HasFailure(); ++round) {
        std::vector<int64_t> times = live_and_die(folder, cut_power ? round + 1 : 0);
        std::vector<int64_t> expected = before;
        expected.insert(expected.end(), times.begin(), times.end());
        EXPECT_EQ(end_of(start([&] { check_recordings(folder, expected); })), 0) << "round " << round;
        EXPECT_EQ(volume_faults(folder), "") << "round " << round;
        before = times;
    }
    host::remove_all(folder);
}

TEST(recordings, survive_kills) {
    survive("recording_kills.", false);
}

TEST(recordings, survive_power_cuts) {
    survive("recording_power_cuts.", true);
}

} // namespace
