#include "display/voutconfig.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "display/hdmi.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "unit/eeprom.h"
#include "unit/eventlog.h"
#include "unit/records.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>
#include <span>

namespace {

constexpr const char* MODES_FILE = "/appdrive/etc/voutconfig.ini";
constexpr const char* USUAL_MODE = "HD Default";
constexpr const char* SELECTION_FILE = "/appdrive/ETC/vo_conf.dat";
constexpr size_t MOST_MODES = 12;
constexpr size_t LONGEST_NAME = 23, LONGEST_LAYOUT_NAME = 11;
constexpr size_t SEGMENTS_OF_MODE = MAX_LAYOUTS * MAX_LAYOUT_SEGMENTS;
constexpr int TITLE_WIDTH = 120;

struct output_mode {
    std::string name;
    vout_config config;
    std::vector<vout_layout> layouts;
};

std::vector<output_mode>& modes = *new std::vector<output_mode>;
sv_array<uint32_t, MAX_MONITORS> selected, active;
std::array<uint32_t, MAX_MONITORS> written; // as the file has it
bool has_file = false;

constexpr std::string_view video_mode_names[] = {
    "pal",     "ntsc",       "safe",       "hd480p",     "hd576p",      "hd720p",       "hd1080i",
    "hd1080p", "vga640x480", "vga800x480", "vga800x600", "vga1024x768", "vga1280x1024", "vga1600x1200"};
constexpr std::string_view field_names[] = {"even", "odd", "any", "last", "nlast"};
constexpr std::string_view scale_names[] = {"full", "twothird", "half", "third", "quarter"};
enum { ODD = 1, ANY = 2 };
enum { FULL = 0, TWO_THIRDS = 1, HALF = 2, THIRD = 3, QUARTER = 4 };

// Layouts over any area: it is cut into columns and rows of equal size, and what is left lies around them.

struct built_in_cell {
    int x, y, width, height; // in columns and rows
    int scale;
    int plane = 0;
};
struct built_in_layout {
    std::string_view name;
    int columns, rows;
    std::vector<built_in_cell> cells;
};

std::vector<built_in_cell> grid(int columns, int rows, int width, int height, int scale) {
    std::vector<built_in_cell> cells;
    for (int at = 0; at < columns * rows; ++at) {
        cells.push_back({at % columns * width, at / columns * height, width, height, scale});
    }
    return cells;
}

std::vector<built_in_cell> operator+(std::vector<built_in_cell> first,
                                     const std::vector<built_in_cell>& more) {
    first.insert(first.end(), more.begin(), more.end());
    return first;
}

std::vector<built_in_cell> moved(std::vector<built_in_cell> cells, int x, int y) {
    for (built_in_cell& cell : cells) {
        cell.x += x;
        cell.y += y;
    }
    return cells;
}

std::vector<built_in_layout> wide_layouts() {
    return {
        {"FULL", 1, 1, {{0, 0, 1, 1, FULL}}},
        {"QUAD", 16, 8, grid(2, 2, 8, 4, HALF)},
        {"12WAY", 16, 12, grid(4, 3, 4, 4, QUARTER)},
        {"16WAY", 16, 16, grid(4, 4, 4, 4, QUARTER)},
        {"6WAY", 24, 8, grid(3, 2, 8, 4, HALF)},
        {"4WAY", 16, 12, grid(1, 1, 12, 12, HALF) + moved(grid(1, 3, 4, 4, HALF), 12, 0)},
        {"9WAY", 48, 12, grid(3, 3, 16, 4, THIRD)},
    };
}

std::vector<built_in_layout> narrow_layouts() {
    const auto large = [](int columns) { return grid(columns, 1, 16, 4, HALF); };
    const auto small = [](int columns, int rows) { return grid(columns, rows, 8, 2, QUARTER); };
    return {
        {"FULL", 1, 1, {{0, 0, 1, 1, FULL}}},
        {"QUAD", 16, 8, grid(2, 2, 8, 4, HALF)},
        {"6WAY", 48, 12,
         grid(1, 1, 32, 8, TWO_THIRDS) + moved(grid(1, 2, 16, 4, THIRD), 32, 0) +
             moved(grid(3, 1, 16, 4, THIRD), 0, 8)},
        {"7WAY", 32, 8, large(2) + moved(large(1), 0, 4) + moved(small(2, 2), 16, 4)},
        {"9WAY", 48, 12, grid(3, 3, 16, 4, THIRD)},
        {"10WAY", 32, 8, small(4, 2) + moved(large(2), 0, 4)},
        {"13WAY", 32, 8, large(1) + moved(small(2, 2), 16, 0) + moved(small(4, 2), 0, 4)},
        {"16WAY", 32, 8, small(4, 4)},
        {"PinP", 2, 8, {{0, 0, 2, 8, FULL, 1}, {0, 0, 1, 4, HALF}}},
    };
}

std::vector<vout_layout> lay_out(const std::vector<built_in_layout>& built_in, int width, int height) {
    std::vector<vout_layout> layouts;
    for (const built_in_layout& from : built_in) {
        const int column = width / from.columns, row = height / from.rows;
        const int left = width % from.columns / 2, top = height % from.rows / 2;
        vout_layout& made = layouts.emplace_back(vout_layout{std::string(from.name), {}});
        for (const built_in_cell& cell : from.cells) {
            made.segments.push_back({.top_left_x = left + cell.x * column,
                                     .top_left_y = top + cell.y * row,
                                     .width = cell.width * column,
                                     .height = cell.height * row,
                                     .title_x = cell.width * column - TITLE_WIDTH,
                                     .title_y = 0,
                                     .field = from.columns == 1 ? ANY : ODD,
                                     .scale = cell.scale,
                                     .plane = cell.plane});
        }
    }
    return layouts;
}

std::vector<vout_layout> usual_layouts(const vout_config& config, int32_t mode) {
    const bool wide = mode >= VIDEO_720P && mode <= VIDEO_1080P;
    return mode < 0 || mode >= int32_t(std::size(video_mode_names))
               ? std::vector<vout_layout>()
               : lay_out(wide ? wide_layouts() : narrow_layouts(), config.width, config.height);
}

void add_built_in_modes() {
    const bool ntsc = cal_data_in_force().video_standard != 0;
    const auto add = [](const char* name, vout_config config, std::vector<vout_layout> layouts = {}) {
        modes.push_back({name, config, std::move(layouts)});
    };
    if (ntsc) {
        add("Safe mode", {640, 448, 40, 16, VIDEO_SAFE, 0, 4, 3, 9, 8});
        add("NTSC Standard1", {720, 480, 0, 0, VIDEO_NTSC, 1, 4, 3, 9, 8});
        add("NTSC Reduced Width", {640, 480, 40, 0, VIDEO_NTSC, 1, 4, 3, 9, 8});
        add("NTSC Standard2", {640, 448, 40, 16, VIDEO_NTSC, 1, 4, 3, 9, 8});
    } else {
        add("Safe mode", {640, 512, 40, 32, VIDEO_SAFE, 0, 4, 3, 15, 16});
        add("PAL Default", {704, 512, 8, 32, VIDEO_PAL, 1, 4, 3, 15, 16});
        add("PAL Reduced", {640, 512, 40, 32, VIDEO_PAL, 1, 4, 3, 15, 16});
    }
    const vout_config high{1280, 720, 0, 0, VIDEO_720P, 0, 16, 9, 1, 1};
    add(USUAL_MODE, high, lay_out(wide_layouts(), 1280, 720));
    add("HD 4x3", high, lay_out(narrow_layouts(), 960, 720));
}

// The file of modes

constexpr struct {
    std::string_view key;
    int32_t vout_config::*value;
} mode_keys[] = {{"width", &vout_config::width},
                 {"height", &vout_config::height},
                 {"start_pixel", &vout_config::start_pixel},
                 {"start_line", &vout_config::start_line},
                 {"interlaced", &vout_config::interlaced},
                 {"display_aspect_x", &vout_config::display_aspect_x},
                 {"display_aspect_y", &vout_config::display_aspect_y},
                 {"pixel_aspect_x", &vout_config::pixel_aspect_x},
                 {"pixel_aspect_y", &vout_config::pixel_aspect_y}};

std::string_view unquoted(std::string_view text) {
    text = str_trimmed(text);
    return text.size() >= 2 && text.front() == '"' && text.back() == '"' ? text.substr(1, text.size() - 2)
                                                                         : text;
}

int32_t code_of(std::string_view word, std::span<const std::string_view> names) {
    const auto found =
        std::ranges::find_if(names, [word](std::string_view name) { return equal_without_case(name, word); });
    return found == names.end() ? 0 : int32_t(found - names.begin());
}

// Name and count, then nine values for each segment. What can't be read ends it, and the rest has no area.
std::optional<vout_layout> read_layout(std::string_view text) {
    const std::vector<std::string_view> values = str_split(text, ",");
    const int count = values.size() > 1 ? leading_number(values[1]).value_or(0) : 0;
    if (count <= 0) {
        log_printf(LOG_DEBUG, "VOUTCONFIG: parse_ini_file, parse_layout failed\n");
        return {};
    }
    vout_layout layout{std::string(unquoted(values[0]).substr(0, LONGEST_LAYOUT_NAME)), {}};
    layout.segments.resize(size_t(std::min(count, MAX_LAYOUT_SEGMENTS)));
    size_t at = 2;
    for (vout_segment& segment : layout.segments) {
        segment = {.width = 100, .height = 100};
        for (int32_t vout_segment::*place :
             {&vout_segment::top_left_x, &vout_segment::top_left_y, &vout_segment::width,
              &vout_segment::height, &vout_segment::title_x, &vout_segment::title_y, &vout_segment::field,
              &vout_segment::scale, &vout_segment::plane}) {
            if (at >= values.size() || str_trimmed(values[at]).empty()) {
                return layout;
            }
            const std::string_view value = unquoted(values[at++]);
            if (place == &vout_segment::field) {
                segment.field = code_of(value, field_names);
            } else if (place == &vout_segment::scale) {
                segment.scale = code_of(value, scale_names);
            } else if (const auto number = leading_number(value)) {
                segment.*place = *number;
            } else {
                return layout;
            }
        }
    }
    return layout;
}

void read_mode_line(output_mode& mode, const section_line& line) {
    if (line.has("video_mode")) {
        const std::string_view value = unquoted(line.value);
        mode.config.mode = leading_number(value).value_or(
            code_of(value.substr(0, value.find_first_of(" \t")), video_mode_names));
    } else if (line.has("layout")) {
        const std::optional<vout_layout> layout = read_layout(line.value);
        if (layout && mode.layouts.size() < MAX_LAYOUTS) {
            mode.layouts.push_back(*layout);
        }
    } else {
        const auto found =
            std::ranges::find_if(mode_keys, [&line](const auto& row) { return line.has(row.key); });
        if (found != std::end(mode_keys)) {
            mode.config.*found->value = leading_number(line.value).value_or(0);
        }
    }
}

// A backslash at the end of a line joins it with the next.
void join_lines(std::string& text) {
    std::erase(text, '\r');
    for (size_t at = 0; (at = text.find("\\\n", at)) != text.npos;) {
        text.erase(at, 2);
    }
}

void read_modes_file() {
    std::string text;
    if (!read_whole_file(MODES_FILE, text)) {
        log_printf(LOG_DEBUG, "VOUTCONFIG: No config file %s, use default layouts\n", MODES_FILE);
        return;
    }
    join_lines(text);
    for (text_section& section : read_sections(text)) {
        if (section.name.empty()) {
            continue;
        }
        if (modes.size() >= MOST_MODES) {
            return;
        }
        log_printf(LOG_DEBUG, "VOUTCONFIG: parse_ini_file, parsing config \"%s\"\n", section.name.c_str());
        output_mode& mode = modes.emplace_back();
        mode.name = section.name.substr(0, LONGEST_NAME);
        for (section_line& line : section.lines) {
            line.key = str_copy_lower(line.key);
            read_mode_line(mode, line);
        }
        if (mode.layouts.empty()) {
            log_printf(LOG_DEBUG,
                       "VOUTCONFIG: parse_ini_file, No layouts found for config \"%s\" adding defaults\n",
                       mode.name.c_str());
            mode.layouts = usual_layouts(mode.config, mode.config.mode);
        }
    }
}

// The selection: a number for each monitor

bool read_selection(const char* path) {
    std::string text;
    if (!read_whole_file(path, text) || text.size() != sizeof written) {
        return false;
    }
    for (size_t monitor = 0; monitor < MAX_MONITORS; ++monitor) {
        selected[monitor] = load<uint32_t>(reinterpret_cast<const uint8_t*>(&text[4 * monitor]));
    }
    return true;
}

void write_selection() {
    std::array<uint32_t, MAX_MONITORS> now;
    std::ranges::copy(selected, now.begin());
    if (now == written) {
        return;
    }
    if (!replace_whole_file(SELECTION_FILE, {reinterpret_cast<const char*>(now.data()), sizeof now})) {
        log_printf(LOG_DEBUG, "VOUTCONFIG: write_nv_selected_config, failed to open %s\n", SELECTION_FILE);
        return;
    }
    written = now;
}

bool shows_anything(const output_mode& mode) {
    return std::ranges::any_of(mode.layouts, [&mode](const vout_layout& layout) {
        return std::ranges::any_of(layout.segments, [&mode](const vout_segment& segment) {
            return !vout_segment_area(mode.config, segment).empty();
        });
    });
}

uint32_t mode_named(std::string_view name) {
    const auto found = std::ranges::find(modes, name, &output_mode::name);
    return found == modes.end() ? 0 : uint32_t(found - modes.begin());
}

void delete_selection() {
    log_printf(LOG_DEBUG, "VOUTCONFIG: Deleting %s\n", SELECTION_FILE);
    sys::unlink(SELECTION_FILE);
}

// Texts that never change, as a variable
sv_storage texts(size_t size, size_t count, const std::function<std::string_view(size_t)>& get) {
    auto* list = new sv_text_list(size, count);
    for (size_t at = 0; at < count; ++at) {
        list->set(get(at), int(at));
    }
    return *list;
}

const vout_layout* layout_at(size_t mode, size_t layout) {
    return mode < modes.size() && layout < modes[mode].layouts.size() ? &modes[mode].layouts[layout]
                                                                      : nullptr;
}

sv_storage of_modes(int32_t vout_config::*value) {
    return sv_get_array(int(modes.size()),
                        [value](int mode) { return uint32_t(modes[size_t(mode)].config.*value); });
}

sv_storage of_segments(int32_t vout_segment::*value) {
    return sv_get_array(int(modes.size() * SEGMENTS_OF_MODE), [value](int index) {
        const auto at = size_t(index);
        const vout_layout* layout =
            layout_at(at / SEGMENTS_OF_MODE, at % SEGMENTS_OF_MODE / MAX_LAYOUT_SEGMENTS);
        const size_t segment = at % MAX_LAYOUT_SEGMENTS;
        return layout && segment < layout->segments.size() ? uint32_t(layout->segments[segment].*value) : 0;
    });
}

void publish() {
    static sv_text<12, MAX_MONITORS> layout_names;
    static sv_text<24, MAX_MONITORS> mode_names; // of the selection
    static std::atomic<uint32_t> snap;
    const size_t count = modes.size();
    const auto layout_of = [](size_t at) { return layout_at(at / MAX_LAYOUTS, at % MAX_LAYOUTS); };
    const auto show_names = [] {
        for (int monitor = 0; monitor < MAX_MONITORS; ++monitor) {
            mode_names.set(modes[selected[size_t(monitor)]].name, monitor);
        }
    };
    show_names();
    create_sysvars<SV_VOUTCONFIG>({
        {"vo_name", texts(24, count, [](size_t at) -> std::string_view { return modes[at].name; }),
         SV_READ_ONLY},
        {"vo_layout_name",
         texts(24, count * MAX_LAYOUTS,
               [&](size_t at) {
                   const vout_layout* layout = layout_of(at);
                   return layout ? std::string_view(layout->name) : "";
               }),
         SV_READ_ONLY},
        {"vo_active_width", of_modes(&vout_config::width)},
        {"vo_active_height", of_modes(&vout_config::height)},
        {"vo_start_pixel", of_modes(&vout_config::start_pixel)},
        {"vo_start_line", of_modes(&vout_config::start_line)},
        {"vo_display_aspect_x", of_modes(&vout_config::display_aspect_x)},
        {"vo_display_aspect_y", of_modes(&vout_config::display_aspect_y)},
        {"vo_pixel_aspect_x", of_modes(&vout_config::pixel_aspect_x)},
        {"vo_pixel_aspect_y", of_modes(&vout_config::pixel_aspect_y)},
        {"vo_video_mode", of_modes(&vout_config::mode)},
        {"vo_layout_count",
         sv_get_array(int(count), [](int mode) { return uint32_t(modes[size_t(mode)].layouts.size()); })},
        {"vo_layout_segments", sv_get_array(int(count) * MAX_LAYOUTS,
                                            [=](int at) {
                                                const vout_layout* layout = layout_of(size_t(at));
                                                return layout ? uint32_t(layout->segments.size()) : 0;
                                            })},
        {"vo_layout_top_left_x", of_segments(&vout_segment::top_left_x)},
        {"vo_layout_top_left_y", of_segments(&vout_segment::top_left_y)},
        {"vo_layout_width", of_segments(&vout_segment::width)},
        {"vo_layout_height", of_segments(&vout_segment::height)},
        {"vo_layout_title_x", of_segments(&vout_segment::title_x)},
        {"vo_layout_title_y", of_segments(&vout_segment::title_y)},
        {"vo_max_modes", sv_get([] { return uint32_t(modes.size()); })},
        {"vo_max_layouts_per_config", sv_get([] { return uint32_t(MAX_LAYOUTS); })},
        {"vo_max_segs_per_layout", sv_get([] { return uint32_t(MAX_LAYOUT_SEGMENTS); })},
        {"vo_max_vout_configs", sv_get([] { return uint32_t(MOST_MODES); })},
        {"vo_selected_config", selected, sv_within(0, int64_t(count) - 1),
         has_file ? SV_NO_STORE : sv_flag(0), SV_MAY_WAIT,
         [=] {
             show_names();
             write_selection();
         }},
        {"vo_selected_config_str", mode_names, SV_NO_STORE, SV_MAY_WAIT,
         [=](int monitor) {
             selected[size_t(monitor)] = mode_named(mode_names.get(monitor));
             show_names();
             write_selection();
             sysvar_changed("vo_selected_config");
         }},
        {"vo_selected_layout_str", layout_names},
        {"vo_active_config", active, SV_READ_ONLY},
        {"vo_hdmi_connected", sv_get([] { return uint32_t(hdmi_get_state()); })},
        {"vo_horizontal_snap", snap, 8},
    });
}

} // namespace

