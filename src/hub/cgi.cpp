#include "hub/cgi.h"

#include "base/escape.h"
#include "board/process.h"
#include "os/log.h"

#include <map>
#include <mutex>
#include <set>

namespace {

std::mutex rows_lock;
std::map<std::string, cgi_row, std::less<>> rows; // a row stays where it is

// What is wrong with a row, as the end of a sentence; null when nothing is
const char* fault_of(const cgi_row& row) {
    std::set<std::string_view> names;
    for (const web_argument& argument : row.asked) {
        if (!argument.name || !*argument.name || !argument.fallback || !names.insert(argument.name).second) {
            return "asks for an argument without a name or twice";
        }
    }
    return row.name.empty()          ? "has no name"
           : !row.function           ? "has nothing to call"
           : rows.contains(row.name) ? "is registered twice"
                                     : nullptr;
}

} // namespace

web_values::web_values(std::span<const web_argument> asked, std::span<const std::string_view> encoded_pieces)
    : texts(asked.size()), given(asked.size()) {
    std::ranges::transform(asked, texts.begin(), &web_argument::fallback);
    for (const std::string_view piece : encoded_pieces) {
        pieces.push_back(http_url_decode(piece));
        const size_t equals = std::min(piece.find('='), piece.size());
        const std::string name = http_url_decode(piece.substr(0, equals));
        const size_t row = size_t(std::ranges::find(asked, name, &web_argument::name) - asked.begin());
        if (row < asked.size()) {
            // As others read it, up to a zero: else a file could have one name when it is judged, and another.
            texts[row] = http_url_decode(piece.substr(std::min(equals + 1, piece.size()))).c_str();
            given[row] = true;
        } else if (!asked.empty() && equals < piece.size()) {   // without "=" it may be the end of a secret
            const std::string as_sent(piece.substr(0, equals)); // decoded, it could begin a line of its own
            log_printf(LOG_DEBUG, "WEBPROC: CGI parameter <%s> not found\n", as_sent.c_str());
        }
    }
}

void web_cgi_add(cgi_row row) {
    std::lock_guard guard(rows_lock);
    if (const char* fault = fault_of(row)) {
        board_fail("The web function \"" + row.name + "\" " + fault + ".");
    }
    rows.emplace(row.name, std::move(row));
}

const cgi_row* web_cgi_find(std::string_view name) {
    constexpr std::string_view prefix = "zq_";
    std::lock_guard guard(rows_lock);
    auto row = rows.find(name);
    if (row == rows.end() && name.starts_with(prefix)) {
        row = rows.find(name.substr(prefix.size()));
    }
    return row == rows.end() ? nullptr : &row->second;
}
