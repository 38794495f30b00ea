#pragma once

// One web request: read, logged, checked against the realms, and answered by a function, a form or a file.

#include "net/listener.h"

void web_connection(daemon_connection& connection); // serves "www", and "https" behind its handshake
void webserver_sysvars_init();                      // before the settings are read
void webserver_init();                              // afterwards
