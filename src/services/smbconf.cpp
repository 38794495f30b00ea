#include "services/smbconf.h"

#include "base/text.h"
#include "os/log.h"

#include <algorithm>
#include <optional>

namespace {

// The value of a key, of at most so many characters; none when the key is missing.
std::optional<std::string> value(const text_section& section, const char* key, size_t size) {
    const auto line = std::ranges::find_if(
        section.lines, [&](const section_line& one) { return equal_without_case(one.key, key); });
    return line == section.lines.end() ? std::nullopt : std::optional(line->value.substr(0, size));
}

std::string text(const text_section& section, const char* key, size_t size) {
    return value(section, key, size).value_or("");
}

std::vector<std::string> words(std::string_view list) {
    std::vector<std::string> result;
    while (true) {
        const std::string_view word = str_take_word(list);
        if (word.empty()) {
            return result;
        }
        result.emplace_back(word);
    }
}

std::optional<smb_right> parse_right(std::string_view letters) {
    constexpr struct {
        const char* letters;
        smb_right right;
    } RIGHTS[] = {{"ro", {true, false}}, {"wo", {false, true}}, {"rw", {true, true}}};
    const auto row = std::ranges::find_if(
        RIGHTS, [&](const auto& one) { return equal_without_case(one.letters, letters); });
    return row == std::end(RIGHTS) ? std::nullopt : std::optional(row->right);
}

void read_global(const text_section& section, smb_config& config) {
    config.user_mode = equal_without_case(text(section, "mode", 9), "user");
    config.guest = equal_without_case(text(section, "guest", 9), "yes");
    config.guest_groups = words(text(section, "guestgroups", 499));
}

void read_user(const text_section& section, smb_config& config) {
    if (const std::string name = text(section, "name", 14); !name.empty()) {
        config.users.push_back({name, text(section, "password", 128), words(text(section, "groups", 499))});
    }
}

void read_group(const text_section& section, smb_config& config) {
    smb_group group = {text(section, "name", 10), {}};
    for (const std::string& item : words(text(section, "shares", 499))) {
        const size_t colon = std::min(item.rfind(':'), item.size());
        const auto right = parse_right(std::string_view(item).substr(std::min(colon + 1, item.size())));
        group.shares.emplace_back(item.substr(0, colon), right.value_or(smb_right()));
    }
    if (!group.name.empty()) {
        config.groups.push_back(std::move(group));
    }
}

void read_share(const text_section& section, smb_config& config) {
    const auto comment = value(section, "comment", 30);
    const auto flags = value(section, "flags", 99);
    const auto most = parse_right(text(section, "permission", 4));
    smb_share share;
    share.name = text(section, "name", 12);
    share.path = text(section, "path", 30);
    if (share.name.empty() || share.path.empty() || !comment || !flags || !most) {
        log_printf(LOG_ERROR, "SMB_SRV: share \"%s\" lacks a setting\n", share.name.c_str());
        return;
    }
    const std::vector<std::string> set = words(*flags);
    const auto has = [&](const char* flag) { return std::ranges::find(set, flag) != set.end(); };
    share.comment = *comment;
    share.password = text(section, "password", 128);
    share.most = *most;
    share.create = has("create");
    share.case_sensitive = has("case_sensitive");
    share.dos_names = has("dos_names");
    config.shares.push_back(std::move(share));
}

constexpr struct {
    const char* name;
    void (*read)(const text_section& section, smb_config& config);
} SECTIONS[] = {
    {"global", read_global},
    {"user", read_user},
    {"group", read_group},
    {"share", read_share},
    {"ipc", [](const text_section& section,
               smb_config& config) { config.ipc_password = text(section, "password", 128); }},
};

} // namespace

bool smb_config::lets_guests_in() const {
    return user_mode ? guest : std::ranges::any_of(shares, &std::string::empty, &smb_share::password);
}

smb_right smb_config::right(std::string_view user, const smb_share& share) const {
    if (!user_mode) {
        return share.password.empty() || equal_without_case(user, share.name) ? share.most : smb_right();
    }
    const auto known =
        std::ranges::find_if(users, [&](const smb_user& one) { return equal_without_case(one.name, user); });
    if (user.empty() ? !guest : known == users.end()) {
        return {};
    }
    smb_right granted;
    for (const std::string& name : user.empty() ? guest_groups : known->groups) {
        for (const smb_group& group : groups) {
            for (const auto& [of, right] : group.shares) {
                if (equal_without_case(group.name, name) && equal_without_case(of, share.name)) {
                    granted.read |= right.read && share.most.read;
                    granted.write |= right.write && share.most.write;
                }
            }
        }
    }
    return granted;
}

smb_config read_smb_config(const std::vector<text_section>& sections) {
    smb_config config;
    for (const text_section& section : sections) {
        const auto known = std::ranges::find_if(
            SECTIONS, [&](const auto& one) { return equal_without_case(one.name, section.name); });
        if (known != std::end(SECTIONS)) {
            known->read(section, config);
        }
    }
    return config;
}
