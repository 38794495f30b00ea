#include "websrv/response.h"

#include "net/zqsock.h"
#include "platform/config.h"
#include "platform/format.h"
#include "platform/log.h"
#include "platform/timerfn.h"

#include <algorithm>

namespace {

constexpr const char* BOUNDARY = "0plm(Zarno-Connected:Server-Push:Boundary-String)1qaz";
constexpr size_t SEND_PIECE = 32768;

constexpr const char* status_texts[] = {
    "HTTP/1.0 200 Document follows",
    "HTTP/1.0 304 Not Modified",
    "HTTP/1.0 400 Malformed Get request\n\n\n\n<H1>Malformed GET request</H1>",
    "HTTP/1.0 401  Unauthorized access\nWWW-Authenticate: Basic realm=\"QJWorld\"\n"
    "<H1>401 Access not authorised</H1>",
    "HTTP/1.0 403 Client access not allowed\n\n\n\n<H1>403 Access Forbidden</H1>",
    "HTTP/1.0 404 The requested URL was not found\n\n\n\n<H1>404 Not Found</H1>",
    "HTTP/1.0 501 Command not implemented\n\n\n\n",
    "HTTP/1.0 503 Service Unavailable\n\n\n\n",
};

constexpr const char* not_found_page =
    "\r\n<HEAD><META HTTP-EQUIV=REFRESH CONTENT=\"15;URL=/index.html\"></HEAD>"
    "\r\nYou will be redirected to the main menu in 15 seconds<br><br>"
    "\r\nAlternatively, click BACK to return to the previous page<br>"
    "\r\n<form>\r\n<input type=button value=\"BACK\"\r\nonCLick=\"history.back()\">\r\n</form>\r\n<hr>";

constexpr struct {
    int status;
    http_code code;
} codes[] = {
    {200, HTTP_OK},        {304, HTTP_NOT_MODIFIED}, {400, HTTP_MALFORMED},       {401, HTTP_UNAUTHORISED},
    {403, HTTP_FORBIDDEN}, {404, HTTP_NOT_FOUND},    {501, HTTP_NOT_IMPLEMENTED}, {503, HTTP_UNAVAILABLE},
};

http_code code_of(int status) {
    const auto row = std::ranges::find(codes, status, [](const auto& entry) { return entry.status; });
    return row == std::end(codes) ? HTTP_UNAVAILABLE : row->code;
}

// Only the status line: what follows it in the table is a page.
std::string_view status_line(http_code code) {
    const std::string_view text = status_texts[code];
    return text.substr(0, text.find('\n'));
}

void add_field(std::string& text, const char* name, const std::string& value) {
    if (!value.empty()) {
        text += name;
        text += value;
    }
}

} // namespace

std::string http_header_text(const http_header& header) {
    std::string text(status_line(header.status));
    add_field(text, "\r\nFile-created: ", header.file_created);
    text += "\r\nServer: KWV-Web";
    add_field(text, "\r\nContent-type: ", header.content_type);
    add_field(text, "\r\nLast-modified: ", header.last_modified);
    if (header.content_length >= 0) {
        text += strprintf("\r\nContent-length: %06lld", static_cast<long long>(header.content_length));
    }
    return text + "\r\n\r\n";
}

std::string http_text_type(const char* type) {
    return std::string(type) + (config.unicode ? "; charset=utf-8" : "");
}

bool http_send_response_code(int socket, http_code code) {
    if (code != HTTP_NOT_MODIFIED) {
        log_printf(LOG_DEBUG, "WEBAPI: HTTP: %s\n", status_texts[code]);
    }
    std::string text = status_texts[code];
    if (code == HTTP_NOT_FOUND) {
        text += not_found_page;
    }
    text += "\r\nContent-Type: text/html\r\nServer: KWV-Web";
    if (code == HTTP_UNAVAILABLE) {
        text += "\r\nRetry-after: 30";
    }
    return zq_write(socket, text + "\r\nContent-Length: 0\r\n\r\n") >= 0;
}

void web_send_header(int socket, int status, const char* content_type, int64_t length) {
    zq_write(socket, http_header_text({code_of(status), "", content_type, "", length}));
}

void web_send_status(int socket, int status) {
    http_send_response_code(socket, code_of(status));
}

std::string http_push_header() {
    return http_header_text({HTTP_OK, "", std::string("multipart/x-mixed-replace;boundary=") + BOUNDARY, ""});
}

std::string http_push_part(std::string_view content_type, int64_t length) {
    return std::string("\n--") + BOUNDARY + "\n" +
           http_header_text({HTTP_OK, "", std::string(content_type), "", length});
}

std::string http_push_close() {
    return std::string("\n--") + BOUNDARY + "--\n";
}

http_push::http_push(int connection, int bits_per_second, bool without_boundaries)
    : socket(connection), bit_rate(bits_per_second), no_boundaries(without_boundaries),
      next(std::chrono::steady_clock::now()) {}

bool http_push::start() {
    return no_boundaries || zq_write(socket, http_push_header()) >= 0;
}

void http_push::pace(size_t bytes) {
    if (bit_rate <= 0) {
        return;
    }
    const auto now = std::chrono::steady_clock::now();
    if (next > now) {
        timerfn_sleep(int(std::chrono::ceil<std::chrono::milliseconds>(next - now).count()));
    }
    next = std::max(now, next) + std::chrono::microseconds(int64_t(bytes) * 8'000'000 / bit_rate);
}

bool http_push::send(std::span<const std::string_view> pieces, std::string_view content_type) {
    const zq_collect together(socket);
    size_t length = 0;
    for (const std::string_view piece : pieces) {
        length += piece.size();
    }
    if (!no_boundaries && zq_write(socket, http_push_part(content_type, int64_t(length))) < 0) {
        return false;
    }
    for (std::string_view piece : pieces) {
        while (!piece.empty()) {
            const std::string_view part = piece.substr(0, SEND_PIECE);
            pace(part.size());
            if (zq_write(socket, part) < 0) {
                return false;
            }
            piece.remove_prefix(part.size());
        }
    }
    return zq_is_connected(socket);
}

bool http_push::finish() {
    return no_boundaries || zq_write(socket, http_push_close()) >= 0;
}
