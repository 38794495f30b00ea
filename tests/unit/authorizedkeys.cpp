#include "sshd/authorizedkeys.h"

#include <gtest/gtest.h>

#include <libssh/libssh.h>
#include <memory>

namespace {

using key_pointer = std::unique_ptr<ssh_key_struct, decltype(&ssh_key_free)>;

key_pointer make_key() {
    ssh_key made = nullptr;
    EXPECT_EQ(ssh_pki_generate(SSH_KEYTYPE_ED25519, 0, &made), SSH_OK);
    return {made, ssh_key_free};
}

std::string line_of(const key_pointer& key) {
    char* text = nullptr;
    EXPECT_EQ(ssh_pki_export_pubkey_base64(key.get(), &text), SSH_OK);
    const std::string line = std::string("ssh-ed25519 ") + text + " guard@gate";
    ssh_string_free_char(text);
    return line;
}

TEST(authorizedkeys, options_cut_the_rights) {
    constexpr uint32_t PEER = 0x0A000007; // 10.0.0.7
    const key_pointer own = make_key(), other = make_key();
    const std::string key = line_of(own), stranger = line_of(other);
    const struct {
        std::string text;
        std::string rights; // allowed, forwards, has a terminal, gets a console
    } rows[] = {
        {key, "aftc"},
        {"# keys\r\n\r\n  " + key + "\r\n", "aftc"},
        {stranger, ""},
        {"# " + key, ""},
        {"no-pty,no-port-forwarding " + key, "ac"},
        {"command=\"say \\\"hi, all\\\"\",no-pty " + key, "af"},
        {"from=\"10.0.0.*\" " + key, "aftc"},
        {"from=\"10.0.?.7,10.9.9.9\" " + key, "aftc"},
        {"from=\"10.0.0.70\" " + key, ""},
        {"from=\"*,!10.0.0.7\" " + key, ""},
        {"from=\"!10.0.0.8\" " + key, ""},
        {"from=10.0.0.7 " + key, ""},
        {"from=\"10.0.0.*\",from=\"10.1.*\" " + key, ""},
        {"expiry-time=\"20200101\" " + key, ""}, // one that isn't known may be meant to shut out
        {"from=\"10.1.*\" " + key + "\nno-pty " + key, "afc"},
        {"no-pty " + stranger + "\n" + key, "aftc"},
    };
    for (const auto& row : rows) {
        const key_rights found = rights_of_key(row.text, own.get(), PEER);
        const std::string rights = !found.is_allowed ? ""
                                                     : std::string("a") + (found.may_forward ? "f" : "") +
                                                           (found.may_have_terminal ? "t" : "") +
                                                           (found.only_command ? "" : "c");
        EXPECT_EQ(rights, row.rights) << row.text;
    }
}

} // namespace
