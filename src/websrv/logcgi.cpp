#include "websrv/logcgi.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/descriptor.h"
#include "fs/fileapi.h"
#include "hub/cgi.h"
#include "logs/seclog.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <ctime>
#include <iterator>
#include <optional>
#include <vector>

namespace {

constexpr int MOST_LINES = 16384;
constexpr int FLUSH_MS = 1000;

using log_lines = std::vector<std::string>;

// "var NAME = new NAME_array();", whose elements from 1 on have the lines as their "entry"
std::string script_of(const std::string& name, const log_lines& lines) {
    std::string script = "var " + name + " = new " + name + "_array();\r\nfunction " + name +
                         "_entry( text )\r\n{\r\n this.entry = text;\r\n return this;\r\n}\r\nfunction " +
                         name + "_array()\r\n{\r\n\tthis.length = 0;\r\n";
    for (size_t i = 0; i < lines.size(); ++i) {
        script += strprintf("\tthis[%zu] = new %s_entry(\"%s\" );\r\n", i + 1, name.c_str(),
                            script_encode(lines[i]).c_str());
    }
    return script + strprintf("\tthis.length = %zu;\r\n\treturn this;\r\n}\r\n", lines.size());
}

int send_lines(web_answer& to, const std::string& format, const char* name, const log_lines& lines) {
    if (format == "js") {
        return to.script(script_of(name, lines));
    }
    std::string text;
    for (const std::string& line : lines) {
        text += line + "\r\n";
    }
    return to.text(text);
}

constexpr web_argument security[] = {{"format", "text"}, {"start", "0"}, {"end", "0"}, {"n_records", "10"}};

int security_log(web_answer& to, const web_query<security>& ask) {
    const std::string& format = ask["format"];
    if (!to.client().sees_all) {
        return 403;
    }
    if (format != "text" && format != "js") {
        return to.text("");
    }
    return send_lines(to, format, "seclog_data",
                      seclog_lines_between(int32_t(ask.number("start", 0, INT32_MAX)),
                                           int32_t(ask.number("end", 0, INT32_MAX)),
                                           int(ask.number("n_records", 0, MOST_LINES))));
}

// The other logs are text files of lines, which carry their times in one of these ways.

std::optional<int64_t> time_at(const char* text) {
    for (const char* format :
         {"%a %b %d %H:%M:%S %Y", "%d %b %Y %H:%M:%S", "%b %d %Y %H:%M:%S", "%H:%M:%S on %d-%m-%Y"}) {
        tm parts = {};
        if (const char* rest = strptime(text, format, &parts)) {
            std::string_view offset = rest; // in hundredths of an hour: " +0550" or " (+0550)"
            offset.remove_prefix(std::min(offset.find_first_not_of(" ("), offset.size()));
            const std::optional<int> told = leading_number(offset);
            return told ? timegm(&parts) - int64_t(*told) * 36 : utc_of_local(timegm(&parts));
        }
    }
    return {};
}

std::optional<int64_t> time_of(const std::string& line) {
    std::optional<int64_t> time = time_at(line.c_str());
    for (const char* mark : {" at ", " @ "}) {
        for (size_t at = line.find(mark); !time && at != line.npos; at = line.find(mark, at + 1)) {
            time = time_at(line.c_str() + at + std::char_traits<char>::length(mark));
        }
    }
    return time;
}

// Newest first
log_lines files_of(const std::string& log) {
    static const struct {
        const char* log;
        log_lines files;
    } logs[] = {
        {"log", {"log.txt", "bak.txt"}},
        {"arc_log", {"arc_log.txt"}},
        {"connect", {"connect.txt", "connect_bak.txt"}},
        {"access", {"access.txt", "access_bak.txt"}},
        {"security", {"security.txt", "security_bak.txt"}},
        {"startup", {"startup.txt", "startup_bak.txt"}},
    };
    log_lines days;
    if (log == "user-log") {
        FS_DSTAT found;
        for (int error = fs_findfirst(found, "/logdrive/logs/user-log-*.txt"); error == 0;
             error = fs_findnext(found)) {
            days.push_back(found.name);
        }
        fs_findclose(found);
        std::ranges::sort(days, std::greater());
        return days;
    }
    const auto row = std::ranges::find(logs, log, [](const auto& entry) { return std::string(entry.log); });
    return row == std::end(logs) ? log_lines() : row->files;
}

void keep_latest(size_t most, log_lines& lines) {
    lines.erase(lines.begin(), lines.end() - int64_t(std::min(most, lines.size())));
}

struct line_filter {
    int64_t from;
    int64_t to;
    std::string text;
    size_t most;

    // A line without a time has that of the one before it.
    void choose(std::string_view lines, int64_t& time, log_lines& chosen) const {
        while (!lines.empty()) {
            const std::string line(str_trimmed(lines.substr(0, lines.find('\n'))));
            lines.remove_prefix(std::min(lines.find('\n'), lines.size() - 1) + 1);
            time = time_of(line).value_or(time);
            const bool has_text = !std::ranges::search(line, text, {}, lower_case).empty() || text.empty();
            if (!line.empty() && time >= from && time <= to && has_text) {
                chosen.push_back(line);
            }
        }
    }

    // A busy day's log is large, so it is never in memory as a whole.
    log_lines latest_of(const std::string& path) const {
        const descriptor file(path, sys::open_read);
        log_lines chosen;
        std::string waiting;
        char piece[16384];
        int64_t time = 0;
        int64_t at = 0;
        for (int64_t size; (size = file.read(at, piece, sizeof piece)) > 0; at += size) {
            waiting.append(piece, size_t(size));
            const size_t whole = waiting.rfind('\n') + 1;
            choose(std::string_view(waiting).substr(0, whole), time, chosen);
            waiting.erase(0, whole);
            keep_latest(most, chosen);
        }
        choose(waiting, time, chosen);
        return chosen;
    }
};

constexpr web_argument event_log[] = {{"name", "unknown"}, {"time", "0"},         {"range", "2147483647"},
                                      {"format", "js"},    {"listlength", "100"}, {"text"}};

// The latest lines that fit, in the order in which they were written
int list_log(web_answer& to, const web_query<event_log>& ask) {
    const log_lines files = files_of(ask["name"]);
    if (!to.client().sees_all) {
        return 403;
    }
    if (files.empty()) {
        return 404;
    }
    errlog_lines.flush(FLUSH_MS);
    user_log_lines.flush(FLUSH_MS);
    const int64_t from = ask.number("time", INT32_MIN, INT32_MAX);
    const auto most = size_t(ask.number("listlength", 0, MOST_LINES));
    const line_filter filter = {from, from + ask.number("range", 0, INT32_MAX), str_copy_lower(ask["text"]),
                                most};
    log_lines lines;
    for (const std::string& file : files) {
        log_lines older = filter.latest_of("/logdrive/logs/" + file);
        older.insert(older.end(), std::make_move_iterator(lines.begin()),
                     std::make_move_iterator(lines.end()));
        lines = std::move(older);
        if (lines.size() >= most) {
            keep_latest(most, lines);
            break;
        }
    }
    return send_lines(to, ask["format"], "eventlog_data", lines);
}

} // namespace

void log_cgis_init() {
    web_cgi_register("seclog.cgi", security_log, cgi_effect::reads);
    web_cgi_register("eventlog.cgi", list_log, cgi_effect::reads);
}
