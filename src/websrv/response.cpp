#include "websrv/response.h"

#include "base/format.h"
#include "hub/config.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <algorithm>

namespace {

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
    return text + "\r\n\r\n";
}

std::string http_text_type(const char* type) {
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

void web_send_header(int socket, int status, const char* content_type, int64_t length) {
    zq_write(socket, http_header_text({status, "", content_type, "", length}));
}

std::string http_push_header() {
    return http_header_text({200, "", std::string("multipart/x-mixed-replace;boundary=") + BOUNDARY, ""});
}

std::string http_push_part(std::string_view content_type, int64_t length) {
    return std::string("\n--") + BOUNDARY + "\n" +
           http_header_text({200, "", std::string(content_type), "", length});
}

std::string http_push_close() {
    return std::string("\n--") + BOUNDARY + "--\n";
}
