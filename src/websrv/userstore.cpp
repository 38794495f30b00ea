#include "websrv/userstore.h"

#include "base/encode.h"
#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "board/chips/flash.h"
#include "fs/wholefile.h"
#include "os/log.h"
#include "websrv/ftprealm.h"

#include <algorithm>
#include <random>

std::mutex user_sem;
std::vector<user_realm> user_realms;

namespace {

constexpr const char* USERS_FILE = "/appdrive/ETC/USER.DB";
constexpr const char* NEW_USERS_FILE = "/appdrive/ETC/USERDB.NEW"; // of earlier versions, when the power went
constexpr const char* SPARE_FILE = "/appdrive/ETC/USERDB.BAK";     // room for the next change
constexpr const char* REALMS_FILE = "/appdrive/ETC/USERS.INI";
constexpr const char* OLD_USERS_FILE = "/appdrive/ETC/USERS";
constexpr const char* USERS_NOTE = "accounts"; // in the flash: "1" while there are some
constexpr const char* END_OF_USERS = "<-- END OF SYS USERS -->";
constexpr size_t FILE_STEP = 16384;

size_t file_size = FILE_STEP;
bool no_users_file = false; // so the default users of the realms' settings are taken
bool unreadable = false;

// "high|low" in hexadecimal
bool read_mask(std::string_view text, uint64_t& mask) {
    unsigned high = 0;
    unsigned low = 0;
    if (std::sscanf(std::string(text).c_str(), "%x|%x", &high, &low) != 2) {
        return false;
    }
    mask = uint64_t(high) << 32 | low;
    return true;
}

bool read_user_line(std::string_view line) {
    const std::vector<std::string_view> fields = str_split(line, "\t");
    if (fields.size() < 3 || fields[0].empty()) {
        log_printf(LOG_ERROR, "USERACC: Invalid line in user file %s\n", USERS_FILE);
        return false;
    }
    user_account user;
    user.name = fields[1].substr(0, MAX_USER_NAME);
    user.password = fields[2].substr(0, HASH_LENGTH);
    if (fields.size() > 3 && fields[3].size() >= HASH_LENGTH) {
        user.salt = fields[3].substr(0, HASH_LENGTH);
    }
    if (fields.size() > 5 &&
        (!read_mask(fields[4], user.live_cams) || !read_mask(fields[5], user.replay_cams))) {
        log_printf(LOG_ERROR, "USERACC: Invalid line in user file %s\n", USERS_FILE);
    }
    get_user_realm(fields[0]).users.push_back(std::move(user));
    return true;
}

bool has_hole(const std::string& text) {
    const size_t end = text.find('\0');
    return end != text.npos &&
           (text.find_first_not_of('\0', end) != text.npos || (end > 0 && text[end - 1] != '\n'));
}

// False when accounts are lost. Nobody knows which: a realm that had some would be open to all.
bool read_users(const std::string& text) {
    if (has_hole(text)) {
        return false;
    }
    for (std::string_view line : str_split(std::string_view(text).substr(0, text.find('\0')), "\n")) {
        line = line.substr(0, line.find('\r'));
        if (line.empty()) {
            break;
        }
        if (!read_user_line(line)) {
            return false;
        }
    }
    return true;
}

void read_users_file() {
    sys::file_status status;
    if (sys::stat("/appdrive", &status) != 0) {
        log_printf(LOG_ERROR, "USERACC: the drive of %s is missing, nobody can log in\n", USERS_FILE);
        unreadable = true;
        return;
    }
    const bool replaced_halfway = sys::stat(USERS_FILE, &status) != 0;
    const char* path = replaced_halfway ? NEW_USERS_FILE : USERS_FILE;
    if (replaced_halfway && sys::stat(path, &status) != 0) {
        log_printf(LOG_DEBUG, "USERACC: users file %s not found, use defaults\n", USERS_FILE);
        no_users_file = true;
        return;
    }
    std::string text;
    if (!read_whole_file(path, text)) {
        log_printf(LOG_ERROR, "USERACC: %s can't be read, nobody can log in\n", path);
        unreadable = true;
        return;
    }
    file_size = std::max(text.size(), FILE_STEP);
    text.resize(std::min(text.find(END_OF_USERS), text.size()));
    clear_lost_sectors(text);
    if (!read_users(text)) {
        log_printf(LOG_ERROR, "USERACC: a part of %s is lost, nobody can log in\n", path);
        unreadable = true;
    }
}

// Of "name = value" or "name;value" the value, when the name is in the text before it
bool take_setting(std::string_view line, std::string_view name, std::string_view& value) {
    const size_t mark = line.find_first_of("=;");
    if (mark == std::string_view::npos || line.substr(0, mark).find(name) == std::string_view::npos) {
        return false;
    }
    value = line.substr(mark + 1);
    return true;
}

void read_realm_line(user_realm& realm, std::string_view line) {
    static constexpr struct {
        const char* name;
        int user_realm::*setting;
    } settings[] = {{"auth_type", &user_realm::auth_type},
                    {"connection_type", &user_realm::connection_type},
                    {"camera_protection", &user_realm::camera_protection}};
    std::string_view value;
    for (const auto& row : settings) {
        if (take_setting(line, row.name, value)) {
            realm.*row.setting = leading_number(value).value_or(0);
            return;
        }
    }
    if (take_setting(line, "def_user", value)) {
        if (no_users_file) {
            add_upw(realm, value);
        }
    } else if (!parse_ftp_realm_access(realm.name, line)) {
        add_upw(realm, line);
    }
}

bool read_realms_file() {
    std::vector<text_section> sections;
    const bool readable = read_section_file(REALMS_FILE, sections);
    if (std::ranges::none_of(sections,
                             [](const text_section& each) { return str_icmp(each.name, "Web") == 0; })) {
        // It is lost or damaged: that lets nobody in, not even who uses this machine.
        get_user_realm("Web").connection_type = CONNECT_BOTH;
    }
    if (!readable) {
        log_printf(LOG_DEBUG, "USERACC: Realms ini file %s not found, use default operation\n", REALMS_FILE);
        return false;
    }
    for (const text_section& section : sections) {
        if (section.name.empty()) {
            continue;
        }
        user_realm& realm = get_user_realm(section.name);
        for (const section_line& line : section.lines) {
            read_realm_line(realm, line.text);
        }
    }
    return true;
}

void read_old_users_file() {
    std::string text;
    if (!read_whole_file(OLD_USERS_FILE, text)) {
        return;
    }
    log_printf(LOG_DEBUG, "USERACC: detected old style password file\n");
    int count = 0;
    for (std::string_view line : str_split(text, "\r\n")) {
        const std::string_view name = str_take_word(line).substr(0, MAX_USER_NAME);
        const std::string_view password = str_take_word(line).substr(0, HASH_LENGTH);
        if (name.starts_with('#') || password.empty() || ++count > 10) {
            continue;
        }
        for (const char* realm : {"FTP", "Telnet", "Serial"}) {
            add_upw(get_user_realm(realm), std::string(name) + "=" + std::string(password));
        }
    }
}

bool users_noted() {
    std::string value;
    return boot_setting_get(USERS_NOTE, value) && value == "1";
}

void note_users(bool exist) {
    if (exist != users_noted() && !boot_setting_set(USERS_NOTE, exist ? "1" : "0")) {
        log_printf(LOG_ERROR, "USERACC: the flash takes no note of the accounts\n");
    }
}

std::string users_text() {
    std::string text;
    for (const user_realm& realm : user_realms) {
        for (const user_account& user : realm.users) {
            text += strprintf("%s\t%s\t%s\t%s\t%x|%x\t%x|%x\r\n", realm.name.c_str(), user.name.c_str(),
                              user.password.c_str(), user.salt.empty() ? "none" : user.salt.c_str(),
                              uint32_t(user.live_cams >> 32), uint32_t(user.live_cams),
                              uint32_t(user.replay_cams >> 32), uint32_t(user.replay_cams));
        }
    }
    return text;
}

// Else an account would outlive its end on a card that somebody has filled.
void keep_room() {
    sys::file_status status;
    if (sys::stat(SPARE_FILE, &status) != 0 || status.size < int64_t(file_size)) {
        write_whole_file(SPARE_FILE, std::string(file_size, '\0'));
    }
}

bool write_users_file() {
    std::string text = users_text();
    while (text.size() >= file_size) {
        file_size += FILE_STEP;
    }
    text.resize(file_size, '\0');
    const bool written = finish_writing(SPARE_FILE, USERS_FILE, write_whole_file(SPARE_FILE, text));
    keep_room();
    if (!written) {
        log_printf(LOG_ERROR, "USERACC: failed to write %s\n", USERS_FILE);
        return false;
    }
    log_printf(LOG_DEBUG, "USERACC: successfully updated user file\n");
    return true;
}

std::string new_salt() {
    static std::random_device source;
    std::string salt(HASH_LENGTH, ' ');
    std::ranges::generate(salt, [] { return char(';' + source() % 64); });
    return salt;
}

std::string_view visible(std::string_view text) {
    const auto hidden = [](char c) { return c < '!' || c > '~'; };
    while (!text.empty() && hidden(text.front())) {
        text.remove_prefix(1);
    }
    while (!text.empty() && hidden(text.back())) {
        text.remove_suffix(1);
    }
    return text;
}

} // namespace

