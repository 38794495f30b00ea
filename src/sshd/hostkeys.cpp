#include "sshd/hostkeys.h"

#include "base/files.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <libssh/libssh.h>
#include <mutex>

namespace {

constexpr int RSA_BITS = 3072;

std::string make_key(ssh_keytypes_e type, int bits) {
    ssh_key key = nullptr;
    char* text = nullptr;
    std::string made;
    if (ssh_pki_generate(type, bits, &key) == SSH_OK &&
        ssh_pki_export_privkey_base64(key, nullptr, nullptr, nullptr, &text) == SSH_OK) {
        made = text;
    }
    ssh_string_free_char(text);
    ssh_key_free(key);
    return made;
}

bool exists(const char* path) {
    sys::file_status status;
    return sys::stat(path, &status) == 0;
}

std::string key_in(const char* path, ssh_keytypes_e type, int bits) {
    std::string text;
    const bool is_read = read_whole_file(path, text);
    if (is_read && !text.empty()) {
        return text;
    }
    // Another key would look like somebody in between: it takes the place of none that can't be read just
    // now, and is of no use where it can't be kept.
    if ((!is_read && exists(path)) || !exists("/webdrive")) {
        return "";
    }
    text = make_key(type, bits);
    return !text.empty() && replace_whole_file(path, text) ? text : "";
}

} // namespace

std::vector<std::string> ssh_host_keys() {
    static std::mutex lock;
    std::lock_guard guard(lock);
    std::vector<std::string> keys;
    for (const std::string& key : {key_in("/webdrive/etc/ssh_host_ed25519_key", SSH_KEYTYPE_ED25519, 0),
                                   key_in("/webdrive/etc/ssh_host_rsa_key", SSH_KEYTYPE_RSA, RSA_BITS)}) {
        if (key.empty()) {
            log_printf(LOG_ERROR, "SSHD: Error: Could not load a host key\n");
        } else {
            keys.push_back(key);
        }
    }
    return keys;
}
