#pragma once

// How the HTTP client logs in: the accounts of hosts, and the answers to servers that ask for one.

#include <string>
#include <string_view>

// Who logs in at a host, named as in open_url() but without a port. Replaces what was known of the host.
struct url_profile {
    std::string name;
    std::string host;
    std::string user;
    std::string password;
    bool operator==(const url_profile&) const = default;
};
void url_profile_add(const url_profile& profile);

// The account of a setting, which bears its name: it holds for one server alone, named as in open_url(), and
// goes before all others. Replaces what the setting had; without a user it has none any more.
void url_profile_set(const url_profile& profile);

size_t url_profiles_read(const std::string& path); // the number of accounts; 0 also without the file

// The value of the header "Authorization" for a GET from a server that has asked for a log-in before, so that
// it needn't do so each time; empty for others. Of this user, or of any when he is empty.
std::string url_login_again(const std::string& host, const std::string& user, const std::string& uri);

// The same after the server has refused so many accounts. False when it has no other or the challenge lacks
// what the answer needs.
bool url_login(const std::string& host, const std::string& user, size_t refused, std::string_view challenge,
               const std::string& uri, std::string& answer);
