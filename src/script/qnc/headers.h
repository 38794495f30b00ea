#pragma once

// The headers that scripts include, put where they look for them when they are missing there.

void script_headers_provide(const char* folder);
