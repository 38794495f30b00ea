#pragma once

// This machine's file server for Windows networks as a part of the unit: "smbd", a process of its own for
// each connection. Its accounts exist for it alone. It finds the drives in a view (board/hostview.h), as
// "/ACCOUNT/N" for the share at place N, and leaves all rights to it.

#include "board/program.h"

#include <string>
#include <vector>

inline constexpr const char* SMB_GUEST = "without-a-login"; // the account of whoever has none

struct smb_account {
    std::string name; // in lower case
    std::string password;
};

struct smb_shown_share {
    std::string name;
    std::string comment;
    bool case_sensitive = false;
};

struct smbd_plan {
    std::string server_name;
    std::string workgroup;
    std::string comment;
    std::vector<smb_account> accounts;
    std::vector<smb_shown_share> shares; // those without a name are left out
    bool guests = false;                 // who is unknown is let in without a password
    bool guests_see_shares = false;
};

std::string smbd_view_folder(); // where it looks for the view
bool smbd_prepare(const smbd_plan& plan, std::string& problem);

// May it be told to Samba as the name of a share or an account?
bool smbd_takes_name(const std::string& name);

bool smbd_serve(int socket, std::string& problem); // returns when the client has gone

// The two that serve all connections: one lists the shares, the other tells the unit's name in the network.
program_order smbd_lister();
program_order smbd_namer();