user_account* user_realm::find(std::string_view user) {
    const auto found = std::ranges::find(users, user, &user_account::name);
    return found == users.end() ? nullptr : &*found;
}

bool user_realm::sees_all(const user_account& user, uint64_t cameras_of_unit) const {
    const auto seen = [](const user_account& account) { return account.live_cams & account.replay_cams; };
    const bool any_whole = std::ranges::find(users, ALL_CAMERAS, seen) != users.end();
    return ((any_whole ? ALL_CAMERAS : cameras_of_unit) & ~seen(user)) == 0;
}

user_realm* find_user_realm(std::string_view name) {
    const auto found = std::ranges::find_if(
        user_realms, [&](const user_realm& realm) { return str_icmp(realm.name, name) == 0; });
    return found == user_realms.end() ? nullptr : &*found;
}

user_realm& get_user_realm(std::string_view name) {
    if (user_realm* realm = find_user_realm(name)) {
        return *realm;
    }
    user_realm& realm = user_realms.emplace_back();
    realm.name = name.substr(0, 128);
    return realm;
}

bool user_store_readable() {
    return !unreadable;
}

std::string password_hash(const user_realm& realm, const user_account& user, std::string_view password) {
    return md5_hex(realm.salted() ? user.salt + std::string(password)
                                  : user.name + ":" + realm.name + ":" + std::string(password));
}

