// The test picture: a road below a row of houses, with the camera's number. The still part is painted once;
// each frame only moves the cars and the balloon.

#include "board/media/camera_source.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <string_view>
#include <vector>

namespace {

constexpr int TEST_RATE = 25;

struct colour {
    float r, g, b;
};

colour mix(colour from, colour to, float part) {
    part = std::clamp(part, 0.f, 1.f);
    return {from.r + (to.r - from.r) * part, from.g + (to.g - from.g) * part,
            from.b + (to.b - from.b) * part};
}

float luminance(colour c) {
    return 255 * (0.299f * c.r + 0.587f * c.g + 0.114f * c.b);
}

float blue_difference(colour c) {
    return 128 + 255 * (-0.168736f * c.r - 0.331264f * c.g + 0.5f * c.b);
}

float red_difference(colour c) {
    return 128 + 255 * (0.5f * c.r - 0.418688f * c.g - 0.081312f * c.b);
}

uint8_t to_byte(float value) {
    return uint8_t(std::clamp(value + 0.5f, 0.f, 255.f));
}

// Letters are drawn as strokes of even width, in units of their height.

struct stroke {
    float x, y;             // begin of a line, or centre of an arc
    float x2, y2;           // its end, or the arc's radii
    float from = 0, to = 0; // degrees, clockwise from the right; equal for a line
};

struct letter {
    char character;
    float width;
    std::vector<stroke> strokes;
};

const std::vector<letter>& letters() {
    static const std::vector<letter> all = {
        {'0', .60f, {{.3f, .5f, .29f, .5f, 0, 360}}},
        {'1', .60f, {{.10f, .2f, .34f, 0}, {.34f, 0, .34f, 1}}},
        {'2', .60f, {{.3f, .28f, .28f, .28f, -170, 35}, {.529f, .44f, .02f, 1}, {.02f, 1, .6f, 1}}},
        {'3', .60f, {{.29f, .25f, .25f, .25f, -160, 90}, {.28f, .75f, .3f, .25f, -90, 160}}},
        {'4', .60f, {{.42f, 0, 0, .68f}, {0, .68f, .6f, .68f}, {.42f, 0, .42f, 1}}},
        {'5', .60f, {{.52f, 0, .1f, 0}, {.1f, 0, .06f, .46f}, {.28f, .68f, .3f, .32f, -137, 150}}},
        {'6', .60f, {{.3f, .68f, .29f, .32f, 0, 360}, {.56f, .68f, .55f, .68f, -180, -100}}},
        {'7', .60f, {{0, 0, .58f, 0}, {.58f, 0, .2f, 1}}},
        {'8', .60f, {{.3f, .25f, .24f, .25f, 0, 360}, {.3f, .75f, .29f, .25f, 0, 360}}},
        {'9', .60f, {{.3f, .32f, .29f, .32f, 0, 360}, {.04f, .32f, .55f, .68f, 0, 80}}},
        {'C', .62f, {{.33f, .5f, .33f, .5f, 48, 312}}},
        {'A', .66f, {{0, 1, .33f, 0}, {.33f, 0, .66f, 1}, {.12f, .66f, .54f, .66f}}},
        {'M', .76f, {{0, 1, 0, 0}, {0, 0, .38f, .62f}, {.38f, .62f, .76f, 0}, {.76f, 0, .76f, 1}}},
        {'E', .50f, {{0, 0, 0, 1}, {0, 0, .5f, 0}, {0, .5f, .42f, .5f}, {0, 1, .5f, 1}}},
        {'R',
         .54f,
         {{0, 0, 0, 1},
          {0, 0, .28f, 0},
          {.28f, .26f, .25f, .26f, -90, 90},
          {.28f, .52f, 0, .52f},
          {.25f, .52f, .54f, 1}}},
        {' ', .22f, {}},
    };
    return all;
}

float distance_to_line(float x, float y, float x1, float y1, float x2, float y2) {
    const float dx = x2 - x1, dy = y2 - y1;
    const float length = dx * dx + dy * dy;
    const float along = length > 0 ? std::clamp(((x - x1) * dx + (y - y1) * dy) / length, 0.f, 1.f) : 0;
    return std::hypot(x - x1 - along * dx, y - y1 - along * dy);
}

float distance_to_stroke(float x, float y, const stroke& part) {
    if (part.from == part.to) {
        return distance_to_line(x, y, part.x, part.y, part.x2, part.y2);
    }
    constexpr int pieces = 28;
    float nearest = 1e9f;
    float last_x = 0, last_y = 0;
    for (int piece = 0; piece <= pieces; ++piece) {
        const float angle =
            (part.from + (part.to - part.from) * piece / pieces) * std::numbers::pi_v<float> / 180;
        const float arc_x = part.x + part.x2 * std::cos(angle);
        const float arc_y = part.y + part.y2 * std::sin(angle);
        if (piece > 0) {
            nearest = std::min(nearest, distance_to_line(x, y, last_x, last_y, arc_x, arc_y));
        }
        last_x = arc_x;
        last_y = arc_y;
    }
    return nearest;
}

constexpr float STROKE = 0.075f; // half the width of a line
constexpr float GAP = 0.24f;     // between two letters

// The luminance of one letter on the plate, with its part of the gaps around it
struct glyph {
    int width = 0;
    int height = 0;
    std::vector<uint8_t> pixels;
};

constexpr uint8_t PLATE = 26;
constexpr uint8_t INK = 250;

glyph draw_letter(char character, int size) {
    const auto found = std::ranges::find(letters(), character, &letter::character);
    const letter& shape = found != letters().end() ? *found : letters().back();
    glyph drawn;
    drawn.width = int(std::lround((shape.width + GAP) * size));
    drawn.height = int(std::lround((1 + 4 * STROKE) * size));
    drawn.pixels.resize(size_t(drawn.width) * drawn.height, PLATE);
    for (int y = 0; y < drawn.height; ++y) {
        for (int x = 0; x < drawn.width; ++x) {
            const float at_x = (x + 0.5f) / size - GAP / 2, at_y = (y + 0.5f) / size - 2 * STROKE;
            float nearest = 1e9f;
            for (const stroke& part : shape.strokes) {
                nearest = std::min(nearest, distance_to_stroke(at_x, at_y, part));
            }
            const float cover = std::clamp((STROKE - nearest) * size + 0.5f, 0.f, 1.f);
            drawn.pixels[size_t(y) * drawn.width + x] = to_byte(PLATE + (INK - PLATE) * cover);
        }
    }
    return drawn;
}

void put(const frame_view& frame, int x, int y, const glyph& drawn) {
    const frame_plane plane = frame.plane(0);
    const int width = std::min(drawn.width, plane.width - x);
    for (int row = 0; width > 0 && row < drawn.height && y + row < plane.height; ++row) {
        std::memcpy(plane.data + size_t(y + row) * plane.pitch + x, &drawn.pixels[size_t(row) * drawn.width],
                    width);
    }
}

// Something that moves: planes with their opacity, both at half size for the colours
struct sprite {
    int width = 0;
    int height = 0;
    struct {
        std::vector<uint8_t> pixels;
        std::vector<uint8_t> opacity;
    } planes[3];
};

struct shade {
    colour paint;
    float opacity;
};

template <class SHAPE> sprite draw_sprite(int width, int height, SHAPE shape) {
    sprite drawn{(width + 1) & ~1, (height + 1) & ~1, {}};
    for (int index = 0; index < 3; ++index) {
        const int step = index == 0 ? 1 : 2;
        for (int y = 0; y < drawn.height; y += step) {
            for (int x = 0; x < drawn.width; x += step) {
                const shade at = shape((x + step * 0.5f) / drawn.height, (y + step * 0.5f) / drawn.height,
                                       float(drawn.height) / step);
                const float value = index == 0   ? luminance(at.paint)
                                    : index == 1 ? blue_difference(at.paint)
                                                 : red_difference(at.paint);
                drawn.planes[index].pixels.push_back(to_byte(value));
                drawn.planes[index].opacity.push_back(to_byte(at.opacity * 255));
            }
        }
    }
    return drawn;
}

void blend(const frame_view& frame, int x, int y, const sprite& drawn) {
    for (int index = 0; index < 3; ++index) {
        const frame_plane plane = frame.plane(index);
        const int step = index == 0 ? 1 : 2;
        const int width = drawn.width / step, left = x / step, top = y / step;
        const int first = std::max(0, -left), last = std::min(width, plane.width - left);
        for (int row = 0; row < drawn.height / step && top + row < plane.height; ++row) {
            uint8_t* to = plane.data + size_t(top + row) * plane.pitch + left;
            const uint8_t* from = &drawn.planes[index].pixels[size_t(row) * width];
            const uint8_t* opacity = &drawn.planes[index].opacity[size_t(row) * width];
            for (int column = first; column < last; ++column) {
                to[column] += (from[column] - to[column]) * opacity[column] / 255;
            }
        }
    }
}

void restore(const frame_view& frame, const frame_view& background, int x, int y, int width, int height) {
    for (int index = 0; index < 3; ++index) {
        const frame_plane to = frame.plane(index), from = background.plane(index);
        const int step = index == 0 ? 1 : 2;
        const int left = std::clamp(x / step, 0, to.width);
        const int right = std::clamp((x + width) / step, 0, to.width);
        for (int row = y / step; row < std::min((y + height) / step, to.height); ++row) {
            const size_t at = size_t(row) * to.pitch + left;
            std::memcpy(to.data + at, from.data + at, right - left);
        }
    }
}

float rounded_box(float x, float y, float left, float top, float right, float bottom, float radius) {
    const float dx = std::max({left + radius - x, x - right + radius, 0.f});
    const float dy = std::max({top + radius - y, y - bottom + radius, 0.f});
    return radius - std::hypot(dx, dy); // positive inside
}

float cover(float inside, float size) { // of a pixel, by its distance from a shape's edge
    return std::clamp(inside * size + 0.5f, 0.f, 1.f);
}

shade car(float x, float y, float size, colour body) {
    const auto inside = [size](float distance) { return cover(distance, size); };
    shade at{{0, 0, 0}, 0};
    const auto paint = [&at](colour with, float part) {
        at.paint = at.opacity > 0 ? mix(at.paint, with, part) : with;
        at.opacity = std::max(at.opacity, part);
    };
    paint({.1f, .1f, .1f}, .5f * inside(rounded_box(x, y, .06f, .90f, 2.74f, .99f, .04f)));
    paint(mix(body, {1, 1, 1}, .12f), inside(rounded_box(x, y, .55f, .04f, 2.05f, .62f, .22f)));
    paint({.62f, .78f, .88f}, inside(rounded_box(x, y, .68f, .13f, 1.25f, .42f, .08f)));
    paint({.62f, .78f, .88f}, inside(rounded_box(x, y, 1.35f, .13f, 1.92f, .42f, .08f)));
    paint(mix(body, {0, 0, 0}, (y - .4f) * .7f), inside(rounded_box(x, y, .04f, .40f, 2.76f, .84f, .16f)));
    paint({1, .95f, .7f}, inside(rounded_box(x, y, 2.62f, .50f, 2.74f, .62f, .05f)));
    paint({.85f, .1f, .1f}, inside(rounded_box(x, y, .06f, .50f, .16f, .62f, .04f)));
    for (const float wheel : {.62f, 2.18f}) {
        const float distance = std::hypot(x - wheel, y - .78f);
        paint({.08f, .08f, .09f}, inside(.21f - distance));
        paint({.75f, .75f, .78f}, inside(.10f - distance));
    }
    return at;
}

shade balloon(float x, float y, float size) {
    const auto inside = [size](float distance) { return cover(distance, size); };
    const float dx = x - .37f, dy = y - .37f;
    const float half_width =
        y < .37f ? std::sqrt(std::max(0.f, .1225f - dy * dy)) : .35f * (1 - (y - .37f) / .55f);
    const float envelope = inside((half_width - std::abs(dx)) * .8f) * (y < .80f ? 1.f : 0.f);
    if (envelope > 0) {
        const int stripe = int(std::floor((dx / std::max(half_width, .01f) + 1) * 3));
        const colour red{.85f, .22f, .17f}, cream{.97f, .91f, .78f};
        return {mix(stripe % 2 ? cream : red, {0, 0, 0}, .25f * (dx + .3f)), envelope};
    }
    return {{.35f, .22f, .12f}, inside(rounded_box(x, y, .30f, .86f, .44f, .98f, .02f))};
}

colour landscape(float x, float y, float aspect, int number, float size) {
    static constexpr colour skies[] = {{.20f, .45f, .78f}, {.25f, .30f, .58f}, {.12f, .50f, .62f},
                                       {.48f, .36f, .62f}, {.30f, .52f, .70f}, {.16f, .34f, .50f},
                                       {.56f, .42f, .45f}, {.22f, .42f, .40f}};
    const colour sky = skies[(number - 1) % std::size(skies)];
    colour at = mix(sky, {.98f, .88f, .74f}, y / .52f);
    const float sun = std::hypot(x - aspect * .78f, y - .30f);
    at = mix(at, {1, .96f, .80f}, std::exp(-sun * 9) * .7f);
    at = mix(at, {1, .98f, .90f}, cover(.045f - sun, size));
    if (y < .30f) {
        return at;
    }
    const float phase = number * 1.7f;
    const float far = .40f + .045f * std::sin(x * 3.1f + phase) + .020f * std::sin(x * 8.3f + phase * 2);
    at = mix(at, mix(sky, {.42f, .50f, .62f}, .6f), cover(y - far, size));
    const float near = .48f + .030f * std::sin(x * 4.7f + phase * 3) + .010f * std::sin(x * 13.f + phase);
    return mix(at, mix({.30f, .47f, .33f}, {.42f, .58f, .34f}, (y - near) * 6), cover(y - near, size));
}

colour window(colour wall, float x, float y, float left, float top, float right, float size) {
    constexpr float STEP_X = .038f, STEP_Y = .048f;
    const float column = std::floor((x - left) / STEP_X), row = std::floor((y - top) / STEP_Y);
    const float window_x = left + column * STEP_X, window_y = top + row * STEP_Y;
    if (window_x + .02f > right || window_y + .03f > .63f) {
        return wall;
    }
    const bool lit = int(column * 5 + row * 2 + left * 50) % 3 == 0;
    return mix(wall, lit ? colour{.99f, .90f, .60f} : colour{.22f, .30f, .40f},
               cover(rounded_box(x, y, window_x, window_y, window_x + .02f, window_y + .027f, .002f), size));
}

colour houses(colour at, float x, float y, float aspect, int number, float size) {
    static constexpr colour walls[] = {
        {.80f, .66f, .50f}, {.72f, .40f, .32f}, {.86f, .82f, .74f}, {.55f, .60f, .66f}};
    for (int house = 0; house < 6; ++house) {
        const float left = (house + .12f * ((house * 7 + number) % 5)) * aspect / 5.6f;
        const float width = .13f + .03f * ((house + number) % 3);
        const float top = .50f - .035f * ((house * 3 + number) % 4);
        if (x < left - .01f || x > left + width + .01f) {
            continue;
        }
        const float roof = .06f - std::abs(x - left - width / 2) * .12f / width; // its height here
        if (y < top) {
            at = roof > 0 ? mix(at, {.36f, .20f, .17f}, cover(y - top + roof, size)) : at;
            continue;
        }
        const colour wall = mix(walls[(house + number) % 4], {0, 0, 0}, (x - left) * 1.2f);
        at = mix(at, wall, cover(rounded_box(x, y, left, top, left + width, .67f, .001f), size));
        if (x > left + .016f && y > top + .02f) {
            at = window(at, x, y, left + .018f, top + .022f, left + width - .012f, size);
        }
    }
    return at;
}

colour street(colour at, float x, float y, float size) {
    at = mix(at, {.66f, .65f, .62f}, cover(y - .665f, size)); // pavement
    at = mix(at, mix({.30f, .31f, .33f}, {.24f, .25f, .27f}, (y - .70f) * 5), cover(y - .70f, size));
    const float dash = (x * 7 - std::floor(x * 7)) / 7;
    at = mix(at, {.92f, .91f, .86f}, cover(rounded_box(dash, y, .02f, .797f, .10f, .805f, .001f), size));
    at = mix(at, {.62f, .61f, .58f}, cover(y - .90f, size));
    return mix(at, mix({.34f, .52f, .28f}, {.24f, .40f, .20f}, (y - .92f) * 10), cover(y - .92f, size));
}

colour scenery(float x, float y, float aspect, int number, float size) {
    colour at{};
    if (y < .68f) {
        at = landscape(x, y, aspect, number, size);
    }
    if (y > .28f && y < .68f) {
        at = houses(at, x, y, aspect, number, size);
    }
    return y > .66f ? street(at, x, y, size) : at;
}

struct mover {
    sprite drawn;
    float speed; // heights a second, negative to the left
    float start;
    float y;
    int last_x = 0;
    int last_y = 0;
};

class test_source : public camera_source {
  public:
    test_source(int camera, int width, int height) : number(camera) {
        frame = {nullptr, width, height};
        pixels.resize(frame.size());
        frame.data = pixels.data();
        due = source_clock::now() + std::chrono::microseconds(camera * 1250); // not all cameras in step
    }

