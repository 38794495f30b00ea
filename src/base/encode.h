#pragma once

// The encodings of logins.

#include <string>
#include <string_view>

std::string base64_encode(std::string_view data);
bool base64_decode(std::string_view text, std::string& data); // false for anything but Base64

std::string md5_hex(std::string_view data); // 32 lower-case digits
