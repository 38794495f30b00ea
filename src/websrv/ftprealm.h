#pragma once

// Which folders the users of a realm may reach by FTP.

#include <string>
#include <string_view>

// Takes a line "path=FOLDER -rw" of the realm's settings; false when it is none.
bool parse_ftp_realm_access(const std::string& realm, std::string_view line);

enum class ftp_mode { read = 1, write = 2 };
bool useracc_ftp_access(std::string_view realm, const char* path, ftp_mode mode);
bool useracc_ftp_root(std::string_view realm, std::string& path); // "/DRIVE/FOLDER"; false when it has none