vout_size video_mode_size(int32_t mode) {
    static constexpr vout_size sizes[] = {{720, 576},  {720, 480},   {720, 576},   {720, 480},  {720, 576},
                                          {1280, 720}, {1920, 1080}, {1920, 1080}, {640, 480},  {800, 480},
                                          {800, 600},  {1024, 768},  {1280, 1024}, {1600, 1200}};
    if (mode == VIDEO_SAFE && cal_data_in_force().video_standard != 0) {
        mode = VIDEO_480P;
    }
    return sizes[size_t(mode) < std::size(sizes) ? size_t(mode) : 0];
}

// Pixels come in pairs: an edge left of the middle moves out to the left, one right of it to the right.
pixel_area vout_segment_area(const vout_config& config, const vout_segment& segment) {
    const vout_size screen = video_mode_size(config.mode);
    const auto within = [](int64_t place) {
        return int(std::clamp<int64_t>(place, INT32_MIN / 4, INT32_MAX / 4));
    };
    const auto edge = [&](int64_t x) { return within(x <= screen.width / 2 ? x & ~1 : (x + 1) & ~1); };
    const int64_t x = int64_t(config.start_pixel) + segment.top_left_x;
    const int left = edge(x), top = within(int64_t(config.start_line) + segment.top_left_y);
    return common_area({0, 0, screen.width, screen.height},
                       {left, top, edge(x + segment.width) - left, within(segment.height)});
}

