#pragma once

// Which part of a picture goes where on the monitor.

struct pixel_area {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    constexpr int right() const { return x + width; }
    constexpr int bottom() const { return y + height; }
    constexpr bool empty() const { return width <= 0 || height <= 0; }
    bool operator==(const pixel_area&) const = default;
};
pixel_area common_area(const pixel_area& a, const pixel_area& b); // empty when they have none in common

// Digital zoom, in thousandths
struct zoom_window {
    int centre_x = 500;
    int centre_y = 500;
    int factor = 1000; // of the picture's width and height that is shown
    bool operator==(const zoom_window&) const = default;
};

enum aspect_conversion : int { ASPECT_STRETCH = 0, ASPECT_FIT = 1, ASPECT_CROP = 2 };

struct source_shape {
    int width = 0;
    int height = 0;
    double pixel = 0; // height to width of one; 0: as pictures of this size usually have it
};

struct picture_place {
    pixel_area source; // of the picture
    pixel_area target; // empty when nothing can be shown
};

// The monitor's pixels have this shape too: height to width.
picture_place place_picture(const source_shape& source, const pixel_area& segment, double monitor_pixel,
                            aspect_conversion conversion, const zoom_window& zoom);
