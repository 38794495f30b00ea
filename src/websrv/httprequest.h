#pragma once

// Reads a request and takes its header lines apart.

#include "net/listener.h"

#include <string>
#include <string_view>

struct http_request {
    std::string method; // upper case
    std::string target; // as sent: path and query
    bool has_version = false;
    std::string if_modified_since;
    std::string if_none_match;
    std::string authorization;
    std::string host;
    std::string origin;
    std::string referer;
    std::string fetch_site;
    std::string user_agent;
    std::string accept;
    std::string accept_encoding;
    std::string expect;
    std::string transfer_encoding;
    int64_t content_length = -1; // not told
    std::string body;            // what has come of it with the header
};

enum class read_result { complete, nothing, malformed };
read_result http_read_request(const daemon_connection& connection, http_request& request);

// The rest of the body, up to a largest size. False when it is cut short or larger.
bool http_read_body(const daemon_connection& connection, http_request& request, size_t largest);

// Closing with unread input would cut off the answer: reads away what the client still sends.
void http_end_input(const daemon_connection& connection, const http_request& request);
