#include "display/monitor.h"

#include "board/media/ffmpeg.h"
#include "board/screen.h"
#include "display/lettering.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/thread.h"
#include "sysvars/shared.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace {

constexpr uint32_t BLACK = 0xFF000000;
constexpr uint32_t ALARM_COLOUR = 0xFFFF0000;
constexpr int LETTERS = 18;      // lines of a letter's size, on a picture of
constexpr int USUAL_LINES = 720; // lines
constexpr int ALARM_EDGE = 4;

std::atomic<int32_t> aspect; // an aspect_conversion

// One line of text over a picture, drawn anew only when it changes
class caption {
  public:
    const letter_image& image(const std::string& wanted, int size) {
        if (std::exchange(text, wanted) != wanted) {
            letters = draw_letters(text, size);
            edge = edge_of(letters);
        }
        return letters;
    }
    const std::vector<uint8_t>& darkness() const { return edge; }

  private:
    std::string text;
    letter_image letters;
    std::vector<uint8_t> edge;
};

struct segment {
    // What others tell, with the lock held
    shown_picture newest;
    uint64_t pictures = 0;
    bool changed = false;

    // What the drawing thread makes of it
    shown_picture picture;
    pixel_area area; // on the monitor; empty when the layout hasn't so many
    vout_segment layout;
    picture_place place;
    frame_scaler scaler;
    std::vector<uint32_t> scaled; // as large as the place's target
    caption name;
    caption time;
};

uint32_t mixed(uint32_t below, uint32_t colour, uint32_t share) { // of 255
    uint32_t result = 0xFF000000;
    for (int shift = 0; shift < 24; shift += 8) {
        const uint32_t from = below >> shift & 0xFF, to = colour >> shift & 0xFF;
        result |= (from * (255 - share) + to * share + 127) / 255 << shift;
    }
    return result;
}

int pitch_of(int width) {
    return (width + 15) / 16 * 16;
}

class picture_wall {
  public:
    void start(const vout_config& config, const vout_size& size) {
        mode = config;
        width = size.width;
        height = size.height;
        canvas.assign(size_t(width) * size_t(height), BLACK);
        zqthread_create("Display", [this] { run(); });
    }

    void set_layout(const vout_layout* layout) {
        std::lock_guard guard(lock);
        wanted_layout = layout ? *layout : vout_layout();
        for (segment& shown : segments) {
            if (!layout && shown.newest) { // nobody who looks later takes it for what there is then
                shown.newest.reset();
                shown.changed = true;
            }
        }
        layout_changed = true;
        changed.notify_one();
    }

    void show(int number, shown_picture picture, const uint64_t* only_after) {
        std::lock_guard guard(lock);
        segment& shown = segments[size_t(number)];
        if (only_after && *only_after != shown.pictures) {
            return;
        }
        shown.pictures += only_after ? 0 : 1;
        shown.newest.swap(picture);
        shown.changed = true;
        changed.notify_one();
    }

    uint64_t pictures(int number) {
        std::lock_guard guard(lock);
        return segments[size_t(number)].pictures;
    }

    monitor_image copy() {
        std::lock_guard guard(drawing);
        return {width, height, canvas};
    }

    void draw_all() {
        std::lock_guard guard(lock);
        layout_changed = true;
        changed.notify_one();
    }

