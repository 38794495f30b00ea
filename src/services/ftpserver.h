#pragma once

// The FTP server: reads and writes the files of the unit's drives for whoever has an account for it, in the
// folders that his realm allows. Settings with passwords are never sent.

void ftp_server_init(); // before the daemon table starts
