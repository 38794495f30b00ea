#pragma once

// Files and folders of the web drive.

#include "hub/cgi.h"

#include <string>

struct http_request;

// Where the pages are: the web drive, or the application drive while that one isn't there.
std::string web_root();

// The one name of a file, whichever way its path is written: below the web drive, or with the drive's name.
std::string web_object_name(const std::string& path);

// Serves a decoded path: the file, or the folder's list. Returns the status of the answer; only 200 was sent.
int execute_get_command(web_answer& to, const std::string& path, const http_request& request);

// Only the file's contents, with its directives resolved, for an including page.
void execute_respond_command(web_answer& to, const std::string& path);

// A small page in the unit's look. Only the link may come from outside, encoded.
std::string message_page(const char* title, const char* text, const std::string& link, const char* link_text);

// For a browser that looks for what isn't there
void web_send_missing(web_answer& to);

// The home page while nothing else works. It needs no drive.
void web_send_safe_mode(web_answer& to);

void webfile_sysvars_init();
