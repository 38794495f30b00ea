#include "gps/tracklog.h"

#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "gps/gps.h"
#include "gps/routetracking.h"
#include "hub/cgi.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/addtext.h"
#include "recording/textsearch.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <limits>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr double STANDING = 5; // knots and below; a file has no lines then
constexpr size_t MOST_WAITING = 1000;

std::atomic<int32_t> create_track, line_period, line_distance;

std::mutex lock;
std::deque<std::string> lines; // that nobody has written yet
soon_task& writer = *new soon_task;

std::string file_head() {
    return "H  SOFTWARE NAME & VERSION\r\nI  " + config.product_name + " " + config.version +
           "\r\nS DateFormat=dd/mm/yyyy\r\nS Units=N,F\r\nS SymbolSet=1\r\n\r\nH R DATUM\r\n"
           "M E WGS 84 100 0.0000000E+00 0.0000000E+00 0 0 0\r\n\r\nH  COORDINATE SYSTEM\r\n"
           "U  LAT LON DEG\r\n\r\nF,Latitude,Longitude,Date,Time,S,knots,feet,time\r\n";
}

std::string elapsed_text(int64_t seconds) {
    return strprintf("%02d:%02d:%02d", int(seconds / 3600), int(seconds / 60 % 60), int(seconds % 60));
}

// The receiver's thread makes the lines.

struct running_track {
    bool begun = false;
    os_clock::time_point start;
    os_clock::time_point last_line;
} track;

int64_t seconds_since(os_clock::time_point time) {
    return std::chrono::duration_cast<std::chrono::seconds>(os_clock::now() - time).count();
}

bool line_is_due(double speed) {
    if (!config.text_search && speed <= STANDING) {
        return false;
    }
    if (line_period > 0 && seconds_since(track.last_line) >= line_period) {
        track.last_line = os_clock::now();
        return true;
    }
    return line_distance > 0 && gps_distance_since_report() > line_distance;
}

void take_fix(const gps_fix& fix) {
    if (create_track == 0) {
        return;
    }
    const gps_rmc_t& record = fix.record;
    const bool begins = !std::exchange(track.begun, true);
    if (begins) {
        track.start = track.last_line = os_clock::now();
    } else if (!line_is_due(double(record.speed))) {
        return;
    }
    const std::string rest = begins ? "1,Start track"
                                    : strprintf("0,%.1f,0,%s", double(record.speed),
                                                elapsed_text(seconds_since(track.start)).c_str());
    const std::string line =
        strprintf("T,%f,%f,%s,%s", gps_parse_coord(fix.latitude, char(record.latitude_heading)),
                  gps_parse_coord(fix.longitude, char(record.longitude_heading)),
                  local_time_text(time_current_secs(), "%d/%m/%Y,%X").c_str(), rest.c_str());
    {
        std::lock_guard guard(lock);
        if (lines.size() < MOST_WAITING) {
            lines.push_back(line);
        }
    }
    writer.run_soon();
}

// And a thread of their own writes them.

bool append(const std::string& path, const std::string& text) {
    const int file = sys::open(path.c_str(), sys::open_write | sys::open_create | sys::open_append);
    const bool written = file >= 0 && sys::write(file, text.data(), text.size()) == ssize_t(text.size());
    return file >= 0 && sys::close(file) == 0 && written;
}

// A file for each start of the unit
bool write_to_file(const std::string& line) {
    static std::string path;
    if (path.empty()) {
        const std::string wanted = local_time_text(time_current_secs(), "/datadrive/data/%d%b%Y/%H%M.dat");
        if (fs_mktree(wanted.c_str()) != 0 || !write_whole_file(wanted.c_str(), file_head())) {
            log_printf(LOG_DEBUG, "GPS: failed to create track file %s\n", wanted.c_str());
            return false;
        }
        path = wanted;
    }
    return append(path, line + "\r\n");
}

soon_task::duration write_lines() {
    for (;;) {
        std::unique_lock guard(lock);
        if (lines.empty()) {
            return soon_task::DONE;
        }
        const std::string line = lines.front();
        guard.unlock();
        if (config.text_search) {
            aux_text(TEXT_CHANNEL_GPS, line + "\r\n");
        } else if (!write_to_file(line)) {
            return std::chrono::seconds(10);
        }
        guard.lock();
        lines.pop_front();
    }
}

// Extraction

