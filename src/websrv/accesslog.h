#pragma once

// Tells who has come in by console or FTP and who was refused, as "log_connections" wants it.

#include "hub/login.h"

#include <string>

void access_log_init();
void access_log(const login_attempt& attempt);

// What the web server refuses, for the security log
void errlog_security_access(int socket, std::string object, const char* action);
