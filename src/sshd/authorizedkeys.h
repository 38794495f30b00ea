#pragma once

// The file of keys that open the console without a password, one a line, in the usual form:
// from="10.0.0.*",no-pty ssh-ed25519 AAAA... comment

#include <cstdint>
#include <string>

struct ssh_key_struct;

struct key_rights {
    bool is_allowed = false;
    bool may_forward = true;
    bool may_have_terminal = true;
    bool only_command = false; // the key is for one command, which this unit doesn't run
};

// What the text's lines say of the key, for a client at this address
key_rights rights_of_key(const std::string& text, const ssh_key_struct* key, uint32_t peer);
