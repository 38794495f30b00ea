#include "display/monitor.h"

#include "board/media/ffmpeg.h"
#include "board/screen.h"
#include "display/lens.h"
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

constexpr uint32_t BLACK = 0xFF000000, WHITE = 0xFFFFFFFF;
constexpr uint32_t ALARM_COLOUR = 0xFFFF0000;
constexpr int LETTERS = 18;                      // lines of a letter's size, on a picture of
constexpr int USUAL_LINES = 720;                 // lines
constexpr int LETTERS_HIGH = 15, LEAST_SIZE = 9; // so many at least have room in the height of a small place
constexpr int ALARM_EDGE = 4, BOX_EDGE = 2;

constexpr uint32_t PRIVACY_ZONES = 4; // in the first word of "web_features"
enum privacy_kind : int { PRIVACY_MOSAIC = 2, PRIVACY_FIRST_COLOUR = 3 }; // else black

std::atomic<int32_t> aspect; // an aspect_conversion
std::atomic<int32_t> privacy, deinterlace;
sv_array<int32_t, 16> web_features;

// One line of text over a picture, drawn anew only when it changes
class caption {
  public:
    const letter_image& image(const std::string& wanted, int wanted_size) {
        if (text != wanted || size != wanted_size) {
            text = wanted;
            size = wanted_size;
            letters = draw_letters(text, size);
        }
        return letters;
    }

  private:
    std::string text;
    int size = 0;
    letter_image letters;
};

struct wall_segment {
    // What others tell, with the lock held
    shown_picture newest;
    uint64_t pictures = 0;
    bool changed = false;
    int camera = 0; // the last one
    zoom_window zoom;
    std::vector<monitor_box> boxes;
    pixel_area zone;

