#pragma once

// The daemon table: every TCP service of the unit, its port and what serves its connections.

#include "net/service.h"

// What serves "debug", "telnet", "ftp", "sshd", "www", "https", "smb", "netbios", "notify_srv", "rtsp",
// "unit_commands" or "unit_pictures". Without it the service isn't started.
void daemon_serve(const char* name, daemon_entry entry);

void daemon_serve_scripts(daemon_entry entry); // connections of services that name a script

void daemon_sysvars_init();             // before the settings are read
int daemon_start(const char* ini_path); // returns the number of rows
uint32_t daemon_least_free_heap();      // below it no new connections are taken
int daemon_pages_port();                // where HTTP is spoken without TLS; 0: nowhere
