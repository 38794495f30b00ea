#pragma once

// What a client answers to a server that asks for a log-in, by HTTP or RTSP: the value of its header
// "Authorization".

#include <cstdint>
#include <string>
#include <string_view>

struct login_request {
    std::string_view method; // "GET"
    std::string_view uri;
    uint32_t count; // of the answers to this challenge, with this one
};

// Called with what follows each "WWW-Authenticate: ", it keeps the challenge that is answered best: a digest
// rather than a plain password. Those that have no answer here are passed over.
void login_choose(std::string& challenge, std::string_view offered);

// Empty when the challenge lacks what the answer needs.
std::string login_answer(std::string_view challenge, const std::string& user, const std::string& password,
                         const login_request& request);
