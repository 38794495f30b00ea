#include "websrv/cgicall.h"

#include "base/escape.h"
#include "base/text.h"
#include "hub/sysvarlist.h"
#include "websrv/formdata.h"
#include "websrv/mcicgi.h"

#include <algorithm>
#include <string>

namespace {

constexpr size_t MAX_PIECES = 256;

bool secret_name(std::string_view name) {
    const std::string lower = str_copy_lower(name);
    const sysvar* variable = find_sysvar(name.substr(0, name.find('[')));
    return lower.find("password") != std::string::npos || (variable && variable->takes_secrets());
}

std::vector<std::string_view> split_pieces(std::string_view query, bool quotes_keep_together,
                                           size_t most = MAX_PIECES) {
    std::vector<std::string_view> pieces;
    bool quoted = false;
    size_t start = 0;
    for (size_t i = 0; i <= query.size() && pieces.size() < most; ++i) {
        if (i < query.size() && query[i] == '"') { // one that is encoded belongs to its value
            quoted = quotes_keep_together && !quoted;
        } else if (i == query.size() || (query[i] == '&' && !quoted)) {
            if (i > start) {
                pieces.push_back(query.substr(start, i - start));
            }
            start = i + 1;
        }
    }
    return pieces;
}

int run(web_answer& to, const cgi_row& row, const web_values& values) {
    const bool free_to_call = row.effect != cgi_effect::changes || row.mark == cgi_mark::harmless;
    return free_to_call || to.client().sees_all ? row.function(to, values) : 403;
}

} // namespace

int cgi_call(web_answer& to, const cgi_row& row, std::string_view query) {
    return run(to, row, web_values(row.asked, split_pieces(query, false)));
}

int cgi_dispatch(web_answer& to, std::string_view name, std::string_view query) {
    const cgi_row* row = web_cgi_find(name);
    if (row) {
        return run(to, *row, web_values(row->asked, split_pieces(query, true)));
    }
    const web_values values({}, split_pieces(query, true, MAX_PIECES + 1));
    return values.pieces.size() > MAX_PIECES
               ? to.text("Nothing is changed: these are too many settings for one form\r\n", 400)
               : log_form_data(to, std::string(name), values.pieces);
}

std::string without_secrets(std::string_view query, const cgi_row* function) {
    const std::span<const web_argument> asked = function ? function->asked : std::span<const web_argument>();
    const bool takes_passwords = std::ranges::any_of(asked, [](const web_argument& argument) {
        return std::string_view(argument.name).find("password") != std::string_view::npos;
    });
    std::string text;
    bool goes_on = false; // a quoted secret with an "&" in it
    for (const std::string_view piece : split_pieces(query, false)) {
        const size_t equals = goes_on ? 0 : std::min(piece.find('='), piece.size());
        const std::string name = http_url_decode(piece.substr(0, equals));
        // It may be the password once more, or what follows an "&" in it.
        const bool unknown =
            takes_passwords && std::ranges::find(asked, name, &web_argument::name) == asked.end();
        text += text.empty() ? "" : "&";
        if (!unknown && equal_without_case(name, "command") && equals < piece.size()) {
            text += name + "=" + link_encode(mci_commands_for_log(http_url_decode(piece.substr(equals + 1))));
            continue;
        }
        const bool secret = goes_on || unknown || (equals < piece.size() && secret_name(name));
        text +=
            secret ? std::string(piece.substr(0, unknown ? 0 : equals)) + "=********" : std::string(piece);
        goes_on = secret && goes_on != (std::ranges::count(piece, '"') % 2 != 0);
    }
    return text;
}
