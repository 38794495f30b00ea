#include "display/osdgraphics.h"

#include "base/number.h"
#include "base/text.h"
#include "display/monitor.h"
#include "display/osd.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace {

constexpr int FIRST_TEMPORARY = 1000; // of the identifiers that remove(SEGMENT) takes away
constexpr int LEAST_ZOOM = 100;
constexpr int MOST_NUMBERS = 7;

constexpr int CHIP_OUTLINE = 0; // its number: a chip that draws outlines takes only small ones

struct box {
    int id;
    monitor_box drawn;
    std::optional<osd_box> on_chip; // where a chip has drawn its outline
};

std::mutex lock;
std::array<std::vector<box>, MAX_SEGMENTS> boxes_of; // segments

int thousandth(int value) {
    return std::clamp(value, 0, 1000);
}

void draw_boxes(int segment) {
    std::vector<monitor_box> drawn;
    std::ranges::transform(boxes_of[size_t(segment)], std::back_inserter(drawn), &box::drawn);
    monitor_set_boxes(segment, std::move(drawn));
}

void take_off_chip(box& shown) {
    if (shown.on_chip) {
        osd_set_box(*shown.on_chip);
        osd_clear_box(true, CHIP_OUTLINE);
        shown.on_chip.reset();
    }
}

osd_colour video_colour(uint32_t rgb) {
    const int r = int(rgb >> 16 & 0xFF), g = int(rgb >> 8 & 0xFF), b = int(rgb & 0xFF);
    return {uint8_t(std::min(((66 * r + 129 * g + 25 * b) >> 8) + 16, 235)),
            uint8_t(std::clamp(((112 * b - 39 * r - 74 * g) >> 8) + 128, 16, 240)),
            uint8_t(std::clamp(((112 * r - 94 * g - 18 * b) >> 8) + 128, 16, 240))};
}

// Where the chip has the segment, in its own picture
osd_box chip_box(const pixel_area& segment, const monitor_box& box) {
    const vout_size screen = monitor_size();
    const auto x = [&](int at) {
        return segment.x * BOX_COLUMNS / screen.width +
               std::clamp(at, 0, BOX_COLUMNS) * segment.width / screen.width;
    };
    const auto y = [&](int at) {
        return segment.y * BOX_LINES / screen.height +
               std::clamp(at, 0, BOX_LINES) * segment.height / screen.height;
    };
    return {x(std::min(box.x1, box.x2)), y(std::min(box.y1, box.y2)), x(std::max(box.x1, box.x2)),
            y(std::max(box.y1, box.y2))};
}

void put_on_chip(box& shown, int segment) {
    const pixel_area area = monitor_segment_area(segment);
    if (area.empty()) {
        return;
    }
    const osd_box outline = chip_box(area, shown.drawn);
    if (osd_draw_box(true, CHIP_OUTLINE, video_colour(shown.drawn.colour), outline) == 0) {
        shown.on_chip = outline;
    }
}

using numbers = std::span<const int>;

box& put(numbers n) {
    std::vector<box>& boxes = boxes_of[size_t(n[1])];
    auto found = std::ranges::find(boxes, n[0], &box::id);
    if (found == boxes.end()) {
        found = boxes.insert(boxes.end(), {.id = n[0]});
    }
    take_off_chip(*found);
    found->drawn = {uint32_t(n[2]) & 0xFFFFFF, n[3], n[4], n[5], n[6]};
    draw_boxes(n[1]);
    return *found;
}

void put_box(numbers n) {
    put(n);
}

void put_box2(numbers n) {
    put_on_chip(put(n), n[1]);
}

template <class Condition> void remove_if(int segment, Condition is_removed) {
    std::erase_if(boxes_of[size_t(segment)], [&](box& each) {
        const bool removed = is_removed(each);
        if (removed) {
            take_off_chip(each);
        }
        return removed;
    });
    draw_boxes(segment);
}

void remove_box(numbers n) {
    remove_if(n[1], [n](const box& each) { return each.id == n[0]; });
}

void remove_temporary(numbers n) {
    remove_if(n[0], [](const box& each) { return each.id >= FIRST_TEMPORARY; });
}

void clear(numbers n) {
    remove_if(n[0], [](const box&) { return true; });
}

void set_zoom(numbers n) {
    monitor_set_zoom(n[0],
                     {thousandth(10 * std::clamp(n[2], 0, 100)), thousandth(10 * std::clamp(n[3], 0, 100)),
                      std::clamp(10 * std::clamp(n[1], 0, 100), LEAST_ZOOM, 1000)});
}

