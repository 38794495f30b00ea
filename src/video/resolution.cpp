#include "video/resolution.h"

#include "base/text.h"

#include <iterator>

namespace {

struct resolution {
    const char* name;
    int width;
    int height;
};

constexpr resolution resolutions[] = {
    {"4CF", 704, 576},  {"2CF", 704, 288},   {"CIF", 352, 288},   {"QCF", 176, 144}, {"VGA", 640, 480},
    {"SVG", 800, 600},  {"UXG", 1600, 1200}, {"QVG", 320, 240},   {"Q2V", 160, 120}, {"XGA", 1024, 768},
    {"XG+", 1280, 960}, {"SX+", 1400, 1050}, {"QXG", 2048, 1536}, {"WCF", 512, 288}, {"W4C", 1024, 576},
    {"H72", 1280, 720}, {"H10", 1920, 1080}, {"XXX", 0, 0},
};

} // namespace

const char* get_resolution_name(int code) {
    return code >= 0 && code < int(std::size(resolutions)) ? resolutions[code].name : "BAD";
}

int get_resolution_code(std::string_view name) {
    for (int code = 0; code < int(std::size(resolutions)); ++code) {
        if (str_icmp(name, resolutions[code].name) == 0) {
            return code;
        }
    }
    return -1;
}

int get_resolution_size(int code, int* width, int* height) {
    if (code < 0 || code >= RESOLUTION_CUSTOM) {
        return -1;
    }
    *width = resolutions[code].width;
    *height = resolutions[code].height;
    return 0;
}

int find_resolution(int width, int height) {
    for (int code = 0; code < RESOLUTION_CUSTOM; ++code) {
        if (resolutions[code].width == width && resolutions[code].height == height) {
            return code;
        }
    }
    return RESOLUTION_CUSTOM;
}