    bool next(source_host& host, frame_view& out) override {
        due += std::chrono::microseconds(1000000 / TEST_RATE);
        if (source_clock::now() > due + LATEST) {
            due = source_clock::now();
        }
        if (!host.wait_until(due)) {
            return false;
        }
        out = {};
        if (host.wanted()) {
            draw();
            out = frame;
        }
        return true;
    }

    int frame_rate() const override { return TEST_RATE; }

  private:
    void prepare() {
        const int height = frame.height;
        const float aspect = float(frame.width) / height;
        const frame_plane planes[3] = {frame.plane(0), frame.plane(1), frame.plane(2)};
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < frame.width; ++x) {
                const colour at =
                    scenery((x + .5f) / height, (y + .5f) / height, aspect, number, float(height));
                planes[0].data[size_t(y) * planes[0].pitch + x] = to_byte(luminance(at));
                if (x % 2 == 0 && y % 2 == 0) {
                    const size_t place = size_t(y / 2) * planes[1].pitch + x / 2;
                    planes[1].data[place] = to_byte(blue_difference(at));
                    planes[2].data[place] = to_byte(red_difference(at));
                }
            }
        }
        const int size = std::max(8, height / 16);
        write("CAMERA " + std::to_string(number), size / 2, size / 2, size);
        frame_pad(frame);
        background = pixels;

