#pragma once

// Whether a request comes from a page of the unit. A browser lends the log-in that it has here to the pages
// of all sites, and to a new unit everything on its own machine.

#include "hub/cgi.h"
#include "websrv/httprequest.h"

// Why this request may not call a function with such an effect, as a sentence; null when it may.
const char* foreign_request(const http_request& request, cgi_effect effect);

// Whether the unit was asked for by its address or a name of its own. Anybody can make other names lead here:
// to a browser, the pages behind them then are those of this unit.
bool asked_by_own_name(const http_request& request);
