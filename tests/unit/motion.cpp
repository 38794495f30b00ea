#include "alarms/activitygrid.h"
#include "alarms/motionzones.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

constexpr os_clock::time_point START{1000s};

motion_image grey(int value) {
    motion_image image;
    for (auto& row : image) {
        row.fill(uint8_t(value));
    }
    return image;
}

// The first pixels of the zone, row by row, differ.
motion_image changed(motion_image image, const motion_zone& zone, int pixels, int difference) {
    const int width = zone.right - zone.left + 1;
    for (int i = 0; i < pixels; ++i) {
        uint8_t& pixel = image[size_t(zone.top + i / width)][size_t(zone.left + i % width)];
        pixel = uint8_t(pixel + difference);
    }
    return image;
}

motion_zone corner(int mode) { // 315 pixels
    return {.right = 20, .bottom = 14, .mode = mode, .sensitivity = 20, .size = 20};
}

TEST(MotionZones, trigger_when_enough_pixels_differ_by_enough) {
    const struct {
        int pixels, difference;
        bool triggers;
    } cases[] = {{64, 52, true}, {63, 52, false}, {64, 51, false}, {64, -51, true}, {64, -50, false}};
    for (const auto& one : cases) {
        motion_zones zones;
        zones.set({corner(MOTION_QUICK)});
        EXPECT_TRUE(zones.look(grey(52), START).empty());
        const motion_image next = changed(grey(52), corner(MOTION_QUICK), one.pixels, one.difference);
        EXPECT_EQ(zones.look(next, START + 166ms).has(1), one.triggers)
            << one.pixels << " by " << one.difference;
    }
}

TEST(MotionZones, hold_for_two_seconds_unless_their_settings_change) {
    motion_zones zones;
    motion_zone_list settings = {corner(MOTION_QUICK), corner(MOTION_QUICK)};
    zones.set(settings);
    zones.look(grey(0), START);
    EXPECT_EQ(zones.look(grey(200), START + 100ms), mask64::first(2));
    zones.set(settings);
    EXPECT_EQ(zones.look(grey(200), START + 2099ms), mask64::first(2));
    settings[0].size = 21;
    zones.set(settings);
    EXPECT_EQ(zones.look(grey(0), START + 2099ms), mask64::only(2));
    EXPECT_EQ(zones.look(grey(0), START + 4099ms), mask64());
}

// The picture becomes lighter, or lighter once, and each mode has its own idea of what that means.
TEST(MotionZones, compare_with_the_reference_of_their_mode) {
    const struct {
        const char* what;
        motion_mode mode;
        std::vector<int> greys; // one a second
        int first;              // picture that triggers; -1: none
    } cases[] = {
        {"slow change, each second", MOTION_QUICK, {0, 40, 80, 120, 160}, -1},
        {"slow change that adds up", MOTION_SLOW, {0, 40, 80, 120}, 2},
        {"a change that stays", MOTION_LASTING, {0, 0, 100, 100, 100, 100, 100}, 5},
        {"a change that goes", MOTION_LASTING, {0, 0, 100, 100, 0, 100, 100, 0}, -1},
        {"a reference that follows", MOTION_STATIC, {0, 50, 60, 70, 140}, 4},
        {"off", MOTION_OFF, {0, 255}, -1},
    };
    for (const auto& one : cases) {
        motion_zones zones;
        motion_zone zone = corner(one.mode);
        zone.duration = 3;
        zones.set({zone});
        int first = -1;
        for (int i = 0; i < int(one.greys.size()) && first < 0; ++i) {
            first = zones.look(grey(one.greys[size_t(i)]), START + i * 1s).empty() ? -1 : i;
        }
        EXPECT_EQ(first, one.first) << one.what;
    }
}

class Grid : public testing::Test {
  protected:
    void SetUp() override {
        all.fill(0xFFFF);
        grid.set(2, all);
    }

    void settle() { // thresholds fall to their floor
        for (int i = 0; i < 200; ++i) {
            grid.look(grey(100));
        }
    }

    // Something light in the cell of row 3 and column 15
    static motion_image with_object() {
        const motion_zone cell = {.left = 5 + 15 * 5, .top = 3 * 4, .right = 84, .bottom = 15};
        return changed(grey(100), cell, 20, 60);
    }

    grid_mask all;
    activity_grid grid;
};

TEST_F(Grid, tells_the_cell_in_which_something_moves) {
    settle();
    const activity active = grid.look(with_object());
    grid_mask expected = {};
    expected[3] = 1;
    EXPECT_TRUE(active.seen);
    EXPECT_EQ(active.fired, expected);
}

TEST_F(Grid, ignores_an_even_change_of_light_and_cells_that_do_not_count) {
    settle();
    EXPECT_FALSE(grid.look(grey(130)).seen);
    all[3] = 0xFFFE;
    grid.set(2, all);
    settle();
    EXPECT_FALSE(grid.look(with_object()).seen);
}

TEST_F(Grid, begins_anew_after_a_change) {
    settle();
    grid.set(1, all);
    EXPECT_FALSE(grid.look(with_object()).seen);
}

TEST_F(Grid, learns_where_it_is_always_restless) {
    settle();
    int fired = 0;
    for (int i = 0; i < 100; ++i) {
        fired += grid.look(i % 2 ? grey(100) : with_object()).seen;
    }
    EXPECT_GT(fired, 0);
    EXPECT_LT(fired, 10);
}

} // namespace
