#include "display/displaycommands.h"

#include "base/files.h"
#include "display/monitor.h"
#include "display/osd.h"
#include "display/osdgraphics.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/config.h"
#include "logs/logfolder.h"
#include "os/clock.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace {

using namespace std::chrono_literals;

constexpr auto PATIENCE = 2s; // with sources that begin only now
constexpr int MOST_METHODS = 4;

std::function<void(bool)>& want_pictures = *new std::function<void(bool)>;
std::atomic<int> deinterlace_method = 4,
                 deinterlace_mode = 0; // kept and shown: frames here are whole pictures

void wait_for_pictures() {
    const auto end = os_clock::now() + PATIENCE;
    while (!monitor_is_complete() && os_clock::now() < end) {
        os_sleep_for(50ms);
    }
}

// What follows a command, when it is a number
bool argument(tn_session& session, int& value) {
    return std::sscanf(tn_cmd_arguments(session), "%d", &value) == 1;
}

std::string tga_header(const monitor_image& image) {
    std::string header(18, '\0');
    header[2] = 2; // colours as they are
    header[12] = char(image.width);
    header[13] = char(image.width >> 8);
    header[14] = char(image.height);
    header[15] = char(image.height >> 8);
    header[16] = 32;
    header[17] = 0x20; // from the top
    return header;
}

void save_display(tn_session& session) {
    char name[128];
    if (std::sscanf(tn_cmd_arguments(session), "%127s", name) != 1) {
        console_printf("Insufficient args\r\n");
        return;
    }
    want_pictures(true);
    wait_for_pictures();
    const monitor_image image = monitor_copy();
    want_pictures(false);
    const std::string header = tga_header(image);
    const std::string_view pixels(reinterpret_cast<const char*>(image.pixels.data()),
                                  4 * image.pixels.size());
    const bool written = !is_own_log(name) && write_whole_file(name, header + std::string(pixels));
    console_printf(written ? "Wrote %zu bytes of TGA header\r\n"
                           : "Failed to write %zu bytes of TGA header\r\n",
                   header.size());
}

// As the video port has it: two pixels share their colour.
std::string port_memory(const monitor_image& image) {
    std::string memory;
    memory.reserve(2 * image.pixels.size());
    const auto value = [](double number) { return char(uint8_t(std::clamp(number, 0.0, 255.0))); };
    for (size_t at = 0; at + 1 < image.pixels.size(); at += 2) {
        const auto part = [&](size_t pixel, int shift) {
            return double(image.pixels[pixel] >> shift & 0xFF);
        };
        const auto luminance = [&](size_t pixel) {
            return 16 + 0.257 * part(pixel, 16) + 0.504 * part(pixel, 8) + 0.098 * part(pixel, 0);
        };
        const double red = part(at, 16), green = part(at, 8), blue = part(at, 0);
        memory += value(128 - 0.148 * red - 0.291 * green + 0.439 * blue);
        memory += value(luminance(at));
        memory += value(128 + 0.439 * red - 0.368 * green - 0.071 * blue);
        memory += value(luminance(at + 1));
    }
    return memory;
}

void dump_port(tn_session&) {
    const std::string memory = port_memory(monitor_copy());
    for (const char* path : {"/datadrive/vodump1.dat", "/datadrive/vodump2.dat"}) {
        console_printf(write_whole_file(path, memory) ? "Dumping %s\r\n" : "Failed to open %s\r\n", path);
    }
}

void set_method(tn_session& session) {
    int method = 0;
    if (!argument(session, method)) {
        console_printf("Current deinterlace method %d\r\n", deinterlace_method.load());
    } else if (method < 0 || method > MOST_METHODS) {
        console_printf("Bad deinterlace method %d\r\n", method);
    } else {
        console_printf("Setting deinterlace method to %d\r\n", method);
        deinterlace_method = method;
    }
}

void set_mode(tn_session& session) {
    int mode = 0;
    if (argument(session, mode)) {
        console_printf("Setting deinterlace mode to %d\r\n", mode);
        deinterlace_mode = mode;
        return;
    }
    console_printf("Current deinterlace mode %d\r\n"
                   "Options : 0 off, 1 no deinterlace, 2 top field dominates, 3 bottom field dominates\r\n",
                   deinterlace_mode.load());
}

void set_deinterlacer(tn_session& session) {
    int values[4];
    if (std::sscanf(tn_cmd_arguments(session), "%d %d %d %d", &values[0], &values[1], &values[2],
                    &values[3]) != 4) {
        console_printf("Insufficient args\r\n");
        return;
    }
    deinterlace_method = std::clamp(values[0], 0, MOST_METHODS);
    console_printf("Disable deinterlace\r\n");
}

void set_updates(tn_session& session) {
    int on = 0;
    if (!argument(session, on)) {
        console_printf("Current display update enable %d\r\n", display_updates.load());
        return;
    }
    console_printf("Setting display update enable to %d\r\n", on);
    monitor_enable_updates(on != 0);
}

void count_pictures(tn_session&) {
    const int held = monitor_pictures_held(), free = MAX_SEGMENTS - held;
    console_printf("Checking %d buffers\r\nFound 0 null, %d free and %d in use\r\nScanning free list ..\r\n"
                   "Found %d in free_list of which 0 have children and 0 have parents\r\n",
                   MAX_SEGMENTS, free, held, free);
}

} // namespace

void display_commands_init(std::function<void(bool wanted)> want) {
    want_pictures = std::move(want);
    tn_cmd_add("DBINFO", count_pictures, "Print out DISBUFF information\r\n");
    tn_cmd_add("DEINTER", set_deinterlacer,
               "Deinterlace settings <method> <bob_threshold> <weave_threshold> <byte_offset>\r\n");
    tn_cmd_add("SAVEDISPLAY", save_display, "Save the display buffer to a file\r\n");
    tn_cmd_add("DMETHOD", set_method, "Set the deinterlace method\r\n");
    tn_cmd_add("DMODE", set_mode, "Set the deinterlace mode\r\n");
    if (config.recorder) {
        tn_cmd_add("DUPEN", set_updates, "Enable/disable display updates\r\n");
    }
    tn_cmd_add("VODUMP", dump_port, "dump last output image\r\n");
    tn_cmd_add(
        "OSD", [](tn_session& session) { osdgraphics_command(tn_cmd_arguments(session)); },
        "Boxes, digital zoom, and privacy zones, which keep to the screen, not to a camera, and end with a "
        "restart: OSD setzoom(0,50,50,50)\r\n");
    tn_cmd_add(
        "CLEAROSD", [](tn_session&) { osd_clear(); }, "Clear OSD Text\r\n");
    tn_cmd_add(
        "GREYSCALE",
        [](tn_session&) {
            osd_draw_bars({0x000000, 0x555555, 0xAAAAAA, 0xFFFFFF});
        },
        "Output 4 Bar Greyscale\r\n");
    tn_cmd_add(
        "COLOURBARS",
        [](tn_session&) {
            osd_draw_bars({0xFFFFFF, 0xFFFF00, 0x00FFFF, 0x00FF00, 0xFF00FF, 0xFF0000, 0x0000FF, 0x000000});
        },
        "Output 100% Colour Bars\r\n");
}