void voutconfig_init() {
    add_built_in_modes();
    const uint32_t high = mode_named(USUAL_MODE);
    written.fill(UINT32_MAX);
    selected[0] = safe_mode() ? 0 : high;
    active[0] = high; // until the selection is known
    if (!safe_mode()) {
        read_modes_file();
        has_file = read_selection(SELECTION_FILE);
        if (!has_file && read_selection("/nvrdrive/ETC/vo_conf.dat")) {
            has_file = true;
            write_selection();
        }
    }
    for (auto& mode : selected) {
        if (mode >= modes.size()) {
            log_printf(LOG_DEBUG,
                       "VOUTCONFIG: Selected vo mode is out of bounds (%u vs %zu). Forcing it to safe.\n",
                       mode.load(), modes.size() - 1);
            mode = 0;
        }
    }
    publish();
    factory_reset.listen(delete_selection);
}

void voutconfig_activate() {
    for (size_t monitor = 0; monitor < MAX_MONITORS; ++monitor) {
        active[monitor] = selected[monitor].load();
    }
    const output_mode& wanted = modes[active[0]];
    if (!safe_mode() && !shows_anything(wanted)) { // such as what an unknown name has selected
        errlog_printf("The monitor shows \"%s\", since \"%s\" has no visible place", USUAL_MODE,
                      wanted.name.c_str());
        active[0] = mode_named(USUAL_MODE);
    }
}

vout_config voutconfig_get_config(int monitor) {
    return modes[active[size_t(monitor)]].config;
}

const vout_layout* voutconfig_get_layout(int monitor, int layout) {
    return layout_at(active[size_t(monitor)], size_t(layout));
}
