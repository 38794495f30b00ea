#include "websrv/webrealm.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "os/log.h"

#include <algorithm>
#include <charconv>
#include <deque>

namespace {

std::atomic<int32_t> show_matching = 0;

std::deque<web_realm> realms; // filled at the start, only read afterwards

web_realm& get_realm(std::string_view name) {
    const auto found = std::ranges::find(realms, name, &web_realm::name);
    if (found != realms.end()) {
        return *found;
    }
    web_realm& realm = realms.emplace_back();
    realm.name = name.substr(0, 128);
    return realm;
}

// "1-3,8": camera numbers from 1 and ranges
uint64_t read_cameras(std::string_view text) {
    uint64_t mask = 0;
    unsigned from = 0;
    while (!text.empty()) {
        if (text[0] < '0' || text[0] > '9') {
            from = text[0] == '-' ? from : 0;
            text.remove_prefix(1);
            continue;
        }
        unsigned number = 0;
        const char* end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
        text.remove_prefix(size_t(end - text.data()));
        for (unsigned camera = from ? from : number; camera >= 1 && camera <= std::min(number, 64u);
             ++camera) {
            mask |= uint64_t(1) << (camera - 1);
        }
        from = number;
    }
    return mask;
}

// Functions are known by their bare names, wherever a page calls them.
std::string object_pattern(std::string_view value) {
    std::string pattern = str_copy_lower(value);
    pattern.erase(0, std::min(pattern.find_first_not_of("/\\"), pattern.size()));
    const size_t function = pattern.find(".cgi");
    if (function != std::string::npos) {
        pattern.erase(0, pattern.rfind('/', function) + 1);
        pattern.erase(0, pattern.starts_with("zq_") ? 3 : 0);
    }
    return pattern;
}

void read_object(web_realm& realm, std::string_view value) {
    value = value.substr(0, value.find_first_of(" \t\r\n"));
    if (value == "cgi") {
        realm.cgi = true;
    } else if (value == "root") {
        realm.root = true;
    } else if (!value.empty()) {
        realm.objects.push_back(object_pattern(value));
    }
}

void read_section(const text_section& section) {
    for (const section_line& line : section.lines) {
        if (line.has("object")) {
            read_object(get_realm(section.name), line.value);
        } else if (line.has("live_cams")) {
            get_realm(section.name).live_cams = read_cameras(line.value);
        } else if (line.has("replay_cams")) {
            get_realm(section.name).replay_cams = read_cameras(line.value);
        }
    }
}

bool same_piece(std::string_view pattern, std::string_view text, size_t& literal) {
    literal = 0;
    size_t at = 0;
    for (size_t i = 0; i < pattern.size(); ++i, ++at) {
        if (at >= text.size()) {
            return false;
        }
        if (pattern[i] == '?') {
            continue;
        }
        i += pattern[i] == '\\' && i + 1 < pattern.size() && pattern[i + 1] == '?';
        if (pattern[i] != text[at]) {
            return false;
        }
        ++literal;
    }
    return true;
}

size_t piece_length(std::string_view pattern) {
    size_t length = pattern.size();
    for (size_t i = 0; i + 1 < pattern.size(); ++i) {
        length -= pattern[i] == '\\' && pattern[i + 1] == '?';
    }
    return length;
}

// A pattern also covers what lies below the object that it names.
size_t pattern_score(const std::string& pattern, std::string_view text) {
    const size_t query = text.find('?');
    size_t count = 0;
    if (web_pattern_match(pattern, text, count, query)) {
        return count;
    }
    for (const char* behind : {"\\\\*", "/*", "\\?*", "&*", "[*"}) {
        if (web_pattern_match(pattern + behind, text, count, query)) {
            return count;
        }
    }
    return 0;
}

size_t realm_score(const web_realm& realm, const web_object& object, std::string_view whole) {
    if (realm.cgi && object.is_function) {
        return object.path.size();
    }
    if (realm.root) {
        return std::max<size_t>(object.path.size(), 1);
    }
    size_t best = 0;
    for (const std::string& pattern : realm.objects) {
        best = std::max(best, pattern_score(pattern, whole));
    }
    return best;
}

std::string_view next_argument(std::string_view& query) {
    const std::string_view argument = query.substr(0, query.find('&'));
    query.remove_prefix(std::min(argument.size() + 1, query.size()));
    return argument;
}

} // namespace

void web_realm_sysvars_init() {
    create_sysvar(SV_NETWORK, {"realm_idebug", show_matching, 0, SV_NO_STORE});
}

