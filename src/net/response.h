#pragma once

// Below the answers of web functions (hub/cgi.h): the header record, the status table, and answers of many
// parts.

#include <cstdint>
#include <string>
#include <string_view>

struct web_client;

struct http_header {
    int status = 200;
    std::string file_created;
    std::string content_type;
    std::string last_modified;
    int64_t content_length = -1; // -1: not sent
    std::string file_name = {};  // to be saved under this name
    std::string encoding = {};   // "gzip"
    std::string version = {};    // of a file: browsers ask with it whether they still have the right one
};

std::string http_header_text(const http_header& header);
std::string http_text_type(std::string_view type); // with the character set, when the unit speaks UTF-8

// A complete answer without content of its own, such as 404.
void http_send_response_code(int socket, int status);

// An answer of many parts, each a picture with its own header.
// Browsers built on WebKit refuse such a type to scripts: they ask for plain bytes.
std::string http_push_header(const web_client& client);
std::string http_push_part(std::string_view content_type, int64_t length);
std::string http_push_close();
