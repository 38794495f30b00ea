// Motion detection: how much of a core 32 cameras take, each with six noisy full-size pictures a second, 16
// zones and the grid of activity.

#include "alarms/activitygrid.h"
#include "alarms/motionzones.h"
#include "board/media/ffmpeg.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <random>

namespace {

constexpr int ROUNDS = 5;
constexpr int CAMERAS = 32;
constexpr int RATE = 6;

struct watched {
    frame_scaler scaler;
    motion_zones zones;
    activity_grid grid;
};

motion_zone_list quarters() {
    motion_zone_list zones;
    for (int zone = 0; zone < MOTION_ZONES; ++zone) {
        const int left = zone % 4 * 22, top = zone / 4 * 16;
        zones[size_t(zone)] = {left, top, left + 20, top + 14, MOTION_QUICK, 20, 20, 0};
    }
    return zones;
}

double seconds_of_one(std::vector<watched>& cameras, const frame_view& frame) {
    const auto start = std::chrono::steady_clock::now();
    std::vector<uint8_t> scaled(frame_view{nullptr, MOTION_WIDTH, MOTION_HEIGHT}.size());
    const frame_view small{scaled.data(), MOTION_WIDTH, MOTION_HEIGHT};
    motion_image image;
    for (int picture = 0; picture < RATE; ++picture) {
        for (watched& camera : cameras) {
            camera.scaler.scale(frame, small);
            for (int line = 0; line < MOTION_HEIGHT; ++line) {
                std::copy_n(small.data + line * small.pitch(), MOTION_WIDTH, image[size_t(line)].begin());
            }
            camera.grid.look(image);
            camera.zones.look(image, os_clock::now());
        }
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

int main() {
    std::vector<uint8_t> noise(frame_view{nullptr, 704, 576}.size());
    std::minstd_rand random(1);
    std::ranges::generate(noise, [&] { return uint8_t(random()); });
    std::vector<watched> cameras(CAMERAS);
    grid_mask everywhere;
    everywhere.fill(0xFFFF);
    for (watched& camera : cameras) {
        camera.zones.set(quarters());
        camera.grid.set(2, everywhere);
    }
    double best = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        best = std::min(best, seconds_of_one(cameras, {noise.data(), 704, 576}));
    }
    printf("motion detection of %d cameras: %.3f of a core\n", CAMERAS, best);
}
