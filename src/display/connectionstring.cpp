#include "display/connectionstring.h"

#include "base/number.h"
#include "base/text.h"
#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::string_view OLD_STYLE = "slaveip=";
constexpr size_t LONGEST = 255;
constexpr size_t LONGEST_LOGIN = 31;
constexpr uint32_t THIS_MACHINE = 0x7F000001;

constexpr struct {
    std::string_view function;
    source_type type;
    bool only_here;
} types[] = {{"imgtext.cgi", SOURCE_LOCAL_LIVE, false},
             {"display_pic.cgi", SOURCE_REMOTE_LIVE, false},
             {"replay_pic.cgi", SOURCE_LOCAL_REPLAY, true},
             {"replay_pic.cgi", SOURCE_REMOTE_REPLAY, false}};

bool leads_here(std::string_view url) {
    uint32_t address = 0;
    const std::string host(url.substr(0, url.find_first_of(":/")));
    return net_resolve_here(host.c_str(), address) && address == THIS_MACHINE;
}

source_type type_of(std::string_view url) {
    const auto found = std::ranges::find_if(types, [url](const auto& row) {
        return url.find(row.function) != url.npos && (!row.only_here || leads_here(url));
    });
    return found == std::end(types) ? SOURCE_NONE : found->type;
}

struct login_text {
    std::string_view host, user, password, rest; // behind the comma
    bool complete;
};

login_text split_login(std::string_view text) {
    const size_t comma = text.find(',');
    const std::vector<std::string_view> words = str_split(text.substr(0, comma), ";");
    const std::string_view rest = comma == text.npos ? "" : text.substr(comma + 1);
    // Up to the comma, so that no part of one with a semicolon is shown, though such a login isn't complete
    const std::string_view password =
        words.size() > 2 ? text.substr(0, comma).substr(size_t(words[2].data() - text.data())) : "";
    return {words[0], words.size() > 1 ? words[1] : "", password, rest,
            comma != text.npos && (words.size() == 1 || words.size() == 3)};
}

// Takes the camera out of the question. What follows it stays.
std::optional<segment_source> choose_camera(std::string url) {
    if (url.find("dwell=") != url.npos) {
        return segment_source{type_of(url), url.substr(0, url.find(';')), 0, {}};
    }
    for (const std::string_view key : {"?cam=", "&cam=", "?seq=", "&seq="}) {
        const size_t at = url.find(key);
        if (at == url.npos) {
            continue;
        }
        const std::string_view value = std::string_view(url).substr(at + key.size());
        const bool is_mask = key[1] == 's';
        const std::optional<uint64_t> number = leading_number<uint64_t>(value, is_mask ? 16 : 10);
        if (!number || (is_mask && *number == 0) || *number > UINT32_MAX) {
            return {};
        }
        const int camera = is_mask ? std::countr_zero(*number) + 1 : int(std::min<uint64_t>(*number, 1000));
        const size_t end = std::min(url.find('&', at + 1), url.size());
        const bool is_first = key[0] == '?';
        url.erase(at + is_first, end - at - is_first + (is_first && end < url.size()));
        return segment_source{type_of(url), url, camera, {}};
    }
    return {};
}

} // namespace

std::optional<named_login> connection_login(std::string_view text) {
    if (!text.starts_with(OLD_STYLE)) {
        return {};
    }
    const login_text parts = split_login(text.substr(OLD_STYLE.size()));
    return parts.password.empty() ? std::nullopt
                                  : std::optional<named_login>({parts.host, parts.user, parts.password});
}

std::optional<segment_source> dissect_connection(std::string_view text, std::string_view command, int monitor,
                                                 int segment) {
    if (text.empty() || text.starts_with(',')) {
        return segment_source();
    }
    const auto refuse = [=](const char* why) {
        log_printf(LOG_DEBUG, "VOUTPUT2: dissect_connection (%d/%d), %s\n", monitor, segment, why);
        return std::nullopt;
    };
    std::string url(text), user;
    if (text.starts_with(OLD_STYLE)) {
        const login_text parts = split_login(text.substr(OLD_STYLE.size()));
        if (!parts.complete) {
            return refuse("missing [,]");
        }
        if (parts.user.size() > LONGEST_LOGIN || parts.password.size() > LONGEST_LOGIN) {
            return refuse("username or password string too long");
        }
        user = parts.user;
        url = str_copy_lower(std::string(parts.host) + "/" + std::string(command) + std::string(parts.rest));
    }
    if (url.size() > LONGEST) {
        return refuse("strings are too long");
    }
    std::optional<segment_source> source = choose_camera(std::move(url));
    if (!source) {
        return refuse("no seq or cam parameter found in connection string");
    }
    source->user = user;
    if (source->type == SOURCE_LOCAL_LIVE && source->camera > MAX_CAMERAS) {
        source->camera -= MAX_CAMERAS;
    }
    if (source->type == SOURCE_NONE || source->camera > MAX_CAMERAS) {
        return refuse("no such source");
    }
    return source;
}
