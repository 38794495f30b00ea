#pragma once

// The unit's drives as network drives of Windows networks, as far as "/appdrive/etc/smbconf.ini" declares
// them.

void smb_srv_init();  // its settings
void smb_srv_start(); // before the daemon table starts
