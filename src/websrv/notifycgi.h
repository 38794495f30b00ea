#pragma once

void notify_cgi_init(); // notify.cgi: a web page's listener for chosen variables