    // What the drawing thread makes of it
    shown_picture picture;
    zoom_window shown_zoom;
    std::vector<monitor_box> shown_boxes;
    pixel_area shown_zone;
    pixel_area area; // on the monitor; empty when the layout hasn't so many
    vout_segment layout;
    picture_place place;
    lens_straightener straight;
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
        for (size_t number = wanted_layout.segments.size(); number < MAX_SEGMENTS; ++number) {
            wall_segment& hidden = segments[number];
            if (hidden.newest) { // nobody who looks later takes it for what there is then
                hidden.newest.reset();
                hidden.changed = true;
            }
        }
        layout_changed = true;
        changed.notify_one();
    }

    void show(int number, shown_picture picture, const uint64_t* only_after) {
        std::lock_guard guard(lock);
        wall_segment& shown = segments[size_t(number)];
        if (only_after && *only_after != shown.pictures) {
            return;
        }
        shown.pictures += only_after ? 0 : 1;
        if (picture && picture->header.cam != 0) {
            const int before = std::exchange(shown.camera, picture->header.cam);
            shown.zoom = before == 0 || before == shown.camera ? shown.zoom : zoom_window();
        }
        shown.newest.swap(picture);
        shown.changed = true;
        changed.notify_one();
    }

    // What belongs to a segment beside its picture
    template <class T> void set(int number, T wall_segment::*what, T value) {
        std::lock_guard guard(lock);
        wall_segment& shown = segments[size_t(number)];
        shown.*what = std::move(value);
        shown.changed = true;
        changed.notify_one();
    }
    zoom_window zoom(int number) {
        std::lock_guard guard(lock);
        return segments[size_t(number)].zoom;
    }

    void set_overlay(std::shared_ptr<const std::vector<uint32_t>> wanted) {
        std::lock_guard guard(lock);
        newest_overlay.swap(wanted);
        layout_changed = true;
        changed.notify_one();
    }

    vout_size size() const { return {width, height}; }
    pixel_area area_of(int number) { // also before it is drawn
        std::lock_guard guard(lock);
        const auto& laid = wanted_layout.segments;
        return size_t(number) < laid.size() ? vout_segment_area(mode, laid[size_t(number)]) : pixel_area();
    }

    int pictures_held() {
        std::scoped_lock guard(drawing, lock);
        return int(std::ranges::count_if(segments,
                                         [](const wall_segment& each) { return each.picture != nullptr; }));
    }
    bool is_complete() {
        std::scoped_lock guard(drawing, lock);
        return !order.empty() &&
               std::ranges::all_of(order, [](const wall_segment* each) { return each->picture != nullptr; });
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
            changed.wait(guard, [this] {
                return layout_changed || std::ranges::any_of(segments, &wall_segment::changed);
            });
            std::vector<int> drawn;
            for (int number = 0; number < MAX_SEGMENTS; ++number) {
                wall_segment& shown = segments[size_t(number)];
                if (std::exchange(shown.changed, false)) {
                    shown.picture = shown.newest;
                    shown.shown_zoom = shown.zoom;
                    shown.shown_boxes = shown.boxes;
                    shown.shown_zone = shown.zone;
                    drawn.push_back(number);
                }
            }
            const bool lays_out = std::exchange(layout_changed, false);
            const vout_layout layout = lays_out ? wanted_layout : vout_layout();
            overlay = newest_overlay;
            guard.unlock();
            if (display_updates) {
                draw(drawn, lays_out ? &layout : nullptr);
            }
            guard.lock();
        }
    }

    void draw(const std::vector<int>& numbers, const vout_layout* layout) {
        std::lock_guard guard(drawing);
        if (layout) {
            lay_out(*layout);
            std::ranges::fill(canvas, BLACK);
            for (wall_segment* shown : order) {
                scale(*shown);
                paint(*shown);
            }
            send({0, 0, width, height});
            return;
        }
        for (const int number : numbers) {
            wall_segment& shown = segments[size_t(number)];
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
        order.clear();
        for (size_t number = 0; number < MAX_SEGMENTS; ++number) {
            wall_segment& shown = segments[number];
            shown.layout = number < layout.segments.size() ? layout.segments[number] : vout_segment();
            shown.area = vout_segment_area(mode, shown.layout);
            if (!shown.area.empty()) {
                order.push_back(&shown);
            }
        }
        std::ranges::stable_sort(order, std::greater(),
                                 [](const wall_segment* shown) { return shown->layout.plane; });
    }

    void scale(wall_segment& shown) {
        shown.place = {};
        if (!shown.picture) {
            return;
        }
        const double lens = shown.picture->lens;
        const frame_view frame =
            lens > 0 ? shown.straight.straighten(shown.picture->frame, lens) : shown.picture->frame;
        const double monitor_pixel =
            mode.pixel_aspect_y > 0 ? double(mode.pixel_aspect_x) / mode.pixel_aspect_y : 1;
        const picture_place place =
            place_picture({frame.width, frame.height, shown.picture->pixel}, shown.area, monitor_pixel,
                          aspect_conversion(aspect.load()),
                          shown.picture->header.cam != 0 ? shown.shown_zoom : zoom_window());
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

    void paint(wall_segment& shown) {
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
        hide(common_area(shown.shown_zone, shown.area));
        for (const monitor_box& box : shown.shown_boxes) {
            draw_box(target, box);
        }
        if (shown.picture && shown.picture->header.session_time > 0) {
            write_caption(shown);
        }
        if (shown.picture && shown.picture->in_alarm) {
            frame_area(shown.area, ALARM_COLOUR, ALARM_EDGE);
        }
    }

    void draw_box(const pixel_area& picture, const monitor_box& box) {
        const auto x = [&](int at) {
            return picture.x + std::clamp(at, 0, BOX_COLUMNS) * picture.width / BOX_COLUMNS;
        };
        const auto y = [&](int at) {
            return picture.y + std::clamp(at, 0, BOX_LINES) * picture.height / BOX_LINES;
        };
        const int left = std::min(x(box.x1), x(box.x2)), right = std::max(x(box.x1), x(box.x2));
        const int top = std::min(y(box.y1), y(box.y2)), bottom = std::max(y(box.y1), y(box.y2));
        frame_area({left, top, right - left, bottom - top}, BLACK | box.colour, BOX_EDGE);
    }

    void hide(const pixel_area& zone) {
        const bool wanted = privacy != 0 && (!config.recorder || web_features[0] & int32_t(PRIVACY_ZONES));
        if (!wanted || zone.empty()) {
            return;
        }
        const int block =
            privacy == PRIVACY_MOSAIC ? (width / 80 + 7) / 8 * 8 : std::max(zone.width, zone.height);
        for (int y = zone.y; y < zone.bottom(); y += block) {
            for (int x = zone.x; x < zone.right(); x += block) {
                const pixel_area part = common_area(zone, {x, y, block, block});
                fill(part, privacy == PRIVACY_MOSAIC         ? average(part)
                           : privacy == PRIVACY_FIRST_COLOUR ? average({zone.x, zone.y, 2, 1})
                                                             : BLACK);
            }
        }
    }

    uint32_t average(const pixel_area& area) const {
        uint32_t sums[3] = {}, colour = BLACK;
        for (int y = area.y; y < area.bottom(); ++y) {
            for (int x = area.x; x < area.right(); ++x) {
                const uint32_t pixel = canvas[size_t(y) * size_t(width) + size_t(x)];
                for (int part = 0; part < 3; ++part) {
                    sums[part] += pixel >> 8 * part & 0xFF;
                }
            }
        }
        for (int part = 0; part < 3; ++part) {
            colour |= sums[part] / uint32_t(area.width * area.height) << 8 * part;
        }
        return colour;
    }

    void fill(const pixel_area& area, uint32_t colour) {
        for (int y = area.y; y < area.bottom(); ++y) {
            const auto line = canvas.begin() + ptrdiff_t(y) * width;
            std::fill(line + area.x, line + area.right(), colour);
        }
    }

    // The name begins where the layout wants it, or further left to have room within the picture; the time
    // stands below.
    void write_caption(wall_segment& shown) {
        const pic_struct& header = shown.picture->header;
        const pixel_area& picture = shown.place.target;
        const int size =
            std::max(LEAST_SIZE, std::min(LETTERS * height / USUAL_LINES, shown.area.height / LETTERS_HIGH));
        const letter_image& name =
            shown.name.image({header.title, strnlen(header.title, sizeof header.title)}, size);
        const letter_image& time = shown.time.image(
            utc_time_text(int64_t(header.session_time) + header.utc_offset * 60, "%d/%m/%Y %H:%M:%S"), size);
        const int widest = std::max(name.width, time.width);
        const int left = std::max(
            picture.x, std::min(shown.area.x + shown.layout.title_x, picture.right() - widest - ALARM_EDGE));
        const int top =
            std::max(picture.y, shown.area.y + std::min(shown.layout.title_y, shown.area.height)) +
            ALARM_EDGE;
        darken(common_area(picture, {left, top, widest, name.height + time.height}));
        write(picture, left, top, name);
        write(picture, left, top + name.height, time);
    }

    void darken(const pixel_area& area) { // to a quarter
        for (int y = area.y; y < area.bottom(); ++y) {
            const auto line = canvas.begin() + ptrdiff_t(y) * width;
            std::transform(line + area.x, line + area.right(), line + area.x,
                           [](uint32_t pixel) { return BLACK | (pixel >> 2 & 0x3F3F3F); });
        }
    }

    void write(const pixel_area& within, int left, int top, const letter_image& text) {
        const pixel_area area = common_area(within, {left, top, text.width, text.height});
        for (int y = area.y; y < area.bottom(); ++y) {
            const uint8_t* ink = &text.ink[size_t(y - top) * size_t(text.width) + size_t(area.x - left)];
            uint32_t* line = &canvas[size_t(y) * size_t(width) + size_t(area.x)];
            for (int x = 0; x < area.width; ++x) {
                line[x] = ink[x] > 0 ? mixed(line[x], WHITE, ink[x]) : line[x];
            }
        }
    }

    void frame_area(const pixel_area& area, uint32_t colour, int edge) {
        for (const pixel_area& side : {pixel_area{area.x, area.y, area.width, edge},
                                       pixel_area{area.x, area.bottom() - edge, area.width, edge},
                                       pixel_area{area.x, area.y, edge, area.height},
                                       pixel_area{area.right() - edge, area.y, edge, area.height}}) {
            fill(common_area(area, side), colour);
        }
    }

    void lay_over(const pixel_area& area) {
        for (int y = area.y; overlay && y < area.bottom(); ++y) {
            for (size_t at = size_t(y * width + area.x), end = at + size_t(area.width); at < end; ++at) {
                canvas[at] = (*overlay)[at] != 0 ? (*overlay)[at] : canvas[at];
            }
        }
    }

    void send(const pixel_area& area) {
        lay_over(area);
        screen_show({area.x, area.y, area.width, area.height},
                    &canvas[size_t(area.y) * size_t(width) + size_t(area.x)], width);
    }

    std::mutex lock;
    std::condition_variable changed;
    std::array<wall_segment, MAX_SEGMENTS> segments;
    vout_layout wanted_layout;
    bool layout_changed = false;
    std::shared_ptr<const std::vector<uint32_t>> newest_overlay;

    std::mutex drawing; // what follows
    vout_config mode;
    int width = 0;
    int height = 0;
    std::vector<uint32_t> canvas;
    std::vector<wall_segment*> order; // the lowest first
    std::shared_ptr<const std::vector<uint32_t>> overlay;
};

picture_wall& wall = *new picture_wall;

} // namespace

