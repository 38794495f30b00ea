#include "websrv/httprequest.h"

#include "net/socket.h"
#include "net/zqsock.h"
#include "platform/text.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <optional>

namespace {

constexpr size_t LARGEST_HEAD = 65536;
constexpr size_t LARGEST_LINE = 32768;
constexpr size_t READ_SIZE = 8192;

int time_left(const daemon_connection& connection, std::chrono::seconds time) {
    const auto left = connection.accepted + time - std::chrono::steady_clock::now();
    return int(std::max<int64_t>(std::chrono::ceil<std::chrono::milliseconds>(left).count(), 0));
}

// Where the header ends: behind its empty line. A request that names no version has no header.
size_t end_of_head(std::string_view text) {
    const size_t line = text.find("\r\n");
    if (line == std::string_view::npos) {
        return 0;
    }
    if (text.substr(0, line).find(" HTTP/") == std::string_view::npos) {
        return line + 2;
    }
    const size_t end = text.find("\r\n\r\n", line);
    return end == std::string_view::npos ? 0 : end + 4;
}

bool read_head(const daemon_connection& connection, std::string& text, size_t& end) {
    std::optional<awaiting_request> waiting;
    while ((end = end_of_head(text)) == 0) {
        const size_t have = text.size();
        if (have >= LARGEST_HEAD) {
            return true;
        }
        text.resize(have + READ_SIZE);
        // The first look takes no place among those who wait: mostly everything is there.
        ssize_t received = zq_receive(connection.socket, text.data() + have, READ_SIZE, 0);
        if (received < 0) {
            if (!waiting) {
                waiting.emplace(connection);
            }
            received = zq_receive(connection.socket, text.data() + have, READ_SIZE,
                                  time_left(connection, REQUEST_TIME));
        }
        text.resize(have + size_t(std::max<ssize_t>(received, 0)));
        if (received <= 0) {
            return false;
        }
    }
    return true;
}

void take_line(http_request& request, std::string_view line) {
    static constexpr struct {
        std::string_view name;
        std::string http_request::*value;
    } fields[] = {
        {"If-Modified-Since", &http_request::if_modified_since},
        {"Authorization", &http_request::authorization},
        {"Host", &http_request::host},
        {"Origin", &http_request::origin},
        {"Sec-Fetch-Site", &http_request::fetch_site},
        {"Accept", &http_request::accept},
        {"Expect", &http_request::expect},
    };
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos) {
        return;
    }
    const std::string_view name = line.substr(0, colon);
    std::string value(line.substr(colon + 1));
    str_trim(value);
    if (str_icmp(name, "Content-length") == 0) {
        const auto [end, error] =
            std::from_chars(value.data(), value.data() + value.size(), request.content_length);
        request.content_length =
            error == std::errc() && request.content_length >= 0 ? request.content_length : 0;
        return;
    }
    for (const auto& field : fields) {
        if (str_icmp(name, field.name) == 0) {
            request.*field.value = value;
            return;
        }
    }
}

} // namespace

read_result http_read_request(const daemon_connection& connection, http_request& request) {
    std::string text;
    size_t end = 0;
    if (!read_head(connection, text, end)) {
        return read_result::nothing;
    }
    std::string_view head = std::string_view(text).substr(0, end);
    std::string_view line = head.substr(0, head.find("\r\n"));
    if (end == 0 || line.size() > LARGEST_LINE) {
        return read_result::malformed;
    }
    head.remove_prefix(line.size() + 2);
    request.method = str_copy_upper(str_take_word(line));
    request.target = str_take_word(line);
    request.has_version = str_take_word(line).starts_with("HTTP/");
    while (!head.empty()) {
        const std::string_view field = head.substr(0, head.find("\r\n"));
        take_line(request, field);
        head.remove_prefix(std::min(field.size() + 2, head.size()));
    }
    request.body = text.substr(end);
    return read_result::complete;
}

bool http_read_body(const daemon_connection& connection, http_request& request, size_t largest) {
    const size_t length = size_t(request.content_length);
    if (length > largest) {
        return false;
    }
    if (request.body.size() < length && !request.expect.empty()) {
        zq_write(connection.socket, "HTTP/1.1 100 Continue\r\n\r\n");
    }
    const size_t have = std::min(request.body.size(), length);
    request.body.resize(length);
    const awaiting_request waiting(connection);
    for (size_t next = have; next < length;) {
        const ssize_t received = zq_receive(connection.socket, request.body.data() + next, length - next,
                                            time_left(connection, REQUEST_TIME));
        if (received <= 0) {
            request.body.resize(next);
            return false;
        }
        next += size_t(received);
    }
    return true;
}

void http_end_input(const daemon_connection& connection, const http_request& request) {
    if (int64_t(request.body.size()) >= request.content_length && request.has_version) {
        return;
    }
    if (const std::shared_ptr<tls_session> session = sock_ssl(connection.socket)) {
        session->close();
    }
    const awaiting_request waiting(connection);
    socket_finish(connection.socket);
}
