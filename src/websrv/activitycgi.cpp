#include "websrv/activitycgi.h"

#include "base/format.h"
#include "base/text.h"
#include "hub/cgi.h"
#include "store/reading.h"

#include <algorithm>
#include <optional>

namespace {

constexpr int MOST_LISTED = 100000;
constexpr size_t ROWS = 16;

constexpr web_argument asked[] = {
    {"time", "0"},
    {"range", "2147483647"},
    {"format", "js"},
    {"listlength", "100"},
    {"cammask", "000000000000FFFF"},
    {"actmask"},
    {"dwell", "5"},
    {"state", "ON"},
};

using cell_rows = std::array<uint16_t, ROWS>;

// 16 rows of four hexadecimal digits each, also as pictures have them: "0x0FF0,0x0000,..."
std::optional<cell_rows> read_cells(std::string text) {
    cell_rows rows;
    rows.fill(0xFFFF);
    if (text.empty()) {
        return rows;
    }
    for (size_t at; (at = text.find("0x")) != text.npos;) {
        text.erase(at, 2);
    }
    std::erase(text, ',');
    if (text.size() != ROWS * 4) {
        return {};
    }
    for (size_t row = 0; row < ROWS; ++row) {
        const auto cells = whole_number<uint16_t>(std::string_view(text).substr(row * 4, 4), 16);
        if (!cells) {
            return {};
        }
        rows[row] = *cells;
    }
    return rows;
}

struct stretch {
    int camera;
    int32_t from;
    int32_t to;
    int utc_offset; // minutes
};

struct activity_search {
    int32_t from;
    int32_t to;
    mask64 cameras;
    cell_rows cells;
    bool moving;
    int32_t dwell;
    size_t most;

    bool wants(const index_info& picture) const {
        bool active = false;
        for (size_t row = 0; row < ROWS; ++row) {
            active = active || picture.activity[row] & cells[row];
        }
        return active == moving;
    }
};

class stretch_list {
  public:
    explicit stretch_list(const activity_search& search) : search(search) {}

    void add(const stretch& next) {
        if (stretch* before = open_at(next.camera, next.from)) {
            before->from = std::min(before->from, next.from);
            before->to = std::max(before->to, next.to);
        } else if (all.size() < search.most) {
            all.push_back(next);
            latest[size_t(next.camera)] = all.size();
        }
    }

    bool is_complete(int32_t time) { // whatever comes from then on
        bool open = all.size() < search.most;
        for (const int camera : search.cameras) {
            open = open || open_at(camera, time);
        }
        return !open;
    }

    std::vector<stretch> all;

  private:
    stretch* open_at(int camera, int32_t time) {
        const size_t number = latest[size_t(camera)];
        stretch* last = number > 0 ? &all[number - 1] : nullptr;
        return last && int64_t(time) - last->to <= search.dwell ? last : nullptr;
    }

    const activity_search& search;
    std::array<size_t, 65> latest = {}; // of each camera, from 1; 0: none
};

// A camera may be recorded in both domains.
std::vector<stretch> find_activity(const activity_search& search) {
    std::vector<stretch> found;
    for (const auto domain : {domain_selector::primary, domain_selector::secondary}) {
        stretch_list list(search);
        fs_find_selected_cams(domain, search.from, search.to, search.cameras, [&](const index_info& picture) {
            if (search.wants(picture)) {
                list.add({picture.camera, picture.time, picture.time, picture.utc_offset});
            }
            return !list.is_complete(picture.time);
        });
        std::ranges::move(list.all, std::back_inserter(found));
    }
    std::ranges::stable_sort(found, {}, &stretch::from);
    stretch_list joined(search);
    for (const stretch& next : found) {
        joined.add(next);
    }
    return joined.all;
}

std::string lines_of(const std::vector<stretch>& found) {
    std::string lines;
    int number = 0;
    for (const stretch& one : found) {
        lines += strprintf("%d, %d, %d, %d, %d\n", ++number, one.camera, one.from, one.utc_offset * 60,
                           one.to - one.from + 1);
    }
    return lines;
}

std::string script_of(const std::vector<stretch>& found) {
    std::string script =
        "var activity_data = new activity_data_array();\r\n"
        "function activity_data_entry(camera, time, utc_offset, duration)\r\n"
        "{\r\n this.camera = camera;\r\n this.time = time;\r\n this.utc_offset = utc_offset;\r\n"
        " this.duration = duration;\r\n return this;\r\n}\r\n"
        "function activity_data_array()\r\n{\r\n";
    int number = 0;
    for (const stretch& one : found) {
        script += strprintf("\tthis[%d] = new activity_data_entry(%d, %d, %d, %d);\r\n", ++number, one.camera,
                            one.from, one.utc_offset * 60, one.to - one.from + 1);
    }
    return script + strprintf("\tthis.length = %d;\r\n\treturn this;\r\n}\r\n", number);
}

int list_activity(web_answer& to, const web_query<asked>& ask) {
    const auto cells = read_cells(ask["actmask"]);
    if (!cells) {
        return to.text("\"actmask\" has 16 rows of four hexadecimal digits each.\r\n", 400);
    }
    const auto from = int32_t(ask.number("time", 0, INT32_MAX));
    const activity_search search = {
        .from = from,
        .to = int32_t(std::min<int64_t>(from + ask.number("range", 0, INT32_MAX), INT32_MAX)),
        .cameras = ask.mask("cammask") & to.client().replay_cameras,
        .cells = *cells,
        .moving = str_icmp(ask["state"], "OFF") != 0,
        .dwell = int32_t(ask.number("dwell", 0, 86400)),
        .most = size_t(ask.number("listlength", 0, MOST_LISTED)),
    };
    const std::vector<stretch> found = find_activity(search);
    return ask["format"] == "js" ? to.script(script_of(found)) : to.text(lines_of(found));
}

} // namespace

void activity_cgi_init() {
    web_cgi_register("activity.cgi", list_activity, cgi_effect::reads);
}
