#pragma once

// Which realm guards a web page or function, and which cameras its users may see.

#include "base/sections.h"
#include "websrv/accounts.h"

#include <span>
#include <string>
#include <string_view>

struct web_realm {
    std::string name;
    bool root = false; // everything
    bool cgi = false;  // all functions
    uint64_t live_cams = ALL_CAMERAS;
    uint64_t replay_cams = ALL_CAMERAS;
    std::vector<std::string> objects; // patterns
};

void web_realm_sysvars_init();
void web_realm_read(const std::string& path);               // path.ini, or else path itself
void web_realm_set(std::span<const text_section> sections); // what such a file says

// A request's object: what is asked for, without its query, decoded, and the whole text as decoded.
struct web_object {
    std::string_view path;  // "pics/live1.jpg", or for a function its bare name
    std::string_view whole; // the same with "?" and the query
    bool is_function = false;
};

struct realm_answer {
    const web_realm* realm = nullptr; // null: the object is open to everybody
    auth_answer auth;
};
realm_answer web_realm_best(const web_object& object, const auth_request& request);

enum class camera_use { none, live, replay };
camera_use camera_use_of(std::string_view function);

// Cuts the cameras that a picture request asks for down to the allowed ones and returns them. Without any it
// asks for its default: camera 1, or all for a replay.
uint64_t web_realm_limit_cams(std::string& query, camera_use use, uint64_t allowed);

// "*" stands for any text, "?" for a character; without either the pattern may stand anywhere in the text.
// The number of characters that match literally is the measure of a match. It must begin before the limit:
// what stands in a request's query chooses no realm.
bool web_pattern_match(std::string_view pattern, std::string_view text, size_t& count,
                       size_t begin_limit = std::string_view::npos);