// By so much of what is shown now; 50 is its middle.
void move_zoom(numbers n) {
    const zoom_window before = monitor_get_zoom(n[0]);
    zoom_window zoom = before;
    const int dx = std::clamp(n[1], -1000, 1000), dy = std::clamp(n[2], -1000, 1000);
    zoom.centre_x = thousandth(before.centre_x + before.factor * 10 * (dx - 50) / 1000);
    zoom.centre_y = thousandth(before.centre_y + before.factor * 10 * (dy - 50) / 1000);
    log_printf(
        LOG_DEBUG,
        "OSDGRAPHICS: osdgraphics_setzoom_centre_relative, seg %d, zoom_factor_pc %d, %d,%d + %d,%d => "
        "%d,%d\n",
        n[0], before.factor, before.centre_x, before.centre_y, dx, dy, zoom.centre_x, zoom.centre_y);
    monitor_set_zoom(n[0], zoom);
}

void set_privacy(numbers n) { // the corners belong to it
    const int64_t width = int64_t(n[3]) - n[1], height = int64_t(n[4]) - n[2];
    const vout_size screen = monitor_size();
    pixel_area zone;
    if (width > 0 && height > 0) {
        zone = common_area({0, 0, screen.width, screen.height},
                           {std::clamp(n[1], -screen.width, screen.width) & ~1,
                            std::clamp(n[2], -screen.height, screen.height) & ~1,
                            int(std::min<int64_t>(width + 2, 2 * screen.width)) & ~1,
                            int(std::min<int64_t>(height + 2, 2 * screen.height)) & ~1});
    }
    log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: display_set_privacy_zone segment %d, %d,%d %d,%d\n", n[0], n[1],
               n[2], n[3], n[4]);
    monitor_set_privacy_zone(n[0], zone);
}

// What a dome is told, for the digital zoom: its speeds and steps have nothing to move here.
void telemctrl(numbers n) {
    static constexpr const char* SPEEDS[] = {"zoom_increment", "pan_increment", "tilt_increment",
                                             "pan_speed",      "tilt_speed",    "zoom_speed"};
    enum { GO_TO_PRESET = std::size(SPEEDS), ZOOM_X, ZOOM_Y };
    const int segment = n[0], code = n[1], value = 2 * std::clamp(n[2], -1000000, 1000000);
    zoom_window zoom = monitor_get_zoom(segment);
    switch (code) {
    case GO_TO_PRESET:
        zoom = {};
        log_printf(LOG_DEBUG, "OSDGRAPHICS: osdgraphics_telemctrl, goto_preset[%d] %d\n", segment, value);
        break;
    case ZOOM_X:
        zoom.centre_x = thousandth(value);
        log_printf(LOG_DEBUG, "OSDGRAPHICS: osdgraphics_telemctrl, set zoom x [%d] %d\n", segment, value);
        break;
    case ZOOM_Y:
        zoom.centre_y = thousandth(value);
        log_printf(LOG_DEBUG, "OSDGRAPHICS: osdgraphics_telemctrl, set zoom y [%d] %d\n", segment, value);
        break;
    default:
        if (code >= 0 && code < GO_TO_PRESET) {
            log_printf(LOG_DEBUG, "OSDGRAPHICS: osdgraphics_telemctrl, %s[%d] = %d\n", SPEEDS[code], segment,
                       value);
        } else {
            log_printf(LOG_DEBUG, "OSDGRAPHICS: osdgraphics_telemctrl, unknown code %d, seg %d, param %d\n",
                       code, segment, n[2]);
        }
        return;
    }
    monitor_set_zoom(segment, zoom);
}

constexpr struct {
    std::string_view name;
    size_t count;
    size_t segment; // which of the numbers names it
    void (*run)(numbers);
} commands[] = {
    {"box", 7, 1, put_box},
    {"remove", 2, 1, remove_box},
    {"remove", 1, 0, remove_temporary},
    {"clear", 1, 0, clear},
    {"telemctrl", 3, 0, telemctrl},
    {"box2", 7, 1, put_box2},
    {"remove2", 2, 1, remove_box},
    {"remove2", 1, 0, remove_temporary},
    {"setzoom", 4, 0, set_zoom},
    {"setzoom_relative", 3, 0, move_zoom},
    {"privacy", 5, 0, set_privacy},
};

void run(std::string_view text) {
    const size_t open = text.find('('), close = text.find(')');
    if (open == text.npos || close == text.npos || close < open) {
        return;
    }
    int values[MOST_NUMBERS];
    size_t count = 0;
    for (const std::string_view word : str_split(text.substr(open + 1, close - open - 1), ",")) {
        const std::optional<int> number = whole_number(str_trimmed(word));
        if (!number || count == MOST_NUMBERS) {
            return;
        }
        values[count++] = *number;
    }
    const auto found = std::ranges::find_if(commands, [&](const auto& command) {
        return command.name == str_trimmed(text.substr(0, open)) && command.count == count;
    });
    if (found != std::end(commands) && values[found->segment] >= 0 && values[found->segment] < MAX_SEGMENTS) {
        found->run({values, count});
    }
}

} // namespace

void osdgraphics_command(std::string_view text) {
    std::lock_guard guard(lock);
    for (const std::string_view command : str_split(text, ";")) {
        run(command);
    }
}
