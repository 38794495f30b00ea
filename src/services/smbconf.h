#pragma once

// What "smbconf.ini" declares: the network drives, and who may read and write them. With mode "share" each
// drive has one password or none; with "user" there are users, and their groups have rights.

#include "base/sections.h"

#include <string>
#include <string_view>
#include <vector>

struct smb_right {
    bool read = false;
    bool write = false;
};

struct smb_share {
    std::string name;
    std::string comment;
    std::string path; // a folder of the unit
    std::string password;
    smb_right most;      // nobody has more
    bool create = false; // the folder is made when it is missing
    bool case_sensitive = false;
    bool dos_names = false; // new names have at most 8 letters, and 3 behind a dot
};

struct smb_user {
    std::string name;
    std::string password;
    std::vector<std::string> groups;
};

struct smb_group {
    std::string name;
    std::vector<std::pair<std::string, smb_right>> shares;
};

struct smb_config {
    bool user_mode = false;
    bool guest = false; // in user mode
    std::vector<std::string> guest_groups;
    std::vector<smb_share> shares;
    std::vector<smb_user> users; // in share mode a share's name is a user's, with the share's password
    std::vector<smb_group> groups;
    std::string ipc_password; // without it everybody sees the list of shares

    bool lets_guests_in() const;
    smb_right right(std::string_view user, const smb_share& share) const; // an empty user: a guest
};

smb_config read_smb_config(const std::vector<text_section>& sections);
