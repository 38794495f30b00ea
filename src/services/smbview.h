#pragma once

// The network drives as folders for the file server: "/ACCOUNT/N/..." is what that account may do in the
// share at place N. Settings with passwords are never read.

#include "board/hostview.h"
#include "services/smbconf.h"

extern const view_calls smb_view;
void smb_view_set(const smb_config& config); // before the first call