// A folder below "data" may be named, and nothing outside it.
bool is_safe_name(const std::string& name) {
    const std::vector<std::string_view> parts = str_split(name, "/\\");
    return std::ranges::none_of(name, is_control) && std::ranges::find(parts, "..") == parts.end();
}

// Makes the lines one track or more, each with the time since its start.
class track_file {
  public:
    explicit track_file(int file) : file(file) {}

    bool add(std::string_view found) {
        const std::string line(found.substr(0, found.find_first_of("\r\n")));
        bool begins = false;
        const int64_t time = gps_track_line_time(line, begins);
        std::vector<std::string> fields;
        for (const std::string_view field : str_split(line, ",")) {
            fields.emplace_back(field);
        }
        constexpr size_t START_FLAG = 5, ELAPSED = 8;
        if (count == 0 && !begins && fields.size() > START_FLAG) {
            fields.resize(START_FLAG);
            fields.insert(fields.end(), {"1", "Start track"});
        }
        if (count == 0 || begins) {
            start = time;
        } else if (fields.size() > ELAPSED) {
            fields[ELAPSED] = elapsed_text(std::max<int64_t>(time - start, 0));
        }
        std::string text = count++ == 0 ? file_head() : "";
        for (const std::string& field : fields) {
            text += field + (&field == &fields.back() ? "\r\n" : ",");
        }
        return sys::write(file, text.data(), text.size()) == ssize_t(text.size());
    }

    int lines() const { return count; }

  private:
    const int file;
    int count = 0;
    int64_t start = 0;
};

constexpr web_argument asked[] = {{"mode", "1"},
                                  {"gps_name", "gps.txt"},
                                  {"data_name", "vehicle.csv"},
                                  {"time", "0"},
                                  {"duration", "3600"}};

int vehicle_log(web_answer& to, const web_query<asked>& ask) {
    const std::string& name = ask["gps_name"];
    if (!is_safe_name(name)) {
        return 400;
    }
    const int count = gps_extract_track(int32_t(ask.number("time", 0, INT32_MAX)),
                                        int32_t(ask.number("duration", -INT32_MAX, INT32_MAX)), name);
    return to.text(std::to_string(count) + "\r\n");
}

} // namespace

void track_log_init() {
    create_sysvars<SV_SYSTEM>({
        {"gps_create_track", create_track, 0},
        {"gps_trk_period", line_period, 5},
        {"gps_trk_distance", line_distance, 0},
    });
    web_cgi_register("vehiclelog.cgi", vehicle_log);
}

void track_log_start() {
    gps_fixed.listen(take_fix);
    writer.start("GPS_LOG", write_lines);
}

int64_t gps_track_line_time(const std::string& line, bool& begins_track) {
    std::tm time = {};
    int flag = 0;
    const int fields =
        std::sscanf(line.c_str(), "T,%*f,%*f,%d/%d/%d,%d:%d:%d,%d", &time.tm_mday, &time.tm_mon,
                    &time.tm_year, &time.tm_hour, &time.tm_min, &time.tm_sec, &flag);
    begins_track = flag == 1;
    time.tm_mon -= 1;
    time.tm_year -= 1900;
    const int64_t seconds = timegm(&time);
    return fields >= 6 && time.tm_year >= 3 && time.tm_year <= 137 ? seconds : -1;
}

int gps_extract_track(int32_t start, int32_t seconds, const std::string& name) {
    if (!config.text_search || !is_safe_name(name)) {
        return 0;
    }
    const std::string path = "/datadrive/data/" + (name.empty() ? "gps.dat" : name);
    const int file = fs_mktree(path.c_str()) != 0
                         ? -1
                         : sys::open(path.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        log_printf(LOG_DEBUG, "GPS: failed to create output track file %s\n", path.c_str());
        return 0;
    }
    track_file output(file);
    const int64_t end = std::min<int64_t>(int64_t(start) + std::abs(int64_t(seconds)), INT32_MAX);
    const text_search wanted = {start, int32_t(end), "T,*"};
    const text_search_report report =
        text_visit(wanted, mask64::only(TEXT_CHANNEL_GPS + 1),
                   [&](const found_text& found, text_place) { return output.add(found.line); });
    log_printf(LOG_DEBUG, "GPS: %d partititions (%d bytes) searched , %d matches found\n", report.blocks,
               int(report.bytes), output.lines());
    return sys::close(file) == 0 ? output.lines() : 0;
}
