#include "websrv/httprequest.h"

#include "base/text.h"
#include "net/zqsock.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr size_t LARGEST_HEAD = 65536;
constexpr size_t LARGEST_LINE = 32768;
constexpr size_t READ_SIZE = 8192;

// Receives until the mark stands at or behind a place, and tells where it ends.
read_result receive_until(const daemon_connection& connection, std::string& text, std::string_view mark,
                          size_t from, size_t& end) {
    while ((end = text.find(mark, from)) == std::string::npos) {
        if (text.size() >= LARGEST_HEAD) {
            return read_result::malformed;
        }
        from = std::max(from, text.size() - std::min(text.size(), mark.size() - 1));
        char piece[READ_SIZE];
        const ssize_t received =
            zq_receive(connection.socket, piece, sizeof piece, request_time_left(connection));
        if (received <= 0) {
            return read_result::nothing;
        }
        text.append(piece, size_t(received));
    }
    end += mark.size();
    return read_result::complete;
}

// A request that names no version has no header.
read_result read_head(const daemon_connection& connection, std::string& text, size_t& end) {
    const read_result result = receive_until(connection, text, "\r\n", 0, end);
    if (result != read_result::complete ||
        std::string_view(text).substr(0, end).find(" HTTP/") == std::string_view::npos) {
        return result;
    }
    return receive_until(connection, text, "\r\n\r\n", end - 2, end);
}

// Two lengths, or one that isn't clear, could make a proxy in front see another request than this server.
bool take_length(http_request& request, std::string_view value) {
    const bool first = request.content_length < 0;
    const auto [end, error] =
        std::from_chars(value.data(), value.data() + value.size(), request.content_length);
    return first && error == std::errc() && end == value.data() + value.size() && request.content_length >= 0;
}

bool take_line(http_request& request, std::string_view line) {
    static constexpr struct {
        std::string_view name;
        std::string http_request::*value;
    } fields[] = {
        {"If-Modified-Since", &http_request::if_modified_since},
        {"If-None-Match", &http_request::if_none_match},
        {"Authorization", &http_request::authorization},
        {"Host", &http_request::host},
        {"Origin", &http_request::origin},
        {"Referer", &http_request::referer},
        {"Sec-Fetch-Site", &http_request::fetch_site},
        {"User-Agent", &http_request::user_agent},
        {"Accept", &http_request::accept},
        {"Accept-Encoding", &http_request::accept_encoding},
        {"Expect", &http_request::expect},
        {"Transfer-Encoding", &http_request::transfer_encoding},
    };
    const size_t colon = std::min(line.find(':'), line.size());
    const std::string_view name = line.substr(0, colon);
    const std::string_view value = str_trimmed(line.substr(std::min(colon + 1, line.size())));
    if (str_icmp(name, "Content-length") == 0) {
        return take_length(request, value);
    }
    for (const auto& field : fields) {
        if (str_icmp(name, field.name) == 0) {
            request.*field.value = value;
        }
    }
    return !name.ends_with(' ') && !name.ends_with('\t');
}

} // namespace

read_result http_read_request(const daemon_connection& connection, http_request& request) {
    std::string text;
    size_t end = 0;
    if (const read_result result = read_head(connection, text, end); result != read_result::complete) {
        return result;
    }
    std::string_view head = std::string_view(text).substr(0, end);
    std::string_view line = head.substr(0, head.find("\r\n"));
    if (line.size() > LARGEST_LINE || std::ranges::any_of(line, is_control)) {
        return read_result::malformed;
    }
    head.remove_prefix(line.size() + 2);
    request.method = str_copy_upper(str_take_word(line));
    request.target = str_take_word(line);
    request.has_version = str_take_word(line).starts_with("HTTP/");
    while (!head.empty()) {
        const std::string_view field = head.substr(0, head.find("\r\n"));
        if (!take_line(request, field)) {
            return read_result::malformed;
        }
        head.remove_prefix(field.size() + 2);
    }
    request.body = text.substr(end);
    return read_result::complete;
}

bool http_read_body(const daemon_connection& connection, http_request& request, size_t largest) {
    const size_t length = size_t(std::max<int64_t>(request.content_length, 0));
    if (length > largest) {
        return false;
    }
    if (request.body.size() < length && !request.expect.empty()) {
        zq_write(connection.socket, "HTTP/1.1 100 Continue\r\n\r\n");
    }
    const size_t have = std::min(request.body.size(), length);
    request.body.resize(length);
    for (size_t next = have; next < length;) {
        const ssize_t received = zq_receive(connection.socket, request.body.data() + next, length - next,
                                            request_time_left(connection));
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
    zq_finish(connection.socket, request_time_left(connection));
}
