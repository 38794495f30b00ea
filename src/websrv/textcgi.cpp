#include "websrv/textcgi.h"

#include "base/escape.h"
#include "base/format.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "pictures/addtext.h"
#include "recording/textsearch.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <cstdio>
#include <ctime>

namespace {

constexpr web_argument asked[] = {{"time", "0"},         {"range", "2147483647"}, {"format", "js"},
                                  {"listlength", "100"}, {"text", "*"},           {"textmask", "ffff"},
                                  {"textmode", "raw"}};

// Seconds, or the local time as day/month/year|hour:minute:second
int32_t time_of(const std::string& text) {
    tm date = {};
    if (std::sscanf(text.c_str(), "%d/%d/%d|%d:%d:%d", &date.tm_mday, &date.tm_mon, &date.tm_year,
                    &date.tm_hour, &date.tm_min, &date.tm_sec) < 3) {
        return int32_t(std::clamp<int64_t>(leading_number<int64_t>(text).value_or(0), 0, INT32_MAX));
    }
    date.tm_mon -= 1;
    date.tm_year -= 1900;
    return int32_t(std::clamp<int64_t>(utc_of_local(timegm(&date)), 0, INT32_MAX));
}

std::string event_line(int number, const found_text& found, text_place place) {
    const std::string line = list_encode(found.line);
    if (place.partition.realm < 0) {
        return strprintf("%d, %d,%s, %d, %d, ,exists, %d, 0, 0, 0\n", number, found.channel, line.c_str(),
                         found.time, found.utc_offset, place.record);
    }
    return strprintf("%d, %d, %s, %d, %d, %d, %d, %d\n", number, found.channel, line.c_str(), found.time,
                     found.utc_offset, place.partition.realm, place.partition.file, place.record);
}

std::string timed_line(const found_text& found) {
    return utc_time_text(int64_t(found.time) + found.utc_offset, "%d/%m/%y|%H:%M:%S") +
           strprintf("|%02d|", found.channel) + std::string(found.line);
}

int display_text(web_answer& to, const web_query<asked>& ask) {
    const uint32_t start = timerfn_now();
    const std::string& mode = ask["textmode"];
    const int64_t most = ask.number("listlength", 0, INT32_MAX);
    text_search wanted = {.from = time_of(ask["time"]), .pattern = ask["text"]};
    const int64_t range = std::abs(ask.number("range", -INT32_MAX, INT32_MAX));
    wanted.to = int32_t(std::min<int64_t>(wanted.from + range, INT32_MAX));
    int matches = 0;
    to.begin({"text/plain"});
    const auto send = [&](const found_text& found, text_place place) {
        ++matches;
        return to.write(mode == "event"       ? event_line(matches, found, place)
                        : mode == "timestamp" ? timed_line(found)
                                              : std::string(found.line)) &&
               matches < most;
    };
    text_search_report report;
    if (most > 0) {
        report = text_visit(wanted, ask.mask("textmask") & visible_text_channels(to.client()), send);
    }
    log_printf(LOG_DEBUG, "ADDTEXT: %d partititions (%zu bytes) searched in %f secs, %d matches found\n",
               report.blocks, report.bytes, timerfn_elapsed(start) / 1000.0, matches);
    if (matches == 0) {
        to.write("No text found\n");
    }
    return 200;
}

} // namespace

void text_cgi_init() {
    web_cgi_register("display_text.cgi", display_text, cgi_effect::reads);
}

mask64 visible_text_channels(const web_client& client) {
    return client.sees_all ? mask64::first(TEXT_CHANNELS)
                           : (client.live_cameras | client.replay_cameras) & mask64::first(MAX_CAMERAS);
}
