#pragma once

// Texts of tills and other devices over the web: display_text.cgi finds them, stored ones and those that no
// partition has yet.

void text_cgi_init();
