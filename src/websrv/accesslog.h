#pragma once

// Tells who has come in by console or FTP and who was refused, as "log_connections" wants it.

#include "hub/login.h"

void access_log(const login_attempt& attempt);
