#include "net/urllogin.h"

#include "base/loginanswer.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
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

std::string answer_to(known_login& login, const std::string& uri) {
    return login_answer(login.challenge, login.account.user, login.account.password,
                        {"GET", uri, ++login.answers});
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
    answer = answer_to(login, uri);
    if (answer.empty()) {
        log_printf(LOG_DEBUG, "URL: Bad authstring\n");
        known_logins.erase({host, user});
    }
    return !answer.empty();
}

std::string url_login_again(const std::string& host, const std::string& user, const std::string& uri) {
    std::lock_guard guard(lock);
    const auto known = known_logins.find({host, user});
    return known != known_logins.end() ? answer_to(known->second, uri) : "";
}