void set_password(const user_realm& realm, user_account& user, std::string_view password) {
    if (realm.salted() && user.salt.empty()) {
        user.salt = new_salt();
    }
    user.password =
        password.size() == HASH_LENGTH ? std::string(password) : password_hash(realm, user, password);
}

bool add_upw(user_realm& realm, std::string_view text) {
    const size_t mark = text.find_first_of("=;");
    if (mark == std::string_view::npos) {
        return false;
    }
    const std::string_view name = visible(text.substr(0, mark)).substr(0, MAX_USER_NAME);
    const std::string_view password = visible(text.substr(mark + 1)).substr(0, HASH_LENGTH);
    if (name.empty() || password.empty()) {
        return false;
    }
    if (!realm.find(name)) { // a password that was changed since stays
        user_account user{std::string(name), "", "", ALL_CAMERAS, ALL_CAMERAS};
        set_password(realm, user, password);
        realm.users.push_back(std::move(user));
    }
    return true;
}

bool any_users() {
    return std::ranges::any_of(user_realms, [](const user_realm& realm) { return !realm.users.empty(); });
}

// A power cut between the two must not leave a note without accounts.
bool write_users() {
    if (unreadable) {
        return false;
    }
    const bool had_note = users_noted();
    note_users(had_note && any_users());
    const bool written = write_users_file();
    note_users(written ? any_users() : had_note);
    return written;
}

void forget_lost_users() {
    std::lock_guard guard(user_sem);
    if (unreadable) {
        note_users(false);
        sys::unlink(USERS_FILE);
        sys::unlink(NEW_USERS_FILE);
    }
}

void read_user_store() {
    std::lock_guard guard(user_sem);
    read_users_file();
    if (!unreadable && !any_users() && users_noted()) {
        log_printf(LOG_ERROR, "USERACC: the accounts of %s are lost, nobody can log in\n", USERS_FILE);
        unreadable = true;
    }
    const std::string before = users_text();
    if (!read_realms_file()) {
        read_old_users_file();
    }
    sys::file_status status;
    if (users_text() != before || sys::stat(USERS_FILE, &status) != 0) {
        write_users();
    } else if (!unreadable) {
        note_users(any_users());
        keep_room();
    }
}
