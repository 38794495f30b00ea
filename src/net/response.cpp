#include "net/response.h"

#include "base/escape.h"
#include "base/format.h"
#include "base/gzip.h"
#include "base/text.h"
#include "base/utf8.h"
#include "hub/cgi.h"
#include "hub/config.h"
#include "net/zqsock.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr size_t WORTH_PACKING = 2000;
constexpr const char* BOUNDARY = "0plm(Zarno-Connected:Server-Push:Boundary-String)1qaz";

constexpr struct {
    int status;
    const char* text;
} status_texts[] = {
    {200, "HTTP/1.0 200 Document follows"},
    {304, "HTTP/1.0 304 Not Modified"},
    {400, "HTTP/1.0 400 Malformed Get request\n\n\n\n<H1>Malformed GET request</H1>"},
    {401, "HTTP/1.0 401  Unauthorized access\nWWW-Authenticate: Basic realm=\"QJWorld\"\n"
          "<H1>401 Access not authorised</H1>"},
    {403, "HTTP/1.0 403 Client access not allowed\n\n\n\n<H1>403 Access Forbidden</H1>"},
    {404, "HTTP/1.0 404 The requested URL was not found\n\n\n\n<H1>404 Not Found</H1>"},
    {501, "HTTP/1.0 501 Command not implemented\n\n\n\n"},
    {503, "HTTP/1.0 503 Service Unavailable\n\n\n\n"},
};

constexpr const char* not_found_page =
    "\r\n<HEAD><META HTTP-EQUIV=REFRESH CONTENT=\"15;URL=/index.html\"></HEAD>"
    "\r\nYou will be redirected to the main menu in 15 seconds<br><br>"
    "\r\nAlternatively, click BACK to return to the previous page<br>"
    "\r\n<form>\r\n<input type=button value=\"BACK\"\r\nonCLick=\"history.back()\">\r\n</form>\r\n<hr>";

std::string_view status_text(int status) {
    const auto row = std::ranges::find(status_texts, status, [](const auto& entry) { return entry.status; });
    return row == std::end(status_texts) ? status_text(503) : row->text;
}

void add_field(std::string& text, const char* name, const std::string& value) {
    if (!value.empty()) {
        text += name;
        text += value;
    }
}

// A name that every system takes. Browsers read the second form, where there is one; others know only the
// first, and take its bytes as they are.
std::string disposition(std::string_view wanted) {
    constexpr std::string_view FORBIDDEN = "\"\\/:*?<>|";
    std::string name(str_trimmed(wanted));
    std::ranges::replace_if(
        name, [=](char c) { return is_control(c) || FORBIDDEN.find(c) != FORBIDDEN.npos; }, '_');
    if (name.starts_with('.')) { // it would be hidden
        name[0] = '_';
    }
    const bool is_plain = std::ranges::all_of(name, [](char c) { return c >= ' ' && c != '%'; });
    return "attachment; filename=\"" + name + "\"" +
           (is_plain || !is_utf8(name) ? "" : "; filename*=UTF-8''" + login_encode(name));
}

} // namespace

std::string http_header_text(const http_header& header) {
    std::string text(status_text(header.status));
    text.resize(std::min(text.find('\n'), text.size())); // what follows is a page
    add_field(text, "\r\nFile-created: ", header.file_created);
    text += "\r\nServer: KWV-Web";
    add_field(text, "\r\nContent-type: ", header.content_type);
    add_field(text, "\r\nLast-modified: ", header.last_modified);
    if (header.content_length >= 0) {
        text += strprintf("\r\nContent-length: %06lld", static_cast<long long>(header.content_length));
    }
    add_field(text, "\r\nContent-encoding: ", header.encoding);
    if (!header.file_name.empty()) {
        text += "\r\nContent-disposition: " + disposition(header.file_name);
    }
    if (!header.version.empty()) { // else browsers ask only after days, and mix old pages with new ones
        text += "\r\nCache-control: no-cache\r\nETag: " + header.version;
    }
    if (header.content_type.starts_with("text/html")) { // no other site may lay its own over a page
        text += "\r\nContent-security-policy: frame-ancestors 'self'";
    }
    if (header.content_type == "*/*") { // whatever it looks like, it is no page
        text += "\r\nX-content-type-options: nosniff";
    }
    return text + "\r\n\r\n";
}

std::string http_text_type(std::string_view type) {
    return std::string(type) + (config.unicode ? "; charset=utf-8" : "");
}

void http_send_response_code(int socket, int status) {
    std::string text(status_text(status));
    if (status != 304) {
        log_printf(LOG_DEBUG, "WEBAPI: HTTP: %s\n", text.c_str());
    }
    if (status == 404) {
        text += not_found_page;
    }
    text += "\r\nContent-Type: text/html\r\nServer: KWV-Web";
    if (status == 503) {
        text += "\r\nRetry-after: 30";
    }
    zq_write(socket, text + "\r\nContent-Length: 0\r\n\r\n");
}

std::string http_push_header(const web_client& client) {
    const std::string parts = std::string("multipart/x-mixed-replace;boundary=") + BOUNDARY;
    const http_header header = {200, "", client.wants_bytes ? "application/octet-stream" : parts, ""};
    return http_header_text(header) + (client.wants_line ? "\r" : "");
}

std::string http_push_part(std::string_view content_type, int64_t length) {
    return std::string("\n--") + BOUNDARY + "\n" +
           http_header_text({200, "", std::string(content_type), "", length});
}

std::string http_push_close() {
    return std::string("\n--") + BOUNDARY + "--\n";
}

web_answer::web_answer(int socket, const web_client& client, bool within_page)
    : socket(socket), asking(client), inside(within_page), head_wanted(!within_page) {}

int web_answer::text(std::string_view body, int status) {
    return whole({"text/plain", -1, status}, body);
}

int web_answer::html(std::string_view page, int status) {
    return whole({"text/html", -1, status}, page);
}

int web_answer::script(std::string_view body) {
    return whole({"text/javascript"}, body);
}

int web_answer::json(std::string_view body) {
    return whole({"application/json"}, body);
}

int web_answer::whole(web_head head, std::string_view body) {
    const bool is_text = head.type.starts_with("text/") || head.type == "application/json";
    const bool pays = is_text && head_wanted && asking.takes_gzip && body.size() >= WORTH_PACKING;
    const std::string packed = pays ? gzip(body) : "";
    const zq_collect together(socket);
    head.length = int64_t(packed.empty() ? body.size() : packed.size());
    head.encoding = packed.empty() ? "" : "gzip";
    begin(head);
    write(packed.empty() ? body : packed);
    return head.status;
}

bool web_answer::begin(const web_head& head) {
    begun = true;
    const std::string type =
        head.type.starts_with("text/") ? http_text_type(head.type) : std::string(head.type);
    return !head_wanted || write(http_header_text({head.status, "", type, "", head.length,
                                                   std::string(head.file_name), std::string(head.encoding)}));
}

bool web_answer::write(std::string_view piece) {
    if (!begun) {
        begin({"text/html"});
    }
    return zq_write(socket, piece) == ssize_t(piece.size());
}

bool web_answer::connected() {
    return zq_is_connected(socket);
}

void web_answer::finish() {
    zq_finish(socket);
}

int web_answer::connection() {
    begun = true;
    return socket;
}

void web_answer::complete(int status) {
    if (begun || inside) {
        return;
    }
    if (status != 200) {
        http_send_response_code(socket, status);
    } else if (asking.has_version) {
        text("OK\r\n");
    }
}
