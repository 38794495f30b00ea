#include "websrv/textcgi.h"

#include "base/escape.h"
#include "base/format.h"
#include "hub/cgi.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "recording/textstore.h"
#include "store/reading.h"
#include "store/textblock.h"
#include "unit/unitclock.h"

#include <cstdio>
#include <ctime>
#include <memory>
#include <optional>
#include <vector>

namespace {

constexpr size_t LARGEST_BLOCK = 2 << 20;
constexpr int32_t CLOSING_TIME = 60; // seconds after its last picture, in which a partition still takes text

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
    return int32_t(std::clamp<int64_t>(timegm(&date) - safe_get_utc_offset(), 0, INT32_MAX));
}

class text_listing {
  public:
    text_listing(web_answer& answer, const web_query<asked>& ask)
        : to(answer), mode(ask["textmode"]), pattern(ask["text"]),
          most(ask.number("listlength", 0, INT32_MAX)), channels(ask.mask("textmask")) {
        wanted.from = time_of(ask["time"]);
        wanted.to = int32_t(
            std::min<int64_t>(wanted.from + std::abs(ask.number("range", -INT32_MAX, INT32_MAX)), INT32_MAX));
        wanted.pattern = pattern;
        const web_client& client = to.client();
        if (!client.sees_all) {
            channels = channels & (client.live_cameras | client.replay_cameras) & mask64::first(32);
        }
    }

    int send();

  private:
    bool wants_more() const { return matches < most && is_connected; }
    bool list_stored(read_control* control);
    bool list_block(std::string_view block, const read_control* control);
    std::string line_of(const found_text& found, int record, const read_control* control) const;

    web_answer& to;
    const std::string mode;
    const std::string pattern;
    const int64_t most;
    mask64 channels;
    text_search wanted;
    int64_t matches = 0;
    bool is_connected = true;
    int blocks = 0;
    size_t bytes = 0;
};

std::string text_listing::line_of(const found_text& found, int record, const read_control* control) const {
    const std::string line(found.line);
    if (mode == "timestamp") {
        return utc_time_text(found.time + found.utc_offset, "%d/%m/%y|%H:%M:%S") +
               strprintf("|%02d|", found.channel) + line;
    }
    if (mode != "event") {
        return line;
    }
    const std::string escaped = list_encode(line);
    if (!control) {
        return strprintf("%d, %d,%s, %d, %d, ,exists, %d, 0, 0, 0\n", int(matches), found.channel,
                         escaped.c_str(), found.time, found.utc_offset, record);
    }
    int realm, partition, entry;
    fs_get_read_position(control, realm, partition, entry);
    return strprintf("%d, %d, %s, %d, %d, %d, %d, %d\n", int(matches), found.channel, escaped.c_str(),
                     found.time, found.utc_offset, realm, partition, record);
}

// False when the block reaches beyond the time that is asked for.
bool text_listing::list_block(std::string_view block, const read_control* control) {
    ++blocks;
    bytes += block.size();
    found_text found;
    text_search_result result = TEXT_NOT_FOUND;
    for (int record = 0;
         wants_more() && (result = text_searchblock(block, wanted, record, found)) == TEXT_FOUND; ++record) {
        if (mask64_test(channels, unsigned(found.channel))) {
            ++matches;
            is_connected = to.write(line_of(found, record, control));
        }
    }
    return result != TEXT_PAST_RANGE;
}

// False when nothing behind these blocks can be wanted.
bool text_listing::list_stored(read_control* control) {
    const auto buffer = std::make_unique_for_overwrite<char[]>(LARGEST_BLOCK);
    while (wants_more()) {
        const int size = fs_read_textblock(control, buffer.get(), channels, LARGEST_BLOCK,
                                           std::max(wanted.from - CLOSING_TIME, 0), 0);
        if (size < 0) {
            return true;
        }
        if (!list_block({buffer.get(), size_t(size)}, control)) {
            return false;
        }
    }
    return false;
}

int text_listing::send() {
    const uint32_t start = timerfn_now();
    to.begin({"text/plain"});
    const std::unique_ptr<read_control, void (*)(read_control*)> control(fs_open_read(), fs_close_read);
    domain_selector domain = domain_selector::primary;
    if (fs_find_pic(control.get(), std::max(wanted.from - CLOSING_TIME, 0), -1, 0, &domain) <= 0) {
        log_printf(LOG_DEBUG, "ADDTEXT: failed to find picture at %d\n", wanted.from);
        to.write("No text found\n");
        return 200;
    }
    // What a partition takes meanwhile is found there.
    current_text current = text_read_current_block(domain_number::primary);
    uint32_t taken;
    bool may_have_more;
    do {
        taken = current.taken;
        may_have_more = list_stored(control.get());
        current = text_read_current_block(domain_number::primary);
    } while (may_have_more && current.taken != taken);
    if (may_have_more && !current.block.empty()) {
        list_block(current.block, nullptr);
    }
    log_printf(LOG_DEBUG, "ADDTEXT: %d partititions (%zu bytes) searched in %f secs, %d matches found\n",
               blocks, bytes, timerfn_elapsed(start) / 1000.0, int(matches));
    if (matches == 0) {
        to.write("No text found\n");
    }
    return 200;
}

int display_text(web_answer& to, const web_query<asked>& ask) {
    return text_listing(to, ask).send();
}

} // namespace

void text_cgi_init() {
    web_cgi_register("display_text.cgi", display_text, cgi_effect::reads);
}
