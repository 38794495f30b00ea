#pragma once

// The small functions that tell pages and other units something: variables, addresses, the time.

void valuecgi_init();