void web_realm_read(const std::string& path) {
    std::vector<text_section> sections;
    if (!read_section_file((path + ".ini").c_str(), sections) && !read_section_file(path.c_str(), sections)) {
        log_printf(LOG_ERROR, "REALM: Couldn't open realm database file %s\n", path.c_str());
    }
    web_realm_set(sections);
}

void web_realm_set(std::span<const text_section> sections) {
    realms.clear();
    for (const text_section& section : sections) {
        if (!section.name.empty()) {
            read_section(section);
        }
    }
    if (realms.empty()) { // the file is lost or damaged: that opens nothing
        get_realm("Web").root = true;
    }
}

bool web_pattern_match(std::string_view pattern, std::string_view text, size_t& count, size_t begin_limit) {
    if (pattern.find_first_of("*?") == std::string_view::npos) {
        count = pattern.size();
        return text.find(pattern) < std::min(begin_limit, text.size() + 1);
    }
    count = 0;
    size_t from = 0;
    bool anchored = true; // the piece must stand exactly where the last one ended
    while (true) {
        const size_t star = pattern.find('*');
        const std::string_view piece = pattern.substr(0, star);
        const bool last = star == std::string_view::npos;
        const size_t length = piece_length(piece);
        const size_t latest = text.size() >= length ? text.size() - length : 0;
        size_t at = last && !anchored ? std::max(from, latest) : from;
        size_t literal = 0;
        while (!same_piece(piece, text.substr(at), literal)) {
            if (anchored || last || ++at > latest) {
                return false;
            }
        }
        if (count == 0 && literal > 0 && at >= begin_limit) {
            return false;
        }
        count += literal;
        from = at + length;
        if (last) {
            return from == text.size();
        }
        pattern.remove_prefix(star + 1);
        anchored = false;
    }
}

realm_answer web_realm_best(const web_object& object, const auth_request& request) {
    const std::string whole = str_copy_lower(object.whole);
    realm_answer best;
    size_t best_score = 0;
    bool only_local = false;
    if (login_required(login_kind::web) == login_state::unreadable) {
        best.auth.result = auth_result::forbidden;
        return best;
    }
    for (const web_realm& realm : realms) {
        const size_t score = realm_score(realm, object, whole);
        if (score == 0 || score <= best_score) {
            continue;
        }
        auth_answer answer = check_auth(realm.name, request);
        if (answer.wrong_place) {
            only_local |= request.peer != 0x7F000001;
            continue;
        }
        best = {&realm, std::move(answer)};
        best_score = score;
        if (show_matching) {
            log_printf(LOG_DEBUG, "REALM: best matching realm is now %s, with auth_type %d\n",
                       realm.name.c_str(), best.auth.type);
        }
    }
    if (!best.realm && only_local) {
        best.auth.result = auth_result::forbidden;
    }
    return best;
}

camera_use camera_use_of(std::string_view function) {
    const auto contains = [&](const char* name) { return function.find(name) != std::string_view::npos; };
    return contains("display_pic") || contains("vmd_pic") ? camera_use::live
           : contains("replay_pic")                       ? camera_use::replay
                                                          : camera_use::none;
}

uint64_t web_realm_limit_cams(std::string& query, camera_use use, uint64_t allowed) {
    if (use == camera_use::none) {
        return ALL_CAMERAS;
    }
    uint64_t wanted = 0;
    bool named = false;
    std::string others;
    for (std::string_view rest = query; !rest.empty();) {
        const std::string_view sent = next_argument(rest);
        const std::string argument = http_url_decode(sent);
        if (str_nicmp(argument, "CAM=", 4) == 0) {
            const int camera = std::atoi(argument.c_str() + 4);
            wanted |= camera >= 1 && camera <= 64 ? uint64_t(1) << (camera - 1) : 0;
            named |= camera != 0;
        } else if (str_nicmp(argument, "SEQ=", 4) == 0) {
            const uint64_t mask = std::strtoull(argument.substr(4, 16).c_str(), nullptr, 16);
            wanted |= mask;
            named |= mask != 0;
        } else {
            others += (others.empty() ? "" : "&") + std::string(sent);
        }
    }
    if (!named) {
        wanted = use == camera_use::live ? 1 : ALL_CAMERAS;
    }
    const uint64_t left = wanted & allowed;
    if (allowed != ALL_CAMERAS) { // always: the function must not read the old text in another way
        query = others + strprintf("%sseq=%08x%08x&cam=0", others.empty() ? "" : "&", uint32_t(left >> 32),
                                   uint32_t(left));
    }
    return left;
}
