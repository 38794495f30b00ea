#pragma once

// Texts of tills and other devices over the web: display_text.cgi lists those that match a pattern.

#include "hub/cgi.h"

void text_cgi_init();

mask64 visible_text_channels(const web_client& client); // channel n is member n + 1
