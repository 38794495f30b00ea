#pragma once

// The encodings of web requests and logins.

#include <string>
#include <string_view>

std::string base64_encode(std::string_view data);
bool base64_decode(std::string_view text, std::string& data); // false for anything but Base64

std::string md5_hex(std::string_view data); // 32 lower-case digits

// As the units have always sent it: "+", ",", "\" and "%" become %XX, a blank "+".
std::string http_url_encode(std::string_view text);

std::string link_encode(std::string_view path); // whatever may not stand in a link becomes %XX
std::string html_encode(std::string_view text);
std::string script_encode(std::string_view text); // for a text in quotes in a page's script
