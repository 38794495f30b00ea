#include "net/urllogin.h"

#include "base/format.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "net/encode.h"
#include "os/log.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
#include <random>
#include <vector>

namespace {

std::mutex lock;
std::vector<url_profile> profiles;
std::vector<url_profile> of_settings; // the newest first

// What a server was told last
struct known_login {
    std::string challenge;
    url_profile account;
    uint32_t answers = 0; // to this challenge
};
std::map<std::pair<std::string, std::string>, known_login> known_logins; // by server and who was asked for

// Several settings may name the same server. The accounts differ from each other.
std::vector<url_profile> find_profiles(const std::string& server, const std::string& user) {
    std::vector<url_profile> found;
    const auto add = [&found, &user](const std::vector<url_profile>& from, const std::string& host) {
        for (const url_profile& each : from) {
            const bool is_new = std::ranges::none_of(found, [&each](const url_profile& other) {
                return other.user == each.user && other.password == each.password;
            });
            if (each.host == host && (user.empty() || each.user == user) && is_new) {
                found.push_back(each);
            }
        }
    };
    std::lock_guard guard(lock);
    add(of_settings, server);
    add(profiles, server.substr(0, server.find(':')));
    return found;
}

using challenge_values = std::map<std::string, std::string, less_without_case>;

// Of "Digest name=value, name="value"". Quoted values stay as they are, since they go back in quotes.
challenge_values read_challenge(std::string_view text) {
    challenge_values values;
    str_take_word(text);
    while (!text.empty()) {
        const size_t equals = std::min(text.find('='), text.size());
        const std::string name(str_trimmed(text.substr(0, equals)));
        text.remove_prefix(std::min(equals + 1, text.size()));
        text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
        const bool quoted = text.starts_with('"');
        size_t end = quoted ? 1 : 0;
        while (end < text.size() && text[end] != (quoted ? '"' : ',')) {
            end += text[end] == '\\' && quoted ? 2 : 1;
        }
        end = std::min(end, text.size());
        values[name] = quoted ? text.substr(1, end - 1) : str_trimmed(text.substr(0, end));
        text.remove_prefix(std::min(text.find(',', end), text.size()));
        text.remove_prefix(std::min(text.find_first_not_of(", \t"), text.size()));
    }
    return values;
}

bool is_basic(std::string_view challenge) {
    return str_nicmp(challenge, "Basic", 5) == 0;
}

bool is_digest(std::string_view challenge) {
    return str_nicmp(challenge, "Digest", 6) == 0;
}

bool offers_plain_auth(const std::string& qop) {
    return std::ranges::any_of(str_split(qop, ","), [](std::string_view one) {
        return equal_without_case(str_trimmed(one), "auth");
    });
}

std::string client_nonce() {
    static std::random_device source;
    char text[17];
    std::snprintf(text, sizeof text, "%08x%08x", source(), source());
    return text;
}

bool digest_answer(const known_login& login, const std::string& uri, std::string& answer) {
    const url_profile& profile = login.account;
    challenge_values asked = read_challenge(login.challenge);
    const bool counted = asked.contains("qop");
    if (!asked.contains("realm") || !asked.contains("nonce") ||
        (counted && !offers_plain_auth(asked["qop"]))) {
        return false;
    }
    const std::string nonce = asked["nonce"];
    const std::string own_nonce = client_nonce(), count = strprintf("%08x", login.answers);
    const std::string secret = md5_hex(profile.user + ":" + asked["realm"] + ":" + profile.password);
    const std::string request = md5_hex("GET:" + uri);
    const std::string middle = counted ? ":" + count + ":" + own_nonce + ":auth:" : ":";
    const auto field = [&](const char* name, const std::string& value) {
        answer += (answer.ends_with(' ') ? "" : ",") + std::string(name) + "=\"" + value + "\"";
    };
    answer = "Digest ";
    field("username", profile.user);
    field("realm", asked["realm"]);
    if (counted) {
        field("qop", "auth");
    }
    if (asked.contains("opaque")) {
        field("opaque", asked["opaque"]);
    }
    field("algorithm", "MD5");
    field("uri", uri);
    field("nonce", nonce);
    if (counted) {
        answer += ",nc=" + count;
        field("cnonce", own_nonce);
    }
    field("response", md5_hex(secret + ":" + nonce + middle + request));
    return true;
}

bool answer_to(known_login& login, const std::string& uri, std::string& answer) {
    ++login.answers;
    if (is_basic(login.challenge)) {
        answer = "Basic " + base64_encode(login.account.user + ":" + login.account.password);
        return true;
    }
    return is_digest(login.challenge) && digest_answer(login, uri, answer);
}

} // namespace

void url_profile_add(const url_profile& profile) {
    std::lock_guard guard(lock);
    known_logins.clear();
    const auto known = std::ranges::find(profiles, profile.host, &url_profile::host);
    if (known == profiles.end()) {
        profiles.push_back(profile);
    } else {
        *known = profile;
    }
}

void url_profile_set(const url_profile& profile) {
    std::lock_guard guard(lock);
    if (std::ranges::find(of_settings, profile) == of_settings.end()) {
        known_logins.clear();
    }
    std::erase_if(of_settings, [&profile](const url_profile& each) { return each.name == profile.name; });
    if (!profile.user.empty()) {
        of_settings.insert(of_settings.begin(), profile);
    }
}

size_t url_profiles_read(const std::string& path) {
    std::string text;
    if (!read_text_file(path.c_str(), text) && !read_text_file((path + ".INI").c_str(), text)) {
        return 0;
    }
    size_t count = 0;
    for (const std::string_view line : str_split(text, "\n")) {
        char name[32];
        char host[128];
        char user[32];
        char password[32];
        if (!line.starts_with('#') &&
            std::sscanf(std::string(line).c_str(), "%31s %127s %31s %31s", name, host, user, password) == 4) {
            url_profile_add({name, host, user, password});
            ++count;
        }
    }
    return count;
}

bool url_login_possible(std::string_view challenge) {
    if (!is_digest(challenge)) {
        return is_basic(challenge);
    }
    const challenge_values asked = read_challenge(challenge);
    const auto algorithm = asked.find("algorithm");
    return algorithm == asked.end() || equal_without_case(algorithm->second, "MD5");
}

bool url_login(const std::string& host, const std::string& user, size_t refused, std::string_view challenge,
               const std::string& uri, std::string& answer) {
    const std::vector<url_profile> accounts = find_profiles(host, user);
    if (accounts.empty()) {
        log_printf(LOG_DEBUG, "URL: No profile for %s\n", host.c_str());
    }
    if (refused >= accounts.size()) {
        std::lock_guard guard(lock);
        known_logins.erase({host, user});
        return false;
    }
    log_printf(LOG_DEBUG, "URL: Found profile for %s, username %s\n", host.c_str(),
               accounts[refused].user.c_str());
    std::lock_guard guard(lock);
    known_login& login = known_logins[{host, user}] = {std::string(challenge), accounts[refused]};
    if (!answer_to(login, uri, answer)) {
        log_printf(LOG_DEBUG, "URL: Bad authstring\n");
        known_logins.erase({host, user});
        return false;
    }
    return true;
}

std::string url_login_again(const std::string& host, const std::string& user, const std::string& uri) {
    std::lock_guard guard(lock);
    const auto known = known_logins.find({host, user});
    std::string answer;
    return known != known_logins.end() && answer_to(known->second, uri, answer) ? answer : "";
}
