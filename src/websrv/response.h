#pragma once

// How the web server and its functions answer: the header record, the status table, and answers of many
// parts.

#include "platform/cgi.h"

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct http_header {
    int status = 200;
    std::string file_created;
    std::string content_type;
    std::string last_modified;
    int64_t content_length = -1; // -1: not sent
};

std::string http_header_text(const http_header& header);
std::string http_text_type(const char* type); // with the character set, when the unit speaks UTF-8

// An answer of many parts, each a picture with its own header.
std::string http_push_header();
std::string http_push_part(std::string_view content_type, int64_t length);
std::string http_push_close();

// The parts for one client that takes them at its own pace, at most at a bit rate (0: as fast as it can).
class http_push {
  public:
    explicit http_push(int socket, int bit_rate = 0, bool no_boundaries = false);
    bool start();
    bool send(std::span<const std::string_view> pieces, std::string_view content_type);
    bool finish();

  private:
    void pace(size_t bytes);

    int socket;
    int bit_rate;
    bool no_boundaries;
    std::chrono::steady_clock::time_point next;
};
