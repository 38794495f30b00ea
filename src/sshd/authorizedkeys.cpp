#include "sshd/authorizedkeys.h"

#include "base/ip4.h"
#include "base/text.h"
#include "os/log.h"

#include <libssh/libssh.h>

namespace {

// Up to the first blank or the sign outside of quotes
std::string_view take(std::string_view& rest, char sign) {
    bool quoted = false;
    size_t length = 0;
    while (length < rest.size() && (quoted || (rest[length] != sign && rest[length] != ' '))) {
        quoted ^= rest[length] == '"' && (length == 0 || rest[length - 1] != '\\');
        length++;
    }
    const std::string_view taken = rest.substr(0, length);
    rest.remove_prefix(length);
    return taken;
}

// "*" any run of characters, "?" any one
bool matches_pattern(std::string_view text, std::string_view pattern) {
    if (pattern.empty()) {
        return text.empty();
    }
    if (pattern[0] == '*') {
        return matches_pattern(text, pattern.substr(1)) ||
               (!text.empty() && matches_pattern(text.substr(1), pattern));
    }
    return !text.empty() && (pattern[0] == '?' || pattern[0] == text[0]) &&
           matches_pattern(text.substr(1), pattern.substr(1));
}

// "10.0.0.*,!10.0.0.7"
bool is_from(std::string_view patterns, uint32_t peer) {
    const std::string address = ip4_text(peer);
    bool matches = false;
    for (std::string_view pattern : str_split(patterns, ",")) {
        const bool excludes = pattern.starts_with('!');
        pattern.remove_prefix(excludes);
        if (matches_pattern(address, pattern)) {
            if (excludes) {
                return false;
            }
            matches = true;
        }
    }
    return matches;
}

// False for what isn't known: a right that was to be cut must not stay.
bool apply_option(std::string_view option, uint32_t peer, key_rights& rights) {
    const size_t equals = option.find('=');
    const std::string name = str_copy_lower(option.substr(0, equals));
    std::string_view value = equals == option.npos ? "" : option.substr(equals + 1);
    const bool is_quoted = value.size() >= 2 && value.front() == '"' && value.back() == '"';
    if (is_quoted) {
        value = value.substr(1, value.size() - 2);
    }
    if (name == "from") {
        rights.is_allowed &= is_quoted && is_from(value, peer);
    } else if (name == "command") {
        rights.only_command = true;
    } else if (name == "no-pty") {
        rights.may_have_terminal = false;
    } else if (name == "no-port-forwarding") {
        rights.may_forward = false;
    } else {
        return name == "no-agent-forwarding" || name == "no-x11-forwarding" || name == "environment";
    }
    return true;
}

bool is_key(std::string_view text, const ssh_key_struct* wanted) {
    const std::string type(take(text, ' '));
    text = str_trimmed(text);
    const std::string blob(take(text, ' '));
    ssh_key found = nullptr;
    const ssh_keytypes_e kind = ssh_key_type_from_name(type.c_str());
    const bool is_same = kind != SSH_KEYTYPE_UNKNOWN &&
                         ssh_pki_import_pubkey_base64(blob.c_str(), kind, &found) == SSH_OK &&
                         ssh_key_cmp(found, const_cast<ssh_key>(wanted), SSH_KEY_CMP_PUBLIC) == 0;
    ssh_key_free(found);
    return is_same;
}

} // namespace

key_rights rights_of_key(const std::string& text, const ssh_key_struct* key, uint32_t peer) {
    int number = 0;
    for (std::string_view line : str_split(text, "\n")) {
        number++;
        line = str_trimmed(line);
        if (line.empty() || line.starts_with('#')) {
            continue;
        }
        key_rights rights = {.is_allowed = true};
        if (is_key(line, key)) {
            return rights;
        }
        bool known = true;
        std::string_view rest = line;
        do {
            known &= apply_option(take(rest, ','), peer, rights);
        } while (rest.starts_with(',') && (rest.remove_prefix(1), true));
        if (!is_key(str_trimmed(rest), key)) {
            continue;
        }
        if (!known) {
            log_printf(LOG_DEBUG, "SSHD: Log: Bad options in authorized_keys2 file, line %d\n", number);
        }
        if (known && rights.is_allowed) {
            return rights;
        }
    }
    return {};
}
