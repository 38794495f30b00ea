#include "websrv/cgicall.h"

#include "base/escape.h"
#include "base/text.h"
#include "hub/sysvarlist.h"
#include "os/log.h"
#include "websrv/formdata.h"

#include <algorithm>
#include <string>

namespace {

constexpr size_t MAX_PIECES = 256;

std::vector<const char*> pointers(const std::vector<std::string>& texts) {
    std::vector<const char*> list;
    for (const std::string& text : texts) {
        list.push_back(text.c_str());
    }
    list.push_back(nullptr);
    return list;
}

void run(const cgi_row& row, int socket, const std::vector<std::string>& arguments) {
    row.handler(socket, int(arguments.size()), pointers(arguments).data());
}

bool secret_name(std::string_view name) {
    const std::string lower = str_copy_lower(name);
    const sysvar* variable = find_sysvar(name.substr(0, name.find('[')));
    return lower.find("password") != std::string::npos || lower == "command" ||
           (variable && variable->hidden());
}

} // namespace

std::vector<std::string_view> split_pieces(std::string_view query) {
    std::vector<std::string_view> pieces;
    bool quoted = false;
    size_t start = 0;
    for (size_t i = 0; i <= query.size() && pieces.size() < MAX_PIECES; ++i) {
        const bool encoded_quote = str_nicmp(query.substr(std::min(i, query.size())), "%22", 3) == 0;
        if (i < query.size() && (query[i] == '"' || encoded_quote)) {
            quoted = !quoted;
        } else if (i == query.size() || (query[i] == '&' && !quoted)) {
            if (i > start) {
                pieces.push_back(query.substr(start, i - start));
            }
            start = i + 1;
        }
    }
    return pieces;
}

void cgi_call(int socket, const cgi_row& row, std::string_view query) {
    std::vector<std::string> values;
    for (size_t i = 0; row.argument_names[i] && row.argument_defaults[i]; ++i) {
        values.emplace_back(row.argument_defaults[i]);
    }
    while (!query.empty()) {
        const std::string_view piece = query.substr(0, query.find('&'));
        query.remove_prefix(std::min(piece.size() + 1, query.size()));
        const size_t equals = std::min(piece.find('='), piece.size());
        const std::string name = http_url_decode(piece.substr(0, equals));
        const auto known = std::find(row.argument_names, row.argument_names + values.size(), name);
        if (known != row.argument_names + values.size()) {
            values[size_t(known - row.argument_names)] =
                http_url_decode(piece.substr(std::min(equals + 1, piece.size())));
        } else if (!name.empty()) {
            log_printf(LOG_DEBUG, "WEBPROC: CGI parameter <%s> not found\n", name.c_str());
        }
    }
    run(row, socket, values);
}

void cgi_dispatch(int socket, std::string_view name, std::string_view query) {
    std::vector<std::string> pieces;
    for (const std::string_view piece : split_pieces(query)) {
        pieces.push_back(http_url_decode(piece));
    }
    if (const cgi_row* row = web_cgi_find(name)) {
        run(*row, socket, pieces);
        return;
    }
    log_form_data(socket, std::string(name), pieces);
}

std::string without_secrets(std::string_view query) {
    std::string text;
    for (const std::string_view piece : split_pieces(query)) {
        const size_t equals = std::min(piece.find('='), piece.size());
        text += text.empty() ? "" : "&";
        if (equals < piece.size() && secret_name(http_url_decode(piece.substr(0, equals)))) {
            text += std::string(piece.substr(0, equals)) + "=********";
        } else {
            text += piece;
        }
    }
    return text;
}