std::atomic<bool> display_updates = true;

void monitor_init() {
    const auto draw = [] { wall.draw_all(); };
    create_sysvars<SV_VIDOUT>({
        {"priv_zones_enabled", privacy, 0, draw},
        {"web_features", web_features, draw},
        {"adf_deinterlace", deinterlace, 0}, // kept for its readers: frames here are whole pictures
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

void monitor_set_boxes(int segment, std::vector<monitor_box> boxes) {
    wall.set(segment, &wall_segment::boxes, std::move(boxes));
}

void monitor_set_privacy_zone(int segment, const pixel_area& zone) {
    wall.set(segment, &wall_segment::zone, zone);
}

zoom_window monitor_get_zoom(int segment) {
    return wall.zoom(segment);
}

void monitor_set_zoom(int segment, const zoom_window& zoom) {
    wall.set(segment, &wall_segment::zoom, zoom);
}

void monitor_set_overlay(std::shared_ptr<const std::vector<uint32_t>> overlay) {
    wall.set_overlay(std::move(overlay));
}

pixel_area monitor_segment_area(int segment) {
    return wall.area_of(segment);
}

vout_size monitor_size() {
    return wall.size();
}

void monitor_enable_updates(bool enable) {
    display_updates = enable;
    wall.draw_all();
}

bool monitor_is_complete() {
    return wall.is_complete();
}

int monitor_pictures_held() {
    return wall.pictures_held();
}