  private:
    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(
                guard, [this] { return layout_changed || std::ranges::any_of(segments, &segment::changed); });
            std::vector<int> drawn;
            for (int number = 0; number < MAX_SEGMENTS; ++number) {
                segment& shown = segments[size_t(number)];
                if (std::exchange(shown.changed, false)) {
                    shown.picture = shown.newest;
                    drawn.push_back(number);
                }
            }
            const bool lays_out = std::exchange(layout_changed, false);
            const vout_layout layout = lays_out ? wanted_layout : vout_layout();
            guard.unlock();
            draw(drawn, lays_out ? &layout : nullptr);
            guard.lock();
        }
    }

    void draw(const std::vector<int>& numbers, const vout_layout* layout) {
        std::lock_guard guard(drawing);
        if (layout) {
            lay_out(*layout);
            std::ranges::fill(canvas, BLACK);
            for (segment* shown : order) {
                scale(*shown);
                paint(*shown);
            }
            send({0, 0, width, height});
            return;
        }
        for (const int number : numbers) {
            segment& shown = segments[size_t(number)];
            if (shown.area.empty()) {
                continue;
            }
            scale(shown);
            paint(shown);
            // What lies above it was covered.
            for (auto above = std::next(std::ranges::find(order, &shown)); above != order.end(); ++above) {
                if (!common_area((*above)->area, shown.area).empty()) {
                    paint(**above);
                }
            }
            send(shown.area);
        }
    }

    void lay_out(const vout_layout& layout) {
        const pixel_area screen{0, 0, width, height};
        order.clear();
        for (size_t number = 0; number < MAX_SEGMENTS; ++number) {
            segment& shown = segments[number];
            shown.layout = number < layout.segments.size() ? layout.segments[number] : vout_segment();
            shown.area = common_area(screen, on_screen(shown.layout));
            if (!shown.area.empty()) {
                order.push_back(&shown);
            }
        }
        std::ranges::stable_sort(order, std::greater(),
                                 [](const segment* shown) { return shown->layout.plane; });
    }

    // Pixels come in pairs: an edge left of the middle moves out to the left, one right of it to the right.
    pixel_area on_screen(const vout_segment& laid) const {
        const auto edge = [this](int64_t x) {
            return int(
                std::clamp<int64_t>(x <= width / 2 ? x & ~1 : (x + 1) & ~1, INT32_MIN / 4, INT32_MAX / 4));
        };
        const int left = edge(int64_t(mode.start_pixel) + laid.top_left_x);
        const int right = edge(int64_t(mode.start_pixel) + laid.top_left_x + laid.width);
        const auto top = int(
            std::clamp<int64_t>(int64_t(mode.start_line) + laid.top_left_y, INT32_MIN / 4, INT32_MAX / 4));
        return {left, top, right - left, std::min(laid.height, INT32_MAX / 4)};
    }

    void scale(segment& shown) {
        shown.place = {};
        if (!shown.picture) {
            return;
        }
        const frame_view& frame = shown.picture->frame;
        const double monitor_pixel =
            mode.pixel_aspect_y > 0 ? double(mode.pixel_aspect_x) / mode.pixel_aspect_y : 1;
        const picture_place place =
            place_picture({frame.width, frame.height, shown.picture->pixel}, shown.area, monitor_pixel,
                          aspect_conversion(aspect.load()), {});
        if (place.target.empty()) {
            return;
        }
        shown.scaled.resize(size_t(pitch_of(place.target.width)) * size_t(place.target.height));
        const frame_scaler::window window{place.source.x, place.source.y, place.source.width,
                                          place.source.height};
        if (shown.scaler.show(frame, window, shown.scaled.data(), place.target.width, place.target.height)) {
            shown.place = place;
        }
    }

    void paint(segment& shown) {
        const pixel_area& target = shown.place.target;
        for (int y = shown.area.y; y < shown.area.bottom(); ++y) {
            uint32_t* line = &canvas[size_t(y) * size_t(width)];
            if (y < target.y || y >= target.bottom()) {
                std::fill(line + shown.area.x, line + shown.area.right(), BLACK);
                continue;
            }
            const uint32_t* from = &shown.scaled[size_t(y - target.y) * size_t(pitch_of(target.width))];
            std::fill(line + shown.area.x, line + target.x, BLACK);
            std::copy(from, from + target.width, line + target.x);
            std::fill(line + target.right(), line + shown.area.right(), BLACK);
        }
        if (shown.picture && shown.picture->header.session_time != 0) {
            write_caption(shown);
        }
        if (shown.picture && shown.picture->in_alarm) {
            frame_area(shown.area, ALARM_COLOUR, ALARM_EDGE);
        }
    }

    // The name begins where the layout wants it, or further left to have room; the time stands below.
    void write_caption(segment& shown) {
        const pic_struct& header = shown.picture->header;
        const int size = std::max(9, LETTERS * height / USUAL_LINES);
        const letter_image& name =
            shown.name.image({header.title, strnlen(header.title, sizeof header.title)}, size);
        const letter_image& time = shown.time.image(
            utc_time_text(int64_t(header.session_time) + header.utc_offset * 60, "%d/%m/%Y %H:%M:%S"), size);
        const int widest = std::max(name.width, time.width);
        const int left = shown.area.x +
                         std::max(0, std::min(shown.layout.title_x, shown.area.width - widest - ALARM_EDGE));
        const int top = shown.area.y + std::clamp(shown.layout.title_y, 0, shown.area.height) + ALARM_EDGE;
        write(shown.area, left, top, name, shown.name.darkness());
        write(shown.area, left, top + name.height, time, shown.time.darkness());
    }

    void write(const pixel_area& within, int left, int top, const letter_image& text,
               const std::vector<uint8_t>& edge) {
        const pixel_area area = common_area(within, {left, top, text.width, text.height});
        for (int y = area.y; y < area.bottom(); ++y) {
            const size_t from = size_t(y - top) * size_t(text.width) + size_t(area.x - left);
            uint32_t* line = &canvas[size_t(y) * size_t(width) + size_t(area.x)];
            for (size_t x = 0; x < size_t(area.width); ++x) {
                if (edge[from + x] > 0) {
                    line[x] = mixed(mixed(line[x], BLACK, edge[from + x]), 0xFFFFFFFF, text.ink[from + x]);
                }
            }
        }
    }

    void frame_area(const pixel_area& area, uint32_t colour, int edge) {
        for (int y = area.y; y < area.bottom(); ++y) {
            uint32_t* line = &canvas[size_t(y) * size_t(width)];
            if (y < area.y + edge || y >= area.bottom() - edge) {
                std::fill(line + area.x, line + area.right(), colour);
            } else {
                std::fill(line + area.x, line + std::min(area.x + edge, area.right()), colour);
                std::fill(line + std::max(area.right() - edge, area.x), line + area.right(), colour);
            }
        }
    }

    void send(const pixel_area& area) {
        screen_show({area.x, area.y, area.width, area.height},
                    &canvas[size_t(area.y) * size_t(width) + size_t(area.x)], width);
    }

    std::mutex lock;
    std::condition_variable changed;
    std::array<segment, MAX_SEGMENTS> segments;
    vout_layout wanted_layout;
    bool layout_changed = false;

    std::mutex drawing; // what follows
    vout_config mode;
    int width = 0;
    int height = 0;
    std::vector<uint32_t> canvas;
    std::vector<segment*> order; // the lowest first
};

picture_wall& wall = *new picture_wall;

} // namespace

void monitor_init() {
    create_sysvars<SV_VIDOUT>({
        {"disp_aspect_conv", aspect, ASPECT_FIT, sv_within(ASPECT_STRETCH, ASPECT_CROP),
         [] { wall.draw_all(); }},
    });
}

bool monitor_start(screen_events events, std::string& problem) {
    const vout_config mode = voutconfig_get_config(0);
    const vout_size size = video_mode_size(mode.mode);
    const std::string site = safe_get_site_id();
    if (!screen_start(site.empty() ? config.product_name : site, size.width, size.height, std::move(events),
                      problem)) {
        return false;
    }
    wall.start(mode, size);
    return true;
}

void monitor_set_layout(const vout_layout* layout) {
    wall.set_layout(layout);
}

void monitor_show(int segment, shown_picture picture) {
    wall.show(segment, std::move(picture), nullptr);
}

uint64_t monitor_pictures(int segment) {
    return wall.pictures(segment);
}

void monitor_show_instead(int segment, shown_picture picture, uint64_t pictures) {
    wall.show(segment, std::move(picture), &pictures);
}

monitor_image monitor_copy() {
    return wall.copy();
}
