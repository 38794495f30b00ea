#pragma once

// Texts made safe for the place where they are put.

#include <string>
#include <string_view>

// Takes back what forms and addresses write: "+" and "%20" are a blank, "%u20AC" stands for a UTF-16 unit; a
// "%" before anything else stays.
std::string http_url_decode(std::string_view text);

// As the units have always sent it: "+", ",", "\" and "%" become %XX, a blank "+".
std::string http_url_encode(std::string_view text);

// For the name and password in front of an address's host, where "+" is a sign like any other
std::string login_encode(std::string_view text);
std::string login_decode(std::string_view text);

std::string form_encode(std::string_view value); // for a line of a form: only what it would be taken apart by
std::string link_encode(std::string_view path);  // for an address: whatever may not stand in a link

std::string list_encode(std::string_view text); // for a field of a line whose fields stand between commas
std::string html_encode(std::string_view text);
std::string script_encode(std::string_view text); // for a text in quotes in a page's script