        const auto car_sprite = [height](colour body, float size_part, bool to_left) {
            const int car_height = int(height * size_part);
            return draw_sprite(int(car_height * 2.8f), car_height, [=](float x, float y, float detail) {
                return car(to_left ? 2.8f - x : x, y, detail, body);
            });
        };
        const float shift = number * .37f;
        movers.push_back({car_sprite({.16f, .36f, .72f}, .085f, true), -.33f, shift + .9f, .695f});
        movers.push_back({car_sprite({.93f, .93f, .92f}, .085f, true), -.33f, shift + 2.1f, .695f});
        movers.push_back({car_sprite({.78f, .14f, .12f}, .100f, false), .42f, shift, .795f});
        movers.push_back({car_sprite({.90f, .68f, .12f}, .100f, false), .42f, shift + 1.3f, .795f});
        movers.push_back(
            {draw_sprite(int(height * .11f), int(height * .15f), balloon), .035f, shift + .5f, .16f});
    }

    // A dark plate with text, whose colours are neutral
    void write(std::string_view text, int x, int y, int size) {
        std::vector<glyph> drawn;
        int width = size;
        for (const char character : text) {
            drawn.push_back(draw_letter(character, size));
            width += drawn.back().width;
        }
        for (int index = 0; index < 3; ++index) {
            const frame_plane plane = frame.plane(index);
            const int step = index == 0 ? 1 : 2;
            for (int row = y / step; row < std::min((y + drawn[0].height) / step, plane.height); ++row) {
                for (int column = x / step; column < std::min((x + width) / step, plane.width); ++column) {
                    plane.data[size_t(row) * plane.pitch + column] = index == 0 ? PLATE : 128;
                }
            }
        }
        x += size / 2;
        for (const glyph& letter : drawn) {
            put(frame, x, y, letter);
            x += letter.width;
        }
    }

    void draw() {
        if (movers.empty()) {
            prepare();
        }
        const frame_view still{background.data(), frame.width, frame.height};
        const double now = std::chrono::duration<double>(due.time_since_epoch()).count();
        const float aspect = float(frame.width) / frame.height;
        for (mover& object : movers) {
            restore(frame, still, object.last_x, object.last_y, object.drawn.width, object.drawn.height);
        }
        for (mover& object : movers) {
            const double range = aspect + .8; // beyond both edges
            double at = std::fmod(object.start + object.speed * now, range);
            at += at < 0 ? range : 0;
            object.last_x = int((at - .4) * frame.height) & ~1;
            object.last_y = int(object.y * frame.height) & ~1;
            blend(frame, object.last_x, object.last_y, object.drawn);
        }
    }

    int number;
    source_clock::time_point due;
    frame_view frame;
    std::vector<uint8_t> pixels;
    std::vector<uint8_t> background;
    std::vector<mover> movers;
};

} // namespace

std::unique_ptr<camera_source> open_test_source(int number, int width, int height) {
    return std::make_unique<test_source>(number, width, height);
}
