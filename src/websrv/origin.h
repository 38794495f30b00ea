#pragma once

// Whether a request comes from a page of the unit. A browser lends the log-in that it has here to the pages
// of all sites, and to a new unit everything on its own machine.

#include "hub/cgi.h"
#include "websrv/httprequest.h"

// Why this request may not call a function with such an effect, as a sentence; null when it may. While the
// unit is open, its own name or address must have been asked for: other names could be made to lead here.
const char* foreign_request(const http_request& request, cgi_effect effect, bool unit_open);
