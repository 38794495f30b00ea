#pragma once

// Files and folders of the web drive.

#include "websrv/response.h"

#include <string>

// The one name of a file, whichever way its path is written: below the web drive, or with the drive's name.
std::string web_object_name(const std::string& path);

// Serves a decoded path: the file, or the folder's list. False when there is neither: nothing was answered.
bool execute_get_command(int socket, const std::string& path, const std::string& if_modified_since);

// Only the file's contents, with its directives resolved, for an including page.
void execute_respond_command(int socket, const std::string& path);

// The answer to a browser for what isn't there: the page "missing.html", or the plain text.
void web_send_missing(int socket, bool browser);

// The home page while nothing else works. It needs no drive.
void web_send_safe_mode(int socket);

void webfile_sysvars_init();
