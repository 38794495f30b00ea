#include "net/line/connectionprofiles.h"

#include "base/ip4.h"
#include "base/text.h"
#include "base/utf8.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/log.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace {

constexpr size_t LONGEST_NAME = 32;
constexpr size_t LONGEST_FIELD = 31;
constexpr size_t LONGEST_NUMBER = 19;

std::vector<connection_profile>& profiles = *new std::vector<connection_profile>;
bool only_placeholder = false;
sv_text<32> placeholder_password;
std::atomic<int32_t> profile_count;

void read_profiles() {
    for (const std::vector<std::string>& words : hostrd_read_table("/appdrive/etc/profiles")) {
        if (words.size() < 6) {
            continue;
        }
        const auto address = ip4_address(words[4]);
        const auto subnet = ip4_address(words[5]);
        if (address && subnet) {
            const auto field = [&](size_t i, size_t longest) {
                return std::string(utf8_cut(words[i], longest));
            };
            profiles.push_back({field(0, LONGEST_FIELD), field(1, LONGEST_FIELD), field(2, LONGEST_FIELD),
                                field(3, LONGEST_NUMBER), *address, *subnet});
        }
    }
    only_placeholder = profiles.empty();
    profile_count = int32_t(profiles.size()) + 1;
    if (only_placeholder) {
        profiles.push_back({"username", "", "COM2", "", 0, 0}); // no line to dial, but somebody may dial in
    }
}

void publish() {
    const size_t count = size_t(profile_count.load());
    static sv_text_list names(LONGEST_NAME, count);
    static sv_text_list descriptions(LONGEST_NAME, count);
    names.set("Ethernet", 0);
    descriptions.set("Ethernet", 0);
    for (size_t i = 1; i < count; ++i) {
        names.set(profiles[i - 1].station, int(i));
        descriptions.set(profiles[i - 1].port, int(i));
    }
    create_sysvars<SV_NETWORK>({
        {"profile_name", names, SV_READ_ONLY | SV_NO_STORE},
        {"profile_desc", descriptions, SV_READ_ONLY | SV_NO_STORE},
        {"connection_profiles", profile_count, SV_READ_ONLY | SV_NO_STORE},
        {"profile_password", placeholder_password, SV_NO_ECHO},
    });
}

// What the file or the setting says; nothing for an unknown user and for an empty password.
std::optional<std::string> password_of(const std::string& user) {
    const auto found = std::ranges::find(profiles, user, &connection_profile::station);
    if (found == profiles.end()) {
        return std::nullopt;
    }
    const std::string password = only_placeholder ? placeholder_password.get() : found->password;
    return password.empty() ? std::nullopt : std::optional(password);
}

std::string padded(uint32_t address) {
    char text[16];
    snprintf(text, sizeof text, "%03u.%03u.%03u.%03u", address >> 24, address >> 16 & 255, address >> 8 & 255,
             address & 255);
    return text;
}

void connections_command(tn_session&) {
    console_printf("Profile table\r\n");
    int number = 0;
    for (const connection_profile& profile : profiles) {
        const std::string password = only_placeholder ? placeholder_password.get() : profile.password;
        console_printf("Connection %d\r\n\tStation=%s\r\n\tPort=%s\r\n\tDial #=%s\r\n\tPassword=%s\r\n",
                       ++number, profile.station.c_str(), profile.port.c_str(), profile.dial_number.c_str(),
                       std::string(password.size(), '*').c_str());
        console_printf("\tLAN Address=%s\r\n\tLAN Subnet=%s\r\n", padded(profile.lan_address).c_str(),
                       padded(profile.lan_subnet).c_str());
    }
    console_printf("\r\n");
}

} // namespace

void connection_profiles_init() {
    read_profiles();
    publish();
    tn_cmd_add_exact("CONNECTIONS", connections_command, "Show the connection profiles");
}

const connection_profile* hostrd_find_profile(const std::string& name) {
    const auto found = std::ranges::find_if(profiles, [&](const connection_profile& profile) {
        return equal_without_case(profile.station, name);
    });
    return found == profiles.end() ? nullptr : &*found;
}

bool hostrd_pap_check(const std::string& user, const std::string& password) {
    const std::optional<std::string> expected = password_of(user);
    if (!expected) {
        log_printf(LOG_DEBUG, "PAP: Username not found\n");
    } else if (*expected != password) {
        log_printf(LOG_DEBUG, "PAP: Wrong password for %s\n", user.c_str());
    }
    return expected && *expected == password;
}

std::optional<std::string> hostrd_chap_secret(const std::string& user) {
    return password_of(user);
}

std::vector<std::vector<std::string>> hostrd_read_table(const std::string& path) {
    std::string text;
    std::vector<std::vector<std::string>> lines;
    if (!read_text_file(path.c_str(), text) && !read_text_file((path + ".INI").c_str(), text)) {
        return lines;
    }
    log_printf(LOG_DEBUG, "HOSTRD: found %s on disk\n", path.c_str());
    for (std::string_view line : str_split(text, "\r\n")) {
        if (line.starts_with('#')) {
            continue;
        }
        std::vector<std::string> words;
        for (std::string_view word : str_split(line, " \t")) {
            if (!word.empty()) {
                words.emplace_back(word);
            }
        }
        lines.push_back(std::move(words));
    }
    return lines;
}
